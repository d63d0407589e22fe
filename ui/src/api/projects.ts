import { listProjects } from '#contract/answers.js';
import { SOURCES } from '#contract/data.js';
import { numberOf } from '#contract/values.js';
import { anyText, integer, list, record } from './readers.js';
import { FRESH_MS } from './renewal.js';
import { apiRecord, apiWithId, isNotConnected, requestApi } from './request.js';
import { sharedLoad } from './shared-load.js';
import type { Source } from './source.js';

/** A project in the project switcher. */
export interface ProjectSummary {
  uniqId: string;
  name: string;
  shortName: string;
  source: Source;
}

/** A project's own record, which needs a separate request. */
export interface ProjectDetail {
  uniqId: string;
  source: Source;
  /** The server's number for the project. On the other server, another project may have the same one. */
  id: number;
  short_name: string;
  /** The type of new tasks. */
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

/** The projects of one server, and the last one that the user opened. `load` may return a recent answer, `reload` always asks. */
export const projectList = sharedLoad(fetchProjects, { keepMs: FRESH_MS });

const RESOLVED_FOR_MS = 300_000;
const readProjectDetail = record({ id: integer, short_name: anyText, task_type: numberOf });

/** Each project is requested at most once in five minutes, even if many screens need it. A failure is not kept. */
export const resolveProject = sharedLoad(
  async (uniqId: string, source: Source): Promise<ProjectDetail> => {
    const answer = await apiWithId('/scrum/api/projects/resolve', source, { uniq_id: uniqId });
    return { ...readProjectDetail(answer), uniqId, source };
  },
  { keepMs: RESOLVED_FOR_MS },
).load;

const readNumbered = list(record({ id: integer, uniqId: anyText }));

/** The numbers of all projects, by uniq id. They never change, so each server is asked only once. */
const numbers = sharedLoad(async (source: Source) => {
  const tabs = ['active', 'completed'] as const;
  const lists = await Promise.all(tabs.map(tab => listProjects(tab, request => requestApi({ ...request, source }))));
  return new Map(lists.flatMap(({ rows }) => readNumbered(rows)).map(({ uniqId, id }) => [uniqId, id]));
});

/** For callers that need the numbers of many projects. A project that is newer than the list is requested by itself. */
export async function projectNumber({ uniqId, source }: ProjectSummary): Promise<number> {
  return (await numbers.load(source)).get(uniqId) ?? (await resolveProject(uniqId, source)).id;
}

/** The uniq id of the project with this number. Undefined if both servers have one and `server` is missing. */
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
