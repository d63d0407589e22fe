/*
 * Draws one attached file as a row, with actions that depend on its address and its name. A file
 * without an address is plain text, an external address opens through openExternal, and other
 * addresses are downloaded. Files of a known kind can also be previewed, images in a dialog of the
 * row and the rest in a tab. The row itself keeps two states: whether the dialog is shown and
 * whether an open or download is under way.
 */
import { useState } from 'react';
import { Download, ExternalLink, Eye, File } from 'lucide-react';
import { PREVIEW_MAX_BYTES } from '#contract/data.js';
import { withVisibleControls } from '#contract/text.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import type { TaskFile } from '../../api/task-detail.js';
import { cx } from '../../kit/cx.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { FilePreviewBody, type FilePreviewBodyProps } from '../preview/index.js';
import { openAttachmentPreview } from '../../shared/tabs/open-preview.js';
import { previewKindOf } from '../../shared/tabs/preview-kinds.js';

/**
 * Only a full http or https address counts, in capitals or not. A path such as '/a.zip' belongs to
 * the server.
 */
const isExternal = (url: string) => /^https?:\/\//i.test(url);

/**
 * The download gets the stored name, not the display name of the row, so a nameless file is passed
 * an empty string and not 'File #9'.
 */
const openOrDownloadTaskFile = ({ url, file_name, name }: Omit<TaskFile, 'id'>, source: Source): Promise<void> =>
  url && isExternal(url) ? window.qv.openExternal(url) : window.qv.downloadTaskFile(url ?? '', source, file_name || name || '');

interface ImagePreviewDialogProps extends FilePreviewBodyProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

const ImagePreviewDialog = ({ open, onOpenChange, ...file }: ImagePreviewDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    <DialogContent title={file.name} className="top-[10vh]! h-[80vh] max-h-none! [--width:1100px]">
      <FilePreviewBody {...file} />
    </DialogContent>
  </Dialog>
);

export interface TaskFileRowProps {
  file: TaskFile;
  source: Source;
  compact?: boolean;
  /** The task's key, for the title of the preview. */
  taskKey: string;
}

export function TaskFileRow({ file, source, compact = false, taskKey }: TaskFileRowProps) {
  const [shown, setShown] = useState(false);
  const [opening, setOpening] = useState(false);
  // The || operator also skips empty strings, so an empty file_name falls through to name and then
  // to the id.
  const name = withVisibleControls(file.file_name || file.name || `File #${file.id}`);
  const { url, size } = file;
  const row = cx('group flex items-center gap-2 rounded-md px-1 hover:bg-hover', compact ? 'h-7 text-sm' : 'h-8');
  const icon = <File className="text-muted-foreground" />;
  // The useState calls must stay above this return, since React needs the same hooks in the same
  // order at each render.
  if (!url)
    return (
      <li className={row}>
        {icon}
        <span className="truncate">{name}</span>
      </li>
    );

  const external = isExternal(url);
  // An external file has no preview, whatever its name. For the others, null from here also hides
  // the preview button.
  const kind = external ? null : previewKindOf(name);
  // A file of unknown size counts as 0 bytes here, so its preview is not refused.
  const tooLarge = (size ?? 0) > PREVIEW_MAX_BYTES;
  async function open(): Promise<void> {
    if (opening) return; // otherwise the user would be asked twice where to save the file
    setOpening(true);
    // The error is caught here so that the next line runs after a failure as well. Otherwise the
    // row would stay busy and ignore further clicks.
    await openOrDownloadTaskFile(file, source).catch((e: unknown) => toast.error(sentenceOf(e)));
    setOpening(false);
  }
  // The size is checked before the kind, so it limits images and tabs alike. The button stays
  // enabled for a file that is too large, and a click then explains why.
  const preview = () => {
    if (tooLarge) toast.error('The file is larger than 20 MB, so it cannot be previewed. Download it instead.');
    else if (kind === 'image') setShown(true);
    else openAttachmentPreview({ path: url, name, source, taskKey });
  };
  // The buttons are made transparent and not removed, so they keep their place and can still be
  // reached with the keyboard.
  const action = 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100';
  return (
    <li className={row}>
      {icon}
      <button
        type="button"
        title={`Open ${name}`}
        onClick={() => void open()}
        className="min-w-0 truncate rounded-sm hover:underline"
      >
        {name}
      </button>
      <span className="ml-auto flex flex-none">
        {kind && (
          <IconButton
            label={tooLarge ? 'Larger than 20 MB' : 'Preview'}
            aria-label={`Preview ${name}`}
            size="sm"
            icon={<Eye />}
            onClick={preview}
            className={action}
          />
        )}
        <IconButton
          label={external ? 'Open' : 'Download'}
          aria-label={`${external ? 'Open' : 'Download'} ${name}`}
          size="sm"
          icon={external ? <ExternalLink /> : <Download />}
          busy={opening}
          onClick={() => void open()}
          className={cx(action, opening && 'opacity-100')}
        />
      </span>
      {kind === 'image' && (
        <ImagePreviewDialog
          open={shown}
          onOpenChange={setShown}
          name={name}
          loadKey={`${source}:${url}`}
          load={() => window.qv.previewTaskFile(url, source)}
        />
      )}
    </li>
  );
}
