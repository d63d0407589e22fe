/*
 * Offers changes to all selected tasks at once: status, assignee, sprint and deletion. Each
 * control ends up in one shared runner, which allows a single request at a time, reports the
 * outcome in a toast, tells the rest of the app which tasks changed and unticks those that
 * succeeded. Deletion first passes through a dialog that keeps its own copy of the ids. The bar
 * also looks after scrolling when it appears, and after the focus when it goes away or disables
 * its controls.
 */
import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import { Trash2, X } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { markUserDone } from '../../api/user-busy.js';
import { AlertDialog } from '../../kit/alert-dialog.js';
import { Button } from '../../kit/button.js';
import { focusIfLost } from '../../kit/focus-return.js';
import { IconButton } from '../../kit/icon-button.js';
import { Select } from '../../kit/select.js';
import { Spinner } from '../../kit/spinner.js';
import { toast } from '../../kit/toaster.js';
import { memberName } from '../../shared/tasks/MemberAvatar.js';
import { statusOptions } from '../../shared/tasks/task-options.js';
import { bulkAssign, bulkDelete, bulkMoveToSprint, bulkSetStatus, type BulkResult } from './bulk-actions.js';
import type { TaskActions } from './TaskGroupTable.js';

export interface BulkActionBarProps extends Pick<BacklogPage, 'statuses' | 'members' | 'sprints'> {
  source: Source;
  /** The selected tasks. */
  tasks: readonly BacklogTask[];
  /**
   * The bar does not own the selection. It unticks finished tasks with the first and clears
   * everything by passing an empty list to the second.
   */
  actions: Pick<TaskActions, 'onSelect' | 'onSelectOnly'>;
  onChanged: () => void;
  /** Gets the focus when the bar disappears. */
  list: RefObject<HTMLElement | null>;
}

/** The choice that removes the value: "Unassigned", "Backlog". */
const NONE = 'none';
/**
 * Select values are text, so ids are turned back into numbers here; null tells the server calls to
 * remove the value.
 */
const idOf = (value: string) => (value === NONE ? null : Number(value));
const taskWord = (count: number) => (count === 1 ? 'task' : 'tasks');

/**
 * A parent id that is missing, null or 0 means a task of its own.
 */
const isSubtask = ({ parent_task_id }: BacklogTask): boolean => (parent_task_id ?? 0) > 0;

/** Keeps a ticked row visible that is at the lower edge of the list. */
function liftAbove(bar: HTMLElement, rows: HTMLElement): void {
  const row = rows.querySelector('[data-active]');
  // How far the active row reaches below the list's visible edge, in pixels. It is 0 when no row
  // is active, and then nothing scrolls.
  const covered = row ? row.getBoundingClientRect().bottom - rows.getBoundingClientRect().bottom : 0;
  // With a bar 36 pixels high, a row that reaches 20 below the edge was hidden by the bar, so the
  // list scrolls by 20. One that reaches 50 below was out of sight before the bar came, and the
  // list stays where it is.
  if (covered > 0 && covered <= bar.offsetHeight) rows.scrollTop += covered;
}

/** The bar takes its room at the bottom of the list, so that no row moves under the pointer. */
export function BulkActionBar({ source, tasks, statuses, members, sprints, actions, onChanged, list }: BulkActionBarProps) {
  // Disables the controls during a request and makes the runner below refuse a second one.
  const [running, setRunning] = useState(false);
  /** The tasks about which the user is asked. Meanwhile, others may be ticked. */
  const [asked, setAsked] = useState<readonly number[]>([]);
  const bar = useRef<HTMLDivElement>(null);
  // A layout effect runs after the bar has its size but before the browser paints, so the
  // correction is not seen as a jump.
  useLayoutEffect(() => {
    if (list.current) liftAbove(bar.current!, list.current);
  }, [list]);
  useEffect(() => {
    const rows = list;
    // While React removes the bar, it returns the focus to where it was, so this has to come later.
    return () => focusIfLost(rows.current, { preventScroll: true });
  }, [list]);
  const all = tasks.map(task => task.id);
  const count = tasks.length;

  // The ids are passed in rather than read from the selection, because a move to a sprint leaves
  // some out and a deletion uses those that were confirmed. The verb completes the message of
  // success, as in "3 tasks deleted".
  async function run(ids: readonly number[], verb: string, request: (ids: readonly number[]) => Promise<BulkResult>) {
    if (running || ids.length === 0) return;
    setRunning(true);
    markUserDone();
    try {
      const { failed } = await request(ids);
      const failedIds = failed.map(failure => failure.id);
      // A request can succeed in part, so only the tasks that did not fail are announced as
      // changed.
      for (const id of ids) if (!failedIds.includes(id)) notifyTaskUpdated(id, source);
      onChanged();
      // Only the first error is quoted. If 2 of 5 tasks fail, the message begins "2 of 5 failed"
      // and gives the reason of the first.
      if (failed[0]) toast.error(`${failed.length} of ${ids.length} failed: ${failed[0].error}`);
      else toast.success(`${counted(ids.length, 'task')} ${verb}`);
      // Tasks that were ticked meanwhile stay so, and so do those that have failed.
      actions.onSelect(
        tasks.filter(({ id }) => !failedIds.includes(id)),
        false,
      );
    } catch (e) {
      // Reached when the request as a whole rejects. The selection is then left as it was, so the
      // user can try again.
      toast.error((e instanceof Error && sentenceOf(e)) || 'Could not update the selected tasks');
    }
    // Runs after success and failure alike, because the catch above does not throw again. Without
    // it, the bar would stay disabled.
    setRunning(false);
    focusIfLost(bar.current); // the last used control was disabled
  }

  const setStatus = (value: string) => {
    // An id that is no longer among the statuses is ignored, and no request is sent.
    const status = statuses.find(({ id }) => id === Number(value));
    if (status) void run(all, `moved to ${status.name}`, ids => bulkSetStatus(ids, status.id, source));
  };
  const assign = (value: string) =>
    void run(all, value === NONE ? 'unassigned' : 'reassigned', ids => bulkAssign(ids, idOf(value), source));

  function moveToSprint(value: string) {
    // Subtasks are held back because they follow their parent. With 5 tasks selected of which 2
    // are subtasks, 3 are sent and the user is told about the other 2.
    const movable = tasks.filter(task => !isSubtask(task)).map(task => task.id);
    const left = count - movable.length;
    // Checked first, so that a selection of nothing but subtasks gets an explanation instead of a
    // silent return from the runner.
    if (movable.length === 0) {
      toast.error('Subtasks move to a sprint with their parent task. Select the parent task instead.');
      return;
    }
    if (left > 0) toast.info(`${counted(left, 'subtask was', 'subtasks were')} left out: they move with their parent task.`);
    void run(movable, value === NONE ? 'moved to the backlog' : 'moved to the sprint', ids =>
      bulkMoveToSprint(ids, idOf(value), source),
    );
  }

  return (
    <div
      ref={bar}
      tabIndex={-1}
      role="toolbar"
      aria-label="Selected tasks"
      aria-busy={running}
      className="order-last flex min-h-8 flex-none focus-inset flex-wrap items-center gap-1.5 border-t bg-well py-[3px] pr-1 pl-3 [anchor-name:--under-toasts]"
    >
      <span className="mr-1.5 font-medium tabular-nums @max-[320px]:-order-2 @max-[320px]:min-w-2/3">{count} selected</span>
      <Select
        aria-label="Set status for selected tasks"
        placeholder="Set status"
        size="sm"
        className="w-24 @max-[320px]:w-[calc(50%-3px)]"
        disabled={running || statuses.length === 0}
        value={undefined}
        onChange={setStatus}
        options={statusOptions(statuses)}
      />
      <Select
        aria-label="Assign selected tasks"
        placeholder="Assign to"
        size="sm"
        className="w-24 @max-[320px]:w-[calc(50%-3px)]"
        disabled={running}
        value={undefined}
        onChange={assign}
        options={[
          { value: NONE, label: 'Unassigned' },
          ...members.map(member => ({ value: String(member.user_id), label: memberName(member) })),
        ]}
      />
      <Select
        aria-label="Move selected tasks to a sprint"
        placeholder="Move to sprint"
        size="sm"
        className="w-31"
        disabled={running}
        value={undefined}
        onChange={moveToSprint}
        options={[
          { value: NONE, label: 'Backlog' },
          ...sprints.filter(sprint => !sprint.completed_date).map(({ id, title }) => ({ value: String(id), label: title })),
        ]}
      />
      <Button kind="danger" size="sm" icon={<Trash2 />} disabled={running} onClick={() => setAsked(all)}>
        Delete
      </Button>
      {running && <Spinner label="Updating the selected tasks" className="text-muted-foreground" />}
      <IconButton
        label="Clear selection"
        size="sm"
        icon={<X />}
        disabled={running}
        onClick={() => actions.onSelectOnly([])}
        className="ml-auto @max-[320px]:-order-1"
      />
      <AlertDialog
        open={asked.length > 0}
        onOpenChange={() => setAsked([])}
        title={`Delete ${counted(asked.length, 'task')}?`}
        action={`Delete ${taskWord(asked.length)}`}
        danger
        onAction={() => {
          // Closes the dialog. The next line still sees the confirmed ids, since setting state
          // does not change the value this render holds.
          setAsked([]);
          void run(asked, 'deleted', ids => bulkDelete(ids, source));
        }}
      >
        The selected {taskWord(asked.length)} will be deleted for everyone, together with their subtasks, comments and files. This
        cannot be undone.
      </AlertDialog>
    </div>
  );
}
