import { useState } from 'react';
import { useAnswer } from '../../api/answer.js';
import type { BacklogTask } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sentenceOf } from '../../api/sentence.js';
import { currentSource } from '../../api/source.js';
import { notifyTaskUpdated, setTaskStatus, type TaskStatus } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { useTaskUpdated } from '../../shared/tasks/use-task-updated.js';
import { addTasks, fetchSprintBoard, inStatus, placeTask } from './board-page.js';
import type { BoardFilters, BoardPage, StatusGroup } from './board-page.js';

interface Board {
  project: ProjectDetail;
  /** What the server last sent. */
  answer: BoardPage;
  /** That, with further tasks and with cards where the user has put them. */
  page: BoardPage;
}

/** The tasks of the board. What is on screen stays there until the next answer has come. */
export function useBoard(project: ProjectDetail | null, filters: BoardFilters) {
  const { sprint, search, assignee, hideClosed } = filters;
  const { value, error, loading, reload } = useAnswer(project && (() => fetchSprintBoard(project.id, filters)), [
    project,
    sprint,
    search,
    assignee,
    hideClosed,
  ]);
  useTaskUpdated(reload);
  const [board, setBoard] = useState<Board | null>(null);
  /** Moved on screen, while the server has not answered yet. */
  const [moving, setMoving] = useState<readonly BacklogTask[]>([]);
  const [loadingGroup, setLoadingGroup] = useState<StatusGroup | null>(null);

  if (board && board.project !== project) setBoard(null);
  else if (project && value && value !== board?.answer)
    setBoard({ project, answer: value, page: moving.reduce(placeTask, value) });

  async function loadMore(group: StatusGroup) {
    if (!board || loadingGroup) return;
    const { answer, page } = board;
    setLoadingGroup(group);
    try {
      const more = await fetchSprintBoard(board.project.id, filters, { group, offsets: page.offsets });
      // After a reload it would no longer follow on what is there.
      setBoard(now => (now?.answer === answer ? { ...now, page: addTasks(now.page, more) } : now));
    } catch (e) {
      toast.error(`Could not load more: ${sentenceOf(e)}`);
    }
    setLoadingGroup(null);
  }

  async function move(task: BacklogTask, status: TaskStatus) {
    if (!board || task.custom_status_id === status.id) return;
    const source = currentSource();
    const moved = inStatus(task, status);
    const place = (card: BacklogTask) =>
      setBoard(now => now && (now.project === board.project ? { ...now, page: placeTask(now.page, card) } : now));
    place(moved);
    setMoving(now => [...now, moved]);
    try {
      await setTaskStatus(task.id, status.id, source);
      notifyTaskUpdated(task.id, source);
    } catch (e) {
      place(task);
      toast.error(`Could not move #${task.case_no}: ${sentenceOf(e)}`);
    }
    setMoving(now => now.filter(card => card !== moved));
  }

  // A board with other filters than those chosen would pass for what was asked for.
  const page = error && !value ? undefined : board?.page;
  return { page, error, loading, reload, loadMore, loadingGroup, move };
}
