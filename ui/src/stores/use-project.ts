import { useAnswer } from '../api/answer.js';
import { loadProjects, resolveProject, type ProjectDetail } from '../api/projects.js';
import { useWorkbench } from './workbench.js';

interface CurrentProject {
  project: ProjectDetail | null;
  error: string | null;
  /** After an error. */
  retry: () => void;
}

/** The current project's own record; it and the error are null until the server has answered. */
export function useProject(): CurrentProject {
  const current = useWorkbench(state => state.project);
  const { value, error, reload } = useAnswer(current && (() => resolveProject(current.uniqId)), [current]);
  return { project: value ?? null, error: error ?? null, retry: reload };
}

/** Reads the lists of both servers. When that fails, the project that is current stays so. */
export const refreshProjects = (): Promise<void> =>
  loadProjects().then(
    ({ projects, latest }) => useWorkbench.getState().setProjects(projects, latest),
    () => {},
  );
