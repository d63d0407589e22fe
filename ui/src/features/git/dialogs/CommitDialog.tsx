/*
 * Lets the user choose changed files, write a message and commit them, with or without a push. The
 * status answer gives the files and limits; `useFileChoice` turns it into ticked entries, and
 * `commitProblem` decides whether the buttons are enabled. `send` then runs in a fixed order:
 * commit, toasts, optional task comment, `onDone`, draft, close. The message is a draft keyed by
 * the task and its last commit, so it can outlive the dialog. As a commit may also outlast the
 * dialog, its result is reported in toasts too.
 */
import { useCallback, useMemo, useState } from 'react';
import { counted } from '#contract/counted.js';
import type { TaskIdentity } from '#contract/task.js';
import {
  commitProblem,
  isStagedRemoval,
  type CommitInput,
  type CommitResult,
  type StatusEntry,
  type TaskStatusResult,
} from '#contract/taskgit.js';
import { lengthProblem } from '#contract/text.js';
import { useAnswer, useNewest } from '../../../api/answer.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { addPlainComment } from '../../../api/tasks.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { Field } from '../../../kit/field.js';
import { InlineError } from '../../../kit/inline-error.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { TextArea } from '../../../kit/text-area.js';
import { toast, UNTIL_DISMISSED } from '../../../kit/toaster.js';
import { EarlierText } from '../../../shared/fields/DraftNotes.js';
import { stateKey } from '../../../stores/draft-keys.js';
import { discardDraft, draftOf, useDraft, useEarlierDraft } from '../../../stores/drafts.js';
import { useStoredChoice } from '../../../stores/use-stored-choice.js';
import { BranchName } from '../BranchName.js';
import { refusalToastOf } from '../section/use-task-git.js';
import { keyedTitle } from '../task-label.js';
import { CommitFileList, isRepository } from './CommitFileList.js';

const POST_TO_TASK_KEY = 'qv.taskGit.postCommitToTask';
/**
 * The values that the stored choice may have. The checkbox translates '1' to ticked and '0' to not
 * ticked.
 */
const ON_OR_OFF = [{ value: '1' }, { value: '0' }];

/**
 * Also names the button that is at work, as `committing` holds the kind or null.
 */
type CommitKind = 'commit' | 'push';

interface CommitDialogProps {
  task: TaskDetail;
  identity: TaskIdentity;
  /** The branch's last commit. */
  head: string | undefined;
  /**
   * Expected to reject if no commit was made. A failed push comes back in the result as
   * `pushError`.
   */
  commit: (input: CommitInput) => Promise<CommitResult>;
  /** Called after a commit. The dialog stays open until the result can be seen behind it. */
  onDone: () => Promise<void>;
  onClose: () => void;
}

/**
 * The files that are ticked at first: as many as fit into one commit, but no conflicted files and no repositories. A file that
 * git is to stop tracking has two entries if it still exists. Neither is ticked, as one of them would publish the file again.
 */
function firstChoice({ files, limits }: TaskStatusResult): StatusEntry[] {
  // Paths staged for removal. An untracked entry with the same path is the file that still exists
  // on disk.
  const removals = new Set(files.filter(isStagedRemoval).map(file => file.path));
  const rewritten = new Set(files.filter(file => file.untracked && removals.has(file.path)).map(file => file.path));
  // Filtering by path takes out both entries of such a file. For `a.env`, staged as removed and
  // also untracked, neither is ticked.
  const free = files.filter(file => !file.conflicted && !isRepository(file) && !rewritten.has(file.path));
  // The limit applies after filtering: with `maxPaths` 3 and five free files, the first three are
  // ticked and the user can still tick others by hand.
  return free.slice(0, limits.maxPaths);
}

/** The ticked entries. What the user has left out stays out of each newer list. */
function useFileChoice(status: TaskStatusResult | undefined) {
  // Holds the entry objects themselves, so it is valid only for this `status`. It is empty until
  // there is one.
  const first = useMemo(() => new Set(status && firstChoice(status)), [status]);
  // Whether the first choice is ticked, and which ticks the user has changed. In newer lists, its files are known by their paths,
  // and all others only as long as nothing about them has changed.
  const [{ isAll, changed }, setEdited] = useState({ isAll: true, changed: new Set<string>() });
  // A file of the first choice keeps its key when its state changes, so an unticked file stays
  // unticked after a reload. The key of another file contains its whole entry, so a manual tick on
  // a conflicted file ends when that entry changes.
  const keyOf = useCallback((file: StatusEntry) => (first.has(file) ? file.path : JSON.stringify(file)), [first]);
  // `changed` turns the default round. A first-choice file in `changed` gives true !== true and is
  // not ticked; a conflicted file in `changed` gives false !== true and is ticked.
  const chosen = useMemo(
    () => new Set(status?.files.filter(file => (isAll && first.has(file)) !== changed.has(keyOf(file)))),
    [status, first, isAll, changed, keyOf],
  );
  const toggle = useCallback(
    (file: StatusEntry) =>
      setEdited(old => {
        // Works on a copy, as React state must not be altered in place. `delete` returns false if
        // the key was absent, and then it is added, so two toggles cancel each other.
        const changed = new Set(old.changed);
        if (!changed.delete(keyOf(file))) changed.add(keyOf(file));
        return { ...old, changed };
      }),
    [keyOf],
  );
  // Ticks or clears the first choice and forgets all single changes. Conflicted files and
  // repositories are therefore not ticked by it.
  const chooseAll = (isAll: boolean) => setEdited({ isAll, changed: new Set() });
  // The size is checked because `every` is true for an empty list, which would show the box as
  // ticked with nothing to choose.
  return { chosen, toggle, chooseAll, allChosen: first.size > 0 && [...first].every(file => chosen.has(file)) };
}

/**
 * Only the first line of the message is quoted: "Fix login", a blank line and details give "Fix
 * login".
 */
function commitComment({ commit, branch, pushed }: CommitResult, message: string, files: number): string {
  const [subject] = message.split(/\r?\n/);
  return `Committed ${commit} on ${branch}${pushed ? ' (pushed)' : ''}: ${subject} (${counted(files, 'file')})`;
}

/** Open as long as it is mounted. */
export function CommitDialog({ task, identity, head, commit, onDone, onClose }: CommitDialogProps) {
  const projectKey = task.project.uniq_id;
  const answer = useAnswer(() => window.qv.taskGit.status(projectKey, identity), [projectKey, identity]);
  const { value: status, loading } = answer;
  const { chosen, toggle, chooseAll, allChosen } = useFileChoice(status);
  // A message belongs to the commit for which it was written. After another commit, it is only offered.
  const [draftKey] = useState(stateKey(head, `commit task ${task.source} ${task.id}`));
  const [typed, setTyped] = useDraft(draftKey, keyedTitle(identity));
  const earlier = useEarlierDraft<string>(draftKey);
  const [postToTask, setPostToTask] = useStoredChoice(POST_TO_TASK_KEY, ON_OR_OFF, '0');
  const [committing, setCommitting] = useState<CommitKind | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const { begin } = useNewest();
  // The trimmed text is what is checked and committed, while the field shows and measures what was
  // typed.
  const message = typed.trim();
  const files = status?.files ?? [];
  const isReading = !status && loading;
  // Has three states: a text is the reason why a commit is not possible, null means ready, and
  // undefined means that there is no status or no file yet. `buttonFor` enables the buttons only
  // on null.
  const problem = status && files.length > 0 ? commitProblem(message, chosen.size, status.limits) : undefined;

  // Works with the values of the render in which the button was clicked, so later changes to the
  // list or the message do not reach a commit that is under way.
  async function send(kind: CommitKind) {
    const chosenFiles = files.filter(file => chosen.has(file));
    // Staged removals travel apart from the other paths: a staged removal of `a.ts` and an edited
    // `b.ts` give removals [`a.ts`] and paths [`b.ts`].
    const removals = chosenFiles.filter(isStagedRemoval).map(file => file.path);
    const paths = chosenFiles.filter(file => !isStagedRemoval(file)).map(file => file.path);
    // A commit's hooks may take so long that the user closes the dialog meanwhile.
    const isStillOpen = begin();
    // Remembers the draft as it is now. It is discarded after the commit only if it is still the
    // same.
    const sent = draftOf(draftKey);
    const untilRead = { description: keyedTitle(identity), ...UNTIL_DISMISSED };
    // One id per task for messages about a refused push, so that a later successful push can
    // dismiss the earlier message.
    const id = refusalToastOf(identity);
    setCommitting(kind);
    setFailure(null);
    try {
      const result = await commit({ paths, removals, message, push: kind === 'push' });
      toast.success(`Committed ${result.commit}${result.pushed ? ' and pushed' : ''}`);
      if (result.pushed) toast.dismiss(id);
      // Not treated as a failure of the commit: the comment, `onDone` and the removal of the draft
      // still follow.
      if (result.pushError) toast.error(`The commit was made, but the push failed: ${result.pushError}`, { id, ...untilRead });
      // Has its own catch, since the outer one would report a commit that was made as failed.
      if (postToTask === '1')
        await addPlainComment(task.id, commitComment(result, message, chosenFiles.length), task.source).catch(() =>
          toast.error('The commit was made, but the task comment failed.'),
        );
      await onDone();
      if (draftOf(draftKey) === sent) discardDraft(draftKey); // otherwise the user has begun the next message
      // Checked again here because the steps above wait, and the dialog may have been closed
      // meanwhile.
      if (isStillOpen()) onClose();
    } catch (e) {
      // An open dialog shows the error in place. If it is closed, nobody would see that, so a
      // toast stays until dismissed.
      if (isStillOpen()) setFailure(sentenceOf(e));
      else toast.error(`Could not commit: ${sentenceOf(e)}`, untilRead);
    }
    // Runs after success and failure alike, and makes the form usable again.
    setCommitting(null);
  }

  // The last failure is cleared too, as it may no longer hold for the new list.
  function reload() {
    setFailure(null);
    answer.reload();
  }

  // While one kind is running, its own button is busy and the other is disabled, so that no second
  // commit starts beside it.
  const buttonFor = (kind: CommitKind) => ({
    busy: committing === kind,
    disabled: problem !== null || (committing !== null && committing !== kind),
    title: problem ?? undefined,
    onClick: () => void send(kind),
  });

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        title="Commit"
        className="[--width:620px]"
        description={
          <>
            Commit the chosen files on <BranchName>{status?.branch ?? identity.taskKey ?? 'the task branch'}</BranchName>. Only
            these files are committed, whatever else is staged.
          </>
        }
        footer={
          <>
            {/* During the commit it only closes the dialog, as the commit may fail. */}
            <DialogCancel onClick={() => committing || discardDraft(draftKey)} />
            <Button {...buttonFor('push')}>Commit and push</Button>
            <Button kind="primary" {...buttonFor('commit')}>
              Commit
            </Button>
          </>
        }
      >
        <div inert={committing !== null} className="flex min-h-0 flex-col gap-3 inert:opacity-60">
          {isReading && <Skeleton className="h-24" />}
          {status?.files.length === 0 && (
            <p className="text-muted-foreground">{status.unavailable ?? 'No uncommitted changes.'}</p>
          )}
          {files.length > 0 && (
            <div className="flex min-h-16 flex-col overflow-hidden rounded-md border">
              <div className="flex h-8 flex-none items-center gap-2 border-b bg-well pr-1 pl-2.5">
                <Checkbox
                  aria-label="Choose all files"
                  checked={allChosen}
                  onCheckedChange={checked => chooseAll(checked === true)}
                />
                <span className="flex-1 text-muted-foreground tabular-nums">
                  {chosen.size} of {counted(files.length, 'file')} chosen
                </span>
                <RefreshButton loading={loading} onRefresh={reload} />
              </div>
              <CommitFileList files={files} chosen={chosen} onToggle={toggle} />
            </div>
          )}
          {(isReading || files.length > 0) && (
            <>
              {earlier && (
                <EarlierText text={earlier.value} when="before the last commit" onUse={earlier.use} onDiscard={earlier.discard} />
              )}
              <Field label="Commit message">
                <TextArea
                  autoFocus
                  dir="auto"
                  className="w-full"
                  problem={status && lengthProblem('the commit message', typed, status.limits.maxMessage)}
                  value={typed}
                  onFocus={({ target }) => target.selectionEnd === 0 && target.setSelectionRange(typed.length, typed.length)}
                  onChange={e => setTyped(e.target.value)}
                />
              </Field>
              <Checkbox checked={postToTask === '1'} onCheckedChange={checked => setPostToTask(checked === true ? '1' : '0')}>
                Post the commit to the task as a comment
              </Checkbox>
            </>
          )}
          {answer.error && <InlineError message={answer.error} onRetry={reload} retrying={loading} />}
          {failure && <InlineError message={failure} className="wrap-anywhere" />}
        </div>
      </DialogContent>
    </Dialog>
  );
}
