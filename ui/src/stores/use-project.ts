import { useAnswer } from '../api/answer.js';
import { SOURCE_DESKTOP, SOURCES, type Source } from '#contract/data.js';
import { ageOf } from '../api/age.js';
import { projectList, resolveProject, type ProjectDetail, type ProjectSummary } from '../api/projects.js';
import { FRESH_MS } from '../api/renewal.js';
import { useWorkbench } from './workbench.js';

interface CurrentProject {
  project: ProjectDetail | null;
  error: string | null;
  /** Tries again after an error. */
  retry: () => void;
}

/** The current project's own record. It and the error are null until the server has answered. */
export function useProject(): CurrentProject {
  const current = useWorkbench(state => state.project);
  // Loading the lists again gives a new object for the same project. Its record is loaded again only if that has failed.
  const { value, error, reload } = useAnswer(
    current && (() => resolveProject(current.uniqId, current.source)),
    [current?.uniqId, current?.source],
    { reloadOn: current },
  );
  return { project: value ?? null, error: error ?? null, retry: reload };
}

/** When all servers were last asked. */
let listedAt = 0;

/** The requests for the servers' lists that are under way. */
const listings = new Map<Source, Promise<void>>();

/** The project that was last opened on the desktop server. */
let latest: ProjectSummary | null = null;

/** If there is no current project, chooses the last opened one, or else the first, as soon as the desktop server has sent its list. */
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

/** The projects of each server are shown as soon as it has answered. If it does not answer, its earlier ones are kept. */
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
  if (ageOf(listedAt) >= FRESH_MS) void refreshProjects();
  else refreshMissingProjects();
}
