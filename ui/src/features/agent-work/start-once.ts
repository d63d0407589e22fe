import { create } from 'zustand';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';

interface Start {
  key: string;
  /** The key of the task's own starts, which have to wait meanwhile. Several handoffs of a task do not wait for each other. */
  task: string;
}

const useStarts = create<{ underWay: readonly Start[] }>()(() => ({ underWay: [] }));

export const taskStartKey = ({ id, source }: Pick<TaskDetail, 'id' | 'source'>): string => `task-${source}-${id}`;

const isHeldBack = (underWay: readonly Start[], { key, task }: Start): boolean =>
  underWay.some(other => other.key === key || other.key === task || other.task === key);

/** Whether `startOnce` would now ignore a start with these keys. */
export const isStarting = (key: string, task = key): boolean => isHeldBack(useStarts.getState().underWay, { key, task });

/** The same as a hook, for the control that would begin the start. */
export const useIsStarting = (key: string, task = key): boolean =>
  useStarts(({ underWay }) => isHeldBack(underWay, { key, task }));

/** Ignores a start while the same one, or one that conflicts with it, is under way: a second agent would work in the same folder. */
export async function startOnce(key: string, start: () => Promise<unknown>, task = key): Promise<void> {
  if (isStarting(key, task)) return;
  const own = { key, task };
  useStarts.setState(({ underWay }) => ({ underWay: [...underWay, own] }));
  try {
    await start();
  } finally {
    useStarts.setState(({ underWay }) => ({ underWay: underWay.filter(other => other !== own) }));
  }
}

/** For each start with Cancel, by its key: ends the wait of the form that has begun it. */
const waits = new Map<string, () => void>();
/** The keys of the starts that can still be taken back. */
const revocable = new Set<string>();

/**
 * For a dialog with Cancel, which ends the wait at once. Right before the server records the agent, `start` has to call `makeFinal`,
 * and ends if it returns false, since the start was cancelled. After that, Cancel only ends the wait.
 */
export const startUnlessCancelled = (key: string, start: (makeFinal: () => boolean) => Promise<unknown>): Promise<void> =>
  new Promise((resolve, reject) => {
    const run = async () => {
      waits.set(key, resolve);
      revocable.add(key);
      await start(() => revocable.delete(key)).finally(() => {
        waits.delete(key);
        revocable.delete(key);
      });
    };
    startOnce(key, run).then(resolve, reject);
  });

export function cancelStart(key: string): void {
  waits.get(key)?.();
  if (revocable.delete(key)) toast.info('Cancelled before the agent has started.');
}
