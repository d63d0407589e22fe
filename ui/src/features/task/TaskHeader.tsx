import { ExternalLink } from 'lucide-react';
import { isV4, sourceOf } from '../../api/source.js';
import { checkTaskTitle } from '../../api/task-fields.js';
import { notifyTaskUpdated, patchTaskField } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { InlineTextField } from '../../shared/InlineTextField.js';
import { openServerPage } from '../../shared/open-server-page.js';
import { StartAgent } from './StartAgent.js';
import type { PatchTask, TaskRecord } from './task-record.js';

export function TaskHeader({ task, onTaskPatched }: { task: TaskRecord; onTaskPatched: PatchTask }) {
  const { id, case_no, title, project, uniq_id } = task;
  const source = sourceOf(task);
  const number = `#${case_no}`;
  const openInBrowser = () =>
    openServerPage({ path: `/dashboard#details/${encodeURIComponent(uniq_id)}`, title: number, source });
  const saveTitle = async (text: string) => {
    const trimmed = text.trim();
    await patchTaskField(id, 'title', { title: trimmed }, source);
    onTaskPatched({ title: trimmed });
    notifyTaskUpdated(id, source);
  };
  return (
    <header>
      <div className="flex flex-wrap items-center gap-2">
        <p className="min-w-0 flex-1 truncate text-muted-foreground">
          {project.name} <span className="px-0.5">/</span> <span className="font-mono text-sm">{number}</span>
        </p>
        <Button kind="quiet" icon={<ExternalLink />} onClick={() => void openInBrowser()}>
          {isV4(task) ? 'Open in browser' : 'Open in browser tab'}
        </Button>
        <StartAgent task={task} />
      </div>
      <h1 className="sr-only">{title}</h1>
      <InlineTextField
        ariaLabel="Title"
        value={title}
        validate={checkTaskTitle}
        onSave={saveTitle}
        wrap
        className="mt-1 -ml-[9px] w-[calc(100%+18px)]! text-xl font-semibold text-balance"
        inputClassName="text-xl font-semibold"
      />
    </header>
  );
}
