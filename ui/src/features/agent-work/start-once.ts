import { create } from 'zustand';
import type { TaskDetail } from '../../api/task-detail.js';

/** The keys of the starts that are under way. */
const useStarts = create<{ underWay: readonly string[] }>()(() => ({ underWay: [] }));

export const taskStartKey = ({ id, source }: Pick<TaskDetail, 'id' | 'source'>): string => `task-${source}-${id}`;

/** Whether a start with this key is under way, for the control that would start another. */
export const useIsStarting = (key: string): boolean => useStarts(({ underWay }) => underWay.includes(key));

/** Ignores a start while one with the same key is under way: a double click would put two agents into one worktree. */
export async function startOnce(key: string, start: () => Promise<void>): Promise<void> {
  if (useStarts.getState().underWay.includes(key)) return;
  useStarts.setState(({ underWay }) => ({ underWay: [...underWay, key] }));
  try {
    await start();
  } finally {
    useStarts.setState(({ underWay }) => ({ underWay: underWay.filter(other => other !== key) }));
  }
}
