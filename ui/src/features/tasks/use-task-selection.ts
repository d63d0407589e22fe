import { useMemo, useState } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sourceOf } from '../../api/source.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { rowClicks } from '../../shared/tasks/row-clicks.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { TaskActions } from './TaskGroupTable.js';

const { setQuickTask } = useWorkbench.getState();

interface Selection {
  project: ProjectDetail | null;
  selected: ReadonlySet<number>;
  activeTaskId: number | null;
}

const nothingIn = (project: ProjectDetail | null): Selection => ({ project, selected: new Set(), activeTaskId: null });
const idsOf = (tasks: readonly BacklogTask[]) => tasks.map(task => task.id);

export const toggled = <T>(set: ReadonlySet<T>, values: readonly T[], on: boolean): ReadonlySet<T> =>
  on ? new Set([...set, ...values]) : new Set([...set].filter(value => !values.includes(value)));

/** Which tasks of the project are ticked, which one has the cursor and which one is previewed, and how rows change that. */
export function useTaskSelection(project: ProjectDetail | null) {
  const source = sourceOf(project);
  const [selection, setSelection] = useState(() => nothingIn(project));
  if (selection.project !== project) setSelection(nothingIn(project));
  const previewedTaskId = useWorkbench(({ quickTask }) => (quickTask?.source === source ? quickTask.id : null));

  const actions = useMemo((): TaskActions => {
    // A bulk action may end after a switch of project, where its ids would mean other tasks.
    const change = (next: (now: Selection) => Partial<Selection>) =>
      setSelection(now => (now.project === project ? { ...now, ...next(now) } : now));
    const onActive = (activeTaskId: number) => change(() => ({ activeTaskId }));
    const onOpen: TaskActions['onOpen'] = task => {
      onActive(task.id);
      openTaskTab(task, source);
    };
    const clicks = rowClicks<BacklogTask>(task => {
      onActive(task.id);
      setQuickTask(task);
    }, onOpen);
    return {
      onOpen,
      onPreview: clicks.onRowClick,
      onClick: clicks.onListClickCapture,
      onActive,
      onSelect: (tasks, on) => change(({ selected }) => ({ selected: toggled(selected, idsOf(tasks), on) })),
      onSelectOnly: ids => change(() => ({ selected: new Set(ids) })),
    };
  }, [project, source]);

  const { selected, activeTaskId } = selection;
  return { selected, activeTaskId, previewedTaskId, actions };
}
export type TaskSelection = ReturnType<typeof useTaskSelection>;
