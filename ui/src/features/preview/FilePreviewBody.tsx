import { FileX } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { EmptyState } from '../../kit/empty-state.js';
import { Skeleton } from '../../kit/skeleton.js';
import { mimeTypeOf, previewKindOf } from '../../shared/tabs/preview-kinds.js';

export interface FilePreviewBodyProps {
  name: string;
  /** Names the file: another one loads again. */
  loadKey: string;
  load: () => Promise<{ base64: string }>;
}

/** A file as it looks; for now that is pictures. Like them, a PDF needs a data: address: the browser shows none by object URL. */
export function FilePreviewBody({ name, loadKey, load }: FilePreviewBodyProps) {
  const { value, error } = useAnswer(load, [loadKey]);
  if (value && previewKindOf(name) === 'image')
    return (
      <div className="flex min-h-0 flex-1 items-center justify-center rounded-md bg-muted p-2">
        <img
          src={`data:${mimeTypeOf(name)};base64,${value.base64}`}
          alt={name}
          className="max-h-full max-w-full object-contain"
        />
      </div>
    );
  if (value || error)
    return <EmptyState icon={<FileX />} title={error ?? 'This kind of file cannot be previewed.'} className="flex-1" />;
  return (
    <div aria-busy className="flex flex-1 flex-col gap-3">
      <Skeleton className="h-5 w-1/3" />
      <Skeleton className="min-h-0 flex-1" />
    </div>
  );
}
