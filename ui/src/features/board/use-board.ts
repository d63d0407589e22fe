import { useMemo, useState } from 'react';
import { useAnswerInSight, type Answer } from '../../api/answer.js';
import type { BacklogTask } from '../../api/backlog.js';
import { saveByHand } from '../../api/hand-rests.js';
import { anyOf } from '../../api/known-changes.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sentenceOf } from '../../api/sentence.js';
import { sourceOf } from '../../api/source.js';
import { notifyTaskUpdated, setTaskStatus, type TaskStatus } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { addTasks, fetchBoardAsFar, fetchSprintBoard, inStatus, placeTask, taskOn } from './board-page.js';
import type { BoardFilters, BoardPage, StatusGroup } from './board-page.js';

interface Board {
  project: ProjectDetail;
  /** What the server last sent. */
  answer: BoardPage;
  /** That answer with the further tasks and the saved moves since. */
  page: BoardPage;
}

/** A card that is shown in its new column while the server has not answered yet. */
interface Move {
  card: BacklogTask;
  saved: Promise<unknown>;
}

/** The tasks of the board. What is on screen stays there until the next answer has come. */
export function useBoard(project: ProjectDetail | null, filters: BoardFilters) {
  const { sprint, search, assignee, hideClosed } = filters;
  const about = [project, sprint, search, assignee, hideClosed];
  const [board, setBoard] = useState<Board | null>(null);
  const ask = project && (() => fetchBoardAsFar(project, filters, value && value === board?.answer ? board.page : null));
  const answer: Answer<BoardPage> = useAnswerInSight(ask, about, {
    isAbout: change => anyOf('task', sourceOf(project))(change),
  });
  const { value, error, loading, reload, patch } = answer;
  const [moves, setMoves] = useState<readonly Move[]>([]);
  const [loadingGroup, setLoadingGroup] = useState<StatusGroup | null>(null);

  if (board && board.project !== project) setBoard(null);
  else if (project && value && value !== board?.answer) setBoard({ project, answer: value, page: value });

  async function loadMore(group: StatusGroup) {
    if (!board || loadingGroup) return;
    const { answer, page } = board;
    setLoadingGroup(group);
    try {
      const more = await fetchSprintBoard(board.project, filters, { group, offsets: page.offsets });
      // After a reload these tasks would no longer follow on those that are shown.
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
    // Moves of one card are sent in turn, or the first could arrive last.
    const before = moves.findLast(other => other.card.source === source && other.card.id === task.id);
    const saved = Promise.allSettled([before?.saved]).then(() => saveByHand(() => setTaskStatus(task.id, status.id, source)));
    setMoves(now => [...now, { card, saved }]);
    try {
      await saved;
      setBoard(now => (now?.project.source === source ? { ...now, page: placeTask(now.page, card) } : now));
      patch(now => now); // an answer that is on its way may be from before the move
      notifyTaskUpdated(task.id, source);
    } catch (e) {
      setBoard(now => {
        const back = now?.project.source === source && taskOn(now.page, task.id);
        return back ? { ...now, page: placeTask(now.page, back) } : now;
      });
      toast.error(`Could not move #${task.case_no}: ${sentenceOf(e)}`);
    }
    setMoves(now => now.filter(other => other.card !== card));
  }

  const page = useMemo(() => {
    if (!board) return undefined;
    const cards = moves.map(({ card }) => card).filter(({ source }) => source === board.project.source);
    return cards.reduce(placeTask, board.page);
  }, [board, moves]);
  // After a failed load with new filters the old board is hidden, or it would look like their result.
  return { page: error && !value ? undefined : page, error, loading, reload, loadMore, loadingGroup, move };
}
