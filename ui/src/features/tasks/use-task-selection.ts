import { useMemo, useState } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sourceOf } from '../../api/source.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { rowClicks } from '../../shared/tasks/row-clicks.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { TaskActions } from './TaskGroupTable.js';
import type { TaskGroup } from './task-groups.js';

const { setQuickTask } = useWorkbench.getState();

interface Selection {
  project: ProjectDetail | null;
  selected: ReadonlySet<number>;
  activeTaskId: number | null;
  /** The groups whose headings were ticked while the list was being loaded again: their tasks are ticked when it arrives. */
  awaited: readonly string[];
}

const nothingIn = (project: ProjectDetail | null): Selection => ({
  project,
  selected: new Set(),
  activeTaskId: null,
  awaited: [],
});
const idsOf = (tasks: readonly BacklogTask[]) => tasks.map(task => task.id);

export const toggled = <T>(set: ReadonlySet<T>, values: readonly T[], on: boolean): ReadonlySet<T> =>
  on ? new Set([...set, ...values]) : new Set([...set].filter(value => !values.includes(value)));

/**
 * Which tasks of the project are ticked, which one is active and which one is previewed, and the actions that change this.
 * `groups` is null while newer tasks of the same groups are being loaded. `awaitNewest` is called when a whole group is ticked.
 */
export function useTaskSelection(project: ProjectDetail | null, groups: readonly TaskGroup[] | null, awaitNewest: () => void) {
  const source = sourceOf(project);
  const [selection, setSelection] = useState(() => nothingIn(project));
  const { selected, activeTaskId, awaited } = selection;
  if (selection.project !== project) setSelection(nothingIn(project));
  else if (groups && awaited.length > 0) {
    const tasks = groups.filter(({ key }) => awaited.includes(key)).flatMap(group => group.tasks);
    setSelection({ ...selection, selected: toggled(selected, idsOf(tasks), true), awaited: [] });
  }
  const previewedTaskId = useWorkbench(({ quickTask }) => (quickTask?.source === source ? quickTask.id : null));

  const actions = useMemo((): TaskActions => {
    // A bulk action may end after the user has switched to another project, where its ids would mean other tasks.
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
      onSelectGroup({ key, tasks }, on) {
        awaitNewest();
        change(({ selected, awaited }) =>
          on
            ? { awaited: [...awaited, key] }
            : { awaited: awaited.filter(other => other !== key), selected: toggled(selected, idsOf(tasks), false) },
        );
      },
      onSelectOnly: ids => change(() => ({ selected: new Set(ids), awaited: [] })),
    };
  }, [project, source, awaitNewest]);

  return { selected, activeTaskId, previewedTaskId, actions };
}
export type TaskSelection = ReturnType<typeof useTaskSelection>;
