import { useState } from 'react';
import type { TaskIdentity } from '#contract/task.js';
import type { PullRequestInput, TaskRepositoryState } from '#contract/taskgit.js';
import { useAnswer } from '../../../api/answer.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { Field } from '../../../kit/field.js';
import { InlineError } from '../../../kit/inline-error.js';
import { TextArea } from '../../../kit/text-area.js';
import { TextField } from '../../../kit/text-field.js';
import { BranchName } from '../BranchName.js';
import { BranchSelect } from '../BranchSelect.js';
import { keyedTitle, taskLabel } from '../task-label.js';

interface PullRequestDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  state: TaskRepositoryState;
  task: TaskIdentity;
  branch: string;
  busy: boolean;
  /** The section's last failure. The dialog covers the section, so it repeats the failure of its own request. */
  error: string | null;
  /** Answers whether it succeeded. */
  onCreate: (input: PullRequestInput, postLink: boolean) => Promise<boolean>;
}

const firstBody = (task: TaskIdentity): Promise<string> =>
  window.qv.info().then(
    ({ serverOrigin }) => `Task: [${taskLabel(task)}] ${task.title}\n${serverOrigin}/view/task/${task.taskUniqId}\n`,
    () => `Task: ${taskLabel(task)} ${task.title}\n`,
  );

type Edits = Partial<Record<'title' | 'base' | 'body', string>> & { failed?: boolean };

/** The texts start anew at each opening; the two checkboxes keep their values. */
export function PullRequestDialog({ open, onOpenChange, state, task, branch, busy, error, onCreate }: PullRequestDialogProps) {
  const [edits, setEdits] = useState<Edits>();
  const [draft, setDraft] = useState(false);
  const [postLink, setPostLink] = useState(true);
  const suggestedBody = useAnswer(open && (() => firstBody(task)), [open, task]).value ?? '';
  if (edits && !open) setEdits(undefined);
  const edit = (change: Edits) => setEdits(old => ({ ...old, ...change }));
  const { title = keyedTitle(task), base = state.repo.defaultBranch, body = suggestedBody, failed } = edits ?? {};
  const create = async () => edit({ failed: !(await onCreate({ branch, base, title: title.trim(), body, draft }, postLink)) });

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title="Create pull request"
        className="[--width:560px]"
        description={
          <>
            From <BranchName>{branch}</BranchName>. The branch is pushed first; GitHub CLI opens the pull request with your login.
          </>
        }
        footer={
          <>
            <DialogCancel />
            <Button kind="primary" busy={busy} disabled={!title.trim()} onClick={() => void create()}>
              Create pull request
            </Button>
          </>
        }
      >
        <div className="flex flex-col gap-3">
          <Field label="Title">
            <TextField dir="auto" className="w-full" value={title} onChange={e => edit({ title: e.target.value })} />
          </Field>
          <Field label="Into">
            <BranchSelect state={state} value={base} onChange={chosen => edit({ base: chosen })} />
          </Field>
          <Field label="Description">
            <TextArea dir="auto" className="w-full" rows={5} value={body} onChange={e => edit({ body: e.target.value })} />
          </Field>
          <div className="flex flex-col items-start">
            <Checkbox checked={draft} onCheckedChange={checked => setDraft(checked === true)}>
              Open as draft
            </Checkbox>
            <Checkbox checked={postLink} onCheckedChange={checked => setPostLink(checked === true)}>
              Post the pull request link on the task
            </Checkbox>
          </div>
          {failed && error && <InlineError message={error} className="wrap-anywhere" />}
        </div>
      </DialogContent>
    </Dialog>
  );
}
