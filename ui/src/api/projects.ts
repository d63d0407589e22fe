import { listProjects } from '#contract/answers.js';
import { SOURCES } from '#contract/data.js';
import { numberOf } from '#contract/values.js';
import { anyText, integer, list, record } from './readers.js';
import { FRESH_MS } from './renewal.js';
import { apiRecord, apiWithId, isNotConnected, requestApi } from './request.js';
import { sharedLoad } from './shared-load.js';
import type { Source } from './source.js';

/** A project as the switcher lists it. */
export interface ProjectSummary {
  uniqId: string;
  name: string;
  shortName: string;
  source: Source;
}

/** A project's own record, which takes a request of its own. */
export interface ProjectDetail {
  uniqId: string;
  source: Source;
  /** Numeric; the same numbers occur on both servers. */
  id: number;
  short_name: string;
  /** The type that new tasks get. */
  task_type: number | null;
}

const SWITCHER_PATH = '/projects/api/projects/switcher';
const readSwitcher = record({
  all: list(record({ uniqId: anyText, name: anyText, shortName: anyText })),
  latest: record({ uniqId: anyText }),
  recent: list(record({ uniqId: anyText })),
});

export async function fetchProjects(source: Source): Promise<{ projects: ProjectSummary[]; latest: ProjectSummary | null }> {
  const answer = await apiRecord(SWITCHER_PATH, source).catch((e: unknown) => {
    if (isNotConnected(e)) return null;
    throw e;
  });
  const { all, latest, recent } = readSwitcher(answer);
  const projects = all.map(project => ({ ...project, source }));
  const latestId = latest.uniqId || recent[0]?.uniqId;
  return { projects, latest: projects.find(({ uniqId }) => uniqId === latestId) ?? projects[0] ?? null };
}

/** The projects of one server, and the one that was used last. `load` is content with a fresh answer, `reload` always asks. */
export const projectList = sharedLoad(fetchProjects, { keepMs: FRESH_MS });

const RESOLVED_FOR_MS = 300_000;
const readProjectDetail = record({ id: integer, short_name: anyText, task_type: numberOf });

/** However many screens ask, the server is asked once in five minutes; a failure is forgotten at once. */
export const resolveProject = sharedLoad(
  async (uniqId: string, source: Source): Promise<ProjectDetail> => {
    const answer = await apiWithId('/scrum/api/projects/resolve', source, { uniq_id: uniqId });
    return { ...readProjectDetail(answer), uniqId, source };
  },
  { keepMs: RESOLVED_FOR_MS },
).load;

const readNumbered = list(record({ id: integer, uniqId: anyText }));

/** The numbers of all projects by their uniq ids. They never change, so each server is asked once. */
const numbers = sharedLoad(async (source: Source) => {
  const tabs = ['active', 'completed'] as const;
  const lists = await Promise.all(tabs.map(tab => listProjects(tab, request => requestApi({ ...request, source }))));
  return new Map(lists.flatMap(({ rows }) => readNumbered(rows)).map(({ uniqId, id }) => [uniqId, id]));
});

/** For those who go through many projects. A project that is newer than the list is asked for on its own. */
export async function projectNumber({ uniqId, source }: ProjectSummary): Promise<number> {
  return (await numbers.load(source)).get(uniqId) ?? (await resolveProject(uniqId, source)).id;
}

/** The uniq id of the project with this number. Undefined when no server was named and both have one. */
export async function projectOfNumber(id: number, server?: unknown): Promise<string | undefined> {
  const lists = SOURCES.filter(source => server === undefined || server === source).map(async source => {
    try {
      return [...(await numbers.load(source))];
    } catch (e) {
      if (isNotConnected(e)) return [];
      throw e;
    }
  });
  const [only, another] = (await Promise.all(lists)).flat().filter(([, number]) => number === id);
  return another ? undefined : only?.[0];
}
