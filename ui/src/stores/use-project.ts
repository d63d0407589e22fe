import { useAnswer } from '../api/answer.js';
import { loadProjects, resolveProject, type ProjectDetail } from '../api/projects.js';
import { isV4 } from '../api/source.js';
import { useWorkbench } from './workbench.js';

interface CurrentProject {
  project: ProjectDetail | null;
  error: string | null;
  /** After an error. */
  retry: () => void;
}

/** The current project's own record; it and the error are null until the server has answered. */
export function useProject(): CurrentProject {
  // Not the whole record: the lists of projects bring a new one of the same project.
  const uniqId = useWorkbench(state => state.project?.uniqId);
  const { value, error, reload } = useAnswer(uniqId !== undefined && (() => resolveProject(uniqId)), [uniqId]);
  return { project: value ?? null, error: error ?? null, retry: reload };
}

/** Reads the lists of both servers. When that fails, the project that is current stays so. */
export const refreshProjects = (): Promise<void> =>
  loadProjects().then(
    ({ projects, latest, v4Error }) => {
      const { project, setProjects } = useWorkbench.getState();
      // A project of v4 production is not gone when that cannot be reached for a while.
      setProjects(projects, v4Error && isV4(project) ? project : latest);
    },
    () => {},
  );
