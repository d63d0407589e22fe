import { useMemo } from 'react';
import { useAnswer } from '../../api/answer.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';

/** Where the task has been worked on: its branch and the address of its pull request. Each is empty until it is known. */
export function useTaskBranch(task: TaskDetail): { branch: string; pullRequest: string } {
  const { source, id, project } = task;
  const askGit = () => window.qv.taskGit.localState(project.uniq_id, toTaskIdentity(task));
  const { value: local } = useAnswer(askGit, [source, id]);
  const branch = (local?.repo && local.branch?.name) || '';
  const askGithub = () => window.qv.taskGit.githubState(project.uniq_id, branch);
  const { value: github } = useAnswer(branch !== '' && askGithub, [source, id, branch]);
  const pullRequest = github?.pr?.url ?? '';
  return useMemo(() => ({ branch, pullRequest }), [branch, pullRequest]);
}
