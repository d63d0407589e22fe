import { useMemo, useState } from 'react';
import { useAnswerInSight, type Answer } from '../../api/answer.js';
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
import { addTasks, fetchBoardAsFar, fetchSprintBoard, inStatus, placeTask, taskOn } from './board-page.js';
import type { BoardFilters, BoardPage, StatusGroup } from './board-page.js';

interface Board {
  project: ProjectDetail;
  /** The server's last answer. */
  answer: BoardPage;
  /** The same with the tasks that were loaded since, and the moves that were saved. */
  page: BoardPage;
}

/** The tasks of the board. They stay on the screen until the next answer. */
export function useBoard(project: ProjectDetail | null, filters: BoardFilters) {
  const { sprint, search, assignee, hideClosed } = filters;
  const about = [project, sprint, search, assignee, hideClosed];
  const [board, setBoard] = useState<Board | null>(null);
  const ask = project && (() => fetchBoardAsFar(project, filters, value && value === board?.answer ? board.page : null));
  const answer: Answer<BoardPage> = useAnswerInSight(ask, about, {
    isAbout: change => anyOf('task', sourceOf(project))(change),
  });
  const { value, error, loading, reload, patch } = answer;
  /** Cards that are already in their new columns, although the server has not answered yet. */
  const [moved, setMoved] = useState<readonly BacklogTask[]>([]);
  const [loadingGroup, setLoadingGroup] = useState<StatusGroup | null>(null);

  if (board && board.project !== project) setBoard(null);
  else if (project && value && value !== board?.answer) setBoard({ project, answer: value, page: value });

  async function loadMore(group: StatusGroup) {
    if (!board || loadingGroup) return;
    const { answer, page } = board;
    setLoadingGroup(group);
    try {
      const more = await fetchSprintBoard(board.project, filters, { group, offsets: page.offsets });
      // After a reload, these tasks would no longer be the ones that follow.
      setBoard(now => (now?.answer === answer ? { ...now, page: addTasks(now.page, more) } : now));
    } catch (e) {
      toast.error(`Could not load more: ${sentenceOf(e)}`);
    }
    setLoadingGroup(null);
  }

  async function move(task: BacklogTask, status: TaskStatus) {
    if (!board) return;
    const { source } = board.project;
    const card = inStatus(task, status);
    const showSaved = () => {
      setBoard(now => (now?.project.source === source ? { ...now, page: placeTask(now.page, card) } : now));
      patch(now => now); // an answer that is under way may be older than the move
    };
    setMoved(now => [...now, card]);
    try {
      await saveKeepingRows(() => saveTaskEdit(task.id, source, taskEdits.status(String(status.id), [status]), showSaved));
    } catch (e) {
      setBoard(now => {
        const back = now?.project.source === source && taskOn(now.page, task.id);
        return back ? { ...now, page: placeTask(now.page, back) } : now;
      });
      toast.error(`Could not move #${task.case_no}: ${sentenceOf(e)}`);
    }
    setMoved(now => now.filter(other => other !== card));
  }

  const page = useMemo(() => {
    if (!board) return undefined;
    return moved.filter(({ source }) => source === board.project.source).reduce(placeTask, board.page);
  }, [board, moved]);
  // After a failed load with new filters, the old board is hidden, as it would look like their result.
  return { page: error && !value ? undefined : page, error, loading, reload, loadMore, loadingGroup, move };
}
