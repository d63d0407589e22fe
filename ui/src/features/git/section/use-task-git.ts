import { useCallback, useEffect, useMemo, useState } from 'react';
import type { TaskGitAnswer } from '#contract/taskgit.js';
import { useNewest } from '../../../api/answer.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskRecord } from '../../../api/task-record.js';
import { toTaskIdentity } from '../../../shared/tasks/task-identity.js';

type GitAction = 'folder' | 'branch' | 'push' | 'pr' | 'merge';

export type TaskGit = ReturnType<typeof useTaskGit>;

/** The git state of one task, and the one action that may run on it at a time. It never reloads by itself. */
export function useTaskGit(task: TaskRecord) {
  const projectKey = task.project.uniq_id;
  // The record is replaced at each edit of the task, most of which are nothing to git.
  // oxlint-disable-next-line react/exhaustive-deps
  const identity = useMemo(() => toTaskIdentity(task), [task.uniq_id, task.title, task.case_no, task.project.short_name]);
  const [state, setState] = useState<TaskGitAnswer>();
  const [error, setError] = useState<string | null>(null);
  const [loading, setLoading] = useState(true);
  const [running, setRunning] = useState<GitAction | null>(null);
  const { begin } = useNewest();

  const reload = useCallback(async () => {
    const isNewest = begin();
    setLoading(true);
    try {
      const answer = await window.qv.taskGit.state(projectKey, identity);
      if (!isNewest()) return;
      setState(answer);
      setError(null);
    } catch (e) {
      if (isNewest()) setError(sentenceOf(e));
    }
    if (isNewest()) setLoading(false);
  }, [begin, projectKey, identity]);
  useEffect(() => void reload(), [reload]);

  /** Answers whether the work succeeded, once the state shows its result. */
  async function run(action: GitAction, work: () => Promise<unknown>): Promise<boolean> {
    setRunning(action);
    setError(null);
    try {
      await work();
      await reload();
      return true;
    } catch (e) {
      setError(sentenceOf(e));
      return false;
    } finally {
      setRunning(null);
    }
  }

  /** For the button that starts the action: it spins for its own, and is disabled by any other. */
  const buttonFor = (action: GitAction) => ({ busy: running === action, disabled: running !== null && running !== action });

  return { task, projectKey, identity, state, error, loading, running, reload, run, buttonFor };
}
