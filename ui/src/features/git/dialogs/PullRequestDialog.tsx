/*
 * Collects the title, target branch, description and two options of a new pull request and passes
 * them to `onCreate`. Edited texts live in a draft under `draftKey`, so they outlast a closed
 * dialog, while the target branch is forgotten on closing. A text that was not edited is derived
 * from the task. The draft is discarded after success, or on Cancel unless a request is running;
 * after a failure it stays for another attempt.
 */
import { useState } from 'react';
import type { TaskIdentity } from '#contract/task.js';
import type { PullRequestInput, TaskRepositoryState } from '#contract/taskgit.js';
import { useAnswer } from '../../../api/answer.js';
import { isV4, type Source } from '../../../api/source.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { Field } from '../../../kit/field.js';
import { InlineError } from '../../../kit/inline-error.js';
import { TextArea } from '../../../kit/text-area.js';
import { TextField } from '../../../kit/text-field.js';
import { discardDraft, useDraft } from '../../../stores/drafts.js';
import { BranchName } from '../BranchName.js';
import { BranchSelect } from '../BranchSelect.js';
import { keyedTitle, taskLabel } from '../task-label.js';

interface PullRequestDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The key for `useDraft`. */
  draftKey: string;
  state: TaskRepositoryState;
  task: TaskIdentity;
  /** The task's server. */
  source: Source;
  branch: string;
  busy: boolean;
  /** The last error of the section. The dialog covers the section, so it also shows the error of its own request. */
  error: string | null;
  /** Resolves to whether it succeeded. */
  onCreate: (input: PullRequestInput, postLink: boolean) => Promise<boolean>;
}

/**
 * Suggests a description that links to the task. If the app's info cannot be had, the second
 * callback gives the same line without a link, so that failure does not reject the promise.
 */
const firstBody = (task: TaskIdentity, source: Source): Promise<string> =>
  window.qv.info().then(
    ({ serverOrigin, liveOrigin }) => {
      const origin = isV4({ source }) ? liveOrigin : serverOrigin;
      return `Task: [${taskLabel(task)}] ${task.title}\n${origin}/view/task/${task.taskUniqId}\n`;
    },
    () => `Task: ${taskLabel(task)} ${task.title}\n`,
  );

/** Null means that the text is the one that the app suggests. */
const NO_EDITS: { title: string | null; body: string | null } = { title: null, body: null };

export function PullRequestDialog({
  open,
  onOpenChange,
  draftKey,
  state,
  task,
  source,
  branch,
  busy,
  error,
  onCreate,
}: PullRequestDialogProps) {
  // Each field is null until it is edited. A field that the user has emptied holds '' instead,
  // which `??` keeps, so the suggestion does not come back.
  const [edits, setEdits] = useDraft(draftKey, NO_EDITS);
  /** The target branch has to be chosen again each time. */
  const [chosen, setChosen] = useState<{ base?: string; failed?: boolean }>({});
  // Unlike `chosen`, this and `postLink` are not reset when the dialog closes.
  const [draft, setDraft] = useState(false);
  const [postLink, setPostLink] = useState(true);
  // Asked for only while the dialog is open. An answer that arrives after the user has begun to
  // type does not replace the typed text, because `body` prefers the edit.
  const suggestedBody = useAnswer(open && (() => firstBody(task, source)), [open, task, source]).value ?? '';
  // The check for keys is what ends this: each `{}` is a new object, so without it a closed dialog
  // would set state on every render and React would stop with an error.
  if (!open && Object.keys(chosen).length > 0) setChosen({});
  // Picking another branch replaces the whole object, which also drops `failed` and so hides the
  // old error.
  const { base = state.repo.defaultBranch, failed } = chosen;
  const title = edits.title ?? keyedTitle(task);
  const body = edits.body ?? suggestedBody;
  // On failure `base` is stored along with the flag, since otherwise the choice would fall back to
  // the default branch.
  async function create(): Promise<void> {
    // The title is trimmed only here, so that spaces can be typed freely; the button is disabled
    // while nothing but spaces is left.
    const isCreated = await onCreate({ branch, base, title: title.trim(), body, draft }, postLink);
    if (isCreated) discardDraft(draftKey);
    else setChosen({ base, failed: true });
  }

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
            {/* While the pull request is being created it only closes the dialog, as GitHub may refuse. */}
            <DialogCancel onClick={() => busy || discardDraft(draftKey)} />
            <Button kind="primary" busy={busy} disabled={!title.trim()} onClick={() => void create()}>
              Create pull request
            </Button>
          </>
        }
      >
        <div inert={busy} className="flex flex-col gap-3 inert:opacity-60">
          <Field label="Title">
            <TextField
              dir="auto"
              className="w-full"
              value={title}
              onChange={e => setEdits({ ...edits, title: e.target.value })}
            />
          </Field>
          <Field label="Into">
            <BranchSelect state={state} value={base} onChange={picked => setChosen({ base: picked })} />
          </Field>
          <Field label="Description">
            <TextArea
              dir="auto"
              className="w-full"
              rows={5}
              value={body}
              onChange={e => setEdits({ ...edits, body: e.target.value })}
            />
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
