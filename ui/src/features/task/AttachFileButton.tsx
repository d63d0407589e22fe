import { useRef, useState } from 'react';
import { Paperclip } from 'lucide-react';
import { uploadTaskAttachment } from '../../api/attachments.js';
import type { Source } from '../../api/source.js';
import type { TaskFile } from '../../api/task-detail.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { toast } from '../../kit/toaster.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';

export interface AttachFileButtonProps {
  taskId: number;
  source: Source;
  /** Called with the task's files, including the new one. */
  onUploaded: (files: TaskFile[]) => void;
}

export function AttachFileButton({ taskId, source, onUploaded }: AttachFileButtonProps) {
  const picker = useRef<HTMLInputElement>(null);
  const [attaching, setAttaching] = useState(false);
  const attach = async (file: File) => {
    setAttaching(true);
    await saveWithToast(async () => {
      onUploaded(await uploadTaskAttachment({ taskId, source }, file, file.name));
      toast.success(`Attached ${file.name}`);
    });
    // The task may be open in another pane. If the answer was lost, the file may have arrived nevertheless.
    notifyTaskUpdated(taskId, source);
    setAttaching(false);
  };
  return (
    <>
      <input
        ref={picker}
        type="file"
        hidden
        onChange={event => {
          const file = event.target.files?.[0];
          event.target.value = ''; // otherwise the same file could not be picked again
          if (file) void attach(file);
        }}
      />
      <Button size="sm" icon={<Paperclip />} busy={attaching} onClick={() => picker.current?.click()}>
        {attaching ? 'Attaching...' : 'Attach file'}
      </Button>
    </>
  );
}
