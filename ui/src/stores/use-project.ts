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
  // Reloading the lists gives a new object for the same project. It stays in sight, and is read again if that had failed.
  const { value, error, reload } = useAnswer(
    current && (() => resolveProject(current.uniqId, current.source)),
    [current?.uniqId, current?.source],
    { reloadOn: current },
  );
  return { project: value ?? null, error: error ?? null, retry: reload };
}

let refreshing: Promise<void> | null = null;

/**
 * Reads the lists of both servers. When that fails, the project that is current stays so; one of v4 production gives way
 * when only that server does not answer.
 */
export function refreshProjects(): Promise<void> {
  const own = loadProjects()
    .then(
      ({ projects, latest }) => useWorkbench.getState().setProjects(projects, latest),
      () => {},
    )
    .finally(() => {
      if (refreshing === own) refreshing = null;
    });
  refreshing = own;
  return own;
}

/** At the first start no project is current until the lists have come. Null when there is nothing to wait for. */
export const firstProjectListing = (): Promise<void> | null => (useWorkbench.getState().project ? null : refreshing);
