import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useAnswerInSight, useNewest } from '../../api/answer.js';
import type { BacklogTask } from '../../api/backlog.js';
import { anyOf } from '../../api/known-changes.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sentenceOf } from '../../api/sentence.js';
import { sourceOf } from '../../api/source.js';
import { taskEdits } from '../../api/task-edits.js';
import type { TaskStatus } from '../../api/tasks.js';
import { saveKeepingRows } from '../../api/user-busy.js';
import { toast } from '../../kit/toaster.js';
import { saveTaskEdit } from '../../shared/tasks/save-task-edit.js';
import { addTasks, fetchBoardAsFar, fetchSprintBoard, placeTask } from './board-page.js';
import type { BoardFilters, BoardPage, StatusGroup } from './board-page.js';

interface Board {
  /** The filters with which this was requested. */
  choice: string;
  /** A new object for each board that the server has sent. */
  sent: object;
  /** The board as the server sent it, with the tasks that were loaded since, and the moves that were saved. */
  page: BoardPage;
  /** The group whose next tasks are being loaded. */
  loadingGroup: StatusGroup | null;
}

/** The tasks of the board. They stay on the screen until the next answer. */
export function useBoard(project: ProjectDetail | null, filters: BoardFilters) {
  const choice = JSON.stringify(filters);
  async function ask(shown: Board | undefined): Promise<Board> {
    const page = await fetchBoardAsFar(project!, filters, shown?.choice === choice ? shown : undefined);
    return { choice, sent: {}, page, loadingGroup: null };
  }
  const { value, error, loading, reload, patch } = useAnswerInSight(project && ask, [project], {
    reloadOn: choice,
    isAbout: anyOf('task', sourceOf(project)),
  });
  const isOfChoice = value?.choice === choice;
  /** Cards that are already in their new columns, although the server has not answered yet. */
  const [moves, setMoves] = useState<readonly { task: BacklogTask; status: TaskStatus }[]>([]);

  // "Load more" adds nothing to a newer board, which contains those tasks already. The user can click as soon as it is drawn.
  const newest = useNewest();
  useLayoutEffect(() => void newest.begin(), [newest, choice, value?.sent]);

  async function loadMore(group: StatusGroup) {
    if (!project || !isOfChoice || value.loadingGroup) return;
    const isNewest = newest.join();
    patch(now => (now.sent === value.sent ? { ...now, loadingGroup: group } : now));
    try {
      const more = await fetchSprintBoard(project, filters, { group, offsets: value.page.offsets });
      if (isNewest()) patch(now => ({ ...now, page: addTasks(now.page, more), loadingGroup: null }));
    } catch (e) {
      if (!isNewest()) return;
      patch(now => ({ ...now, loadingGroup: null }));
      toast.error(`Could not load more: ${sentenceOf(e)}`);
    }
  }

  // The user may have been to another project until a move is saved.
  const patchNewest = useRef(patch);
  useEffect(() => {
    patchNewest.current = patch;
  }, [patch]);

  async function moveAfter(earlier: Promise<unknown>, task: BacklogTask, status: TaskStatus) {
    const place = (status?: TaskStatus) => patchNewest.current(now => ({ ...now, page: placeTask(now.page, task, status) }));
    const move = { task, status };
    setMoves(now => [...now, move]);
    try {
      const edit = taskEdits.status(String(status.id), [status]);
      await saveKeepingRows(() => saveTaskEdit(task.id, task.source, edit, () => place(status)));
      await earlier; // otherwise, the cards that were dropped before this one would jump above it
    } catch (e) {
      toast.error(`Could not move #${task.case_no}: ${sentenceOf(e)}`);
    }
    place(); // in the column that it has now: the new one, or after a refusal the old one
    setMoves(now => now.filter(other => other !== move));
  }
  const movesSoFar = useRef<Promise<unknown>>(Promise.resolve());
  function move(task: BacklogTask, status: TaskStatus): Promise<void> {
    const earlier = movesSoFar.current;
    const moved = moveAfter(earlier, task, status);
    movesSoFar.current = Promise.all([earlier, moved]);
    return moved;
  }

  const page = useMemo(
    () => value && moves.reduce((page, { task, status }) => placeTask(page, task, status), value.page),
    [value, moves],
  );
  return {
    // After a failed load with new filters, the old board is hidden, as it would look like their result.
    page: error && !isOfChoice ? undefined : page,
    error,
    loading,
    reload,
    loadMore,
    loadingGroup: value?.loadingGroup ?? null,
    move,
  };
}
