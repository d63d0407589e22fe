import { useAnswer } from '../api/answer.js';
import { resolveProject, type ProjectDetail } from '../api/projects.js';
import { useWorkbench } from './workbench.js';

/** The current project's own record; both are null until the server has answered. */
export function useProject(): { project: ProjectDetail | null; error: string | null } {
  const current = useWorkbench(state => state.project);
  const { value, error } = useAnswer(current && (() => resolveProject(current.uniqId)), [current]);
  return { project: value ?? null, error: error ?? null };
}
