import { useEffect } from 'react';
import type { ActivityEntry } from '#contract/bridge.js';
import { useAnswer } from '../../api/answer.js';
import type { TaskDetail } from '../../api/task-detail.js';

/** The calls of the app's tools, oldest first, including new ones as they happen. With a task, only the calls for that. */
export function useActivity(task?: Pick<TaskDetail, 'id' | 'source'>): readonly ActivityEntry[] {
  const { id: taskId, source } = task ?? {};
  // If the earlier calls fail to load, the new ones are still shown.
  const earlier = (): Promise<readonly ActivityEntry[]> => window.qv.agentActivity(taskId, source).catch(() => []);
  const { value: entries, patch } = useAnswer(earlier, [taskId, source], { keptAs: 'agent actions' });
  useEffect(
    () =>
      window.qv.onAgentActivity(entry => {
        const belongs = taskId === undefined || (entry.taskId === taskId && (entry.source ?? source) === source);
        if (belongs) patch(old => [...old, entry]);
      }),
    [taskId, source, patch],
  );
  return entries ?? [];
}
