import { useAnswer } from '../api/answer.js';
import { SOURCE_DESKTOP, SOURCES, type Source } from '#contract/data.js';
import { projectList, resolveProject, type ProjectDetail, type ProjectSummary } from '../api/projects.js';
import { FRESH_MS } from '../api/renewal.js';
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

/** When all servers were asked last. */
let listedAt = 0;

/** The lists that are under way. */
const listings = new Map<Source, Promise<void>>();

/** The one that was used last on the desktop server. */
let latest: ProjectSummary | null = null;

/** Without a current project the latest becomes it, or else the first, as soon as the desktop server has listed its own. */
function chooseProject(): void {
  const { project, projects, unlisted, setProject } = useWorkbench.getState();
  const next = latest ?? projects[0];
  if (!project && next && !unlisted.includes(SOURCE_DESKTOP)) setProject(next);
}

function refreshFrom(source: Source): Promise<void> {
  const { setProjects, setUnlisted } = useWorkbench.getState();
  const isNewest = (): boolean => listings.get(source) === listing;
  const listing: Promise<void> = projectList
    .reload(source)
    .then(
      listed => {
        if (!isNewest()) return;
        setProjects(source, listed.projects);
        if (source === SOURCE_DESKTOP) latest = listed.latest;
        chooseProject();
      },
      () => {
        if (isNewest()) setUnlisted(source);
      },
    )
    .then(() => {
      if (isNewest()) listings.delete(source);
    });
  listings.set(source, listing);
  return listing;
}

/** Each server's projects show as soon as it has answered. Those of a server that does not answer stay. */
export async function refreshProjects(servers: readonly Source[] = SOURCES): Promise<void> {
  if (servers === SOURCES) listedAt = Date.now();
  await Promise.all(servers.map(refreshFrom));
}

/** Asks the servers that have not listed their projects yet. One that is slow to answer is not asked twice. */
export function refreshMissingProjects(): void {
  void refreshProjects(useWorkbench.getState().unlisted.filter(source => !listings.has(source)));
}

/** For a list that opens. It shows the projects that are known, and asks for those that are missing or may be old. */
export function renewProjects(): void {
  if (Date.now() - listedAt >= FRESH_MS) void refreshProjects();
  else refreshMissingProjects();
}
