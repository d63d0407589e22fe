import { useMemo, useState } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sourceOf } from '../../api/source.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { rowClicks } from '../../shared/tasks/row-clicks.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { TaskActions } from './TaskGroupTable.js';

const { setQuickTask } = useWorkbench.getState();

const NONE: ReadonlySet<number> = new Set();
const idsOf = (tasks: readonly BacklogTask[]) => tasks.map(task => task.id);

export const toggled = <T>(set: ReadonlySet<T>, values: readonly T[], on: boolean): ReadonlySet<T> =>
  on ? new Set([...set, ...values]) : new Set([...set].filter(value => !values.includes(value)));

/** Which tasks of the project are ticked, which one has the cursor and which one is previewed, and how rows change that. */
export function useTaskSelection(project: ProjectDetail | null) {
  const source = sourceOf(project);
  const [selection, setSelection] = useState({ project, ids: NONE });
  if (selection.project !== project) setSelection({ project, ids: NONE });
  const [activeTaskId, setActiveTaskId] = useState<number | null>(null);
  const previewedTaskId = useWorkbench(({ quickTask }) => (quickTask?.source === source ? quickTask.id : null));

  const actions = useMemo((): TaskActions => {
    // A bulk action may end after a switch of project, where its ids would mean other tasks.
    const select = (change: (ids: ReadonlySet<number>) => ReadonlySet<number>) =>
      setSelection(now => (now.project === project ? { project, ids: change(now.ids) } : now));
    const onOpen: TaskActions['onOpen'] = task => {
      setActiveTaskId(task.id);
      openTaskTab(task, source);
    };
    const clicks = rowClicks<BacklogTask>(task => {
      setActiveTaskId(task.id);
      setQuickTask(task);
    }, onOpen);
    return {
      onOpen,
      onPreview: clicks.onRowClick,
      onClick: clicks.onListClickCapture,
      onActive: setActiveTaskId,
      onSelect: (tasks, on) => select(ids => toggled(ids, idsOf(tasks), on)),
      onSelectOnly: ids => select(() => new Set(ids)),
    };
  }, [project, source]);

  return { selected: selection.ids, activeTaskId, previewedTaskId, actions };
}
export type TaskSelection = ReturnType<typeof useTaskSelection>;
