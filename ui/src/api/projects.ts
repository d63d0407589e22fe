import { SOURCE_DESKTOP, SOURCE_V4, V4_IS_DESKTOP, V4_NOT_CONNECTED } from '#contract/data.js';
import { numberOf } from '#contract/values.js';
import { anyText, integer, list, record } from './readers.js';
import { apiGet, requireRecord } from './request.js';
import { sentenceOf } from './sentence.js';
import { sharedLoad } from './shared-load.js';
import { rememberProjectSource, type Source } from './source.js';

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

const readSwitcher = record({
  all: list(record({ uniqId: anyText, name: anyText, shortName: anyText })),
  latest: record({ uniqId: anyText }),
  recent: list(record({ uniqId: anyText })),
});

const switcherOf = async (source: Source) => readSwitcher(await apiGet('/projects/api/projects/switcher', source));

function tagged(switcher: ReturnType<typeof readSwitcher> | null, source: Source): ProjectSummary[] {
  return (switcher?.all ?? []).map(project => {
    rememberProjectSource(project.uniqId, source);
    return { ...project, source };
  });
}

/** The projects of both servers, the desktop server's first. Without v4 production its projects are just missing. */
export async function loadProjects() {
  const [desktop, v4] = await Promise.all([
    switcherOf(SOURCE_DESKTOP),
    switcherOf(SOURCE_V4).then(
      answer => ({ answer, error: null }),
      (e: unknown) => ({ answer: null, error: sentenceOf(e) }),
    ),
  ]);
  const projects = [...tagged(desktop, SOURCE_DESKTOP), ...tagged(v4.answer, SOURCE_V4)];
  const latestId = desktop.latest.uniqId || desktop.recent[0]?.uniqId;
  return {
    projects,
    latest: projects.find(project => project.uniqId === latestId) ?? projects[0] ?? null,
    v4Connected: v4.error === null,
    /** Why the projects of v4 production are missing. Null when they are there, or when the user is not connected to it. */
    v4Error: v4.error === V4_NOT_CONNECTED || v4.error === V4_IS_DESKTOP ? null : v4.error,
  };
}

const RESOLVED_FOR_MS = 300_000;
const readProjectDetail = record({ id: integer, short_name: anyText, task_type: numberOf });

/** However many screens ask, the server is asked once in five minutes; a failure is forgotten at once. */
export const resolveProject = sharedLoad(
  async (uniqId: string, source: Source): Promise<ProjectDetail> => {
    const answer = await apiGet('/scrum/api/projects/resolve', source, { uniq_id: uniqId });
    return { ...readProjectDetail(requireRecord(answer)), uniqId, source };
  },
  { keepMs: RESOLVED_FOR_MS },
).load;
