// Finds out which of the two servers a tool call belongs to. Ids repeat on both, so the owner is looked up, never guessed.
import { sentenceOf } from '../../contract/channel.js';
import { isSource, SOURCE_DESKTOP, SOURCE_V4, SOURCES, type Source } from '../../contract/data.js';
import { isRecord } from '../../contract/values.js';
import { remembered } from '../../system/remembered.js';
import { within } from '../../system/signal.js';
import type { V4Connection } from '../servers/data-source.js';
import { isRefusal, NUMERIC_ID, referenceOf, type ToolClient } from './client.js';
import type { ToolDefinition } from './tool.js';

type Target = Source | 'both';

type Input = Record<string, unknown>;
type Routed = Pick<ToolDefinition, 'name' | 'kind' | 'run'>;

const OWNERS_TTL_MS = 120_000;
const V4_STATUS_TTL_MS = 60_000;
/** Agents give up on a call after a minute and repeat it. If finding the owner took that long, a write would be done twice. */
const LOOK_UP_LIMIT_MS = 10_000;
export const TOO_LATE = 'The server took too long to respond.';
const PROJECT_KEYS = ['project_id', 'project_uniq_id'];
const TASK_KEYS = ['task_id', 'work_item_id', 'parent_task_id'];
/** The ids of people and settings say nothing about a server. */
const NON_RECORD_KEYS = ['user_id', 'owner_id', 'type_id', 'custom_status_id', 'status_group_id'];
/** For these types, `work_item_id` names a task; for others, it may name a defect, for example. */
const TASK_TYPES = ['epic', 'feature', 'story', 'task'];
const LIST_KEYS = ['items', 'projects', 'users', 'tasks', 'results'];

export interface ToolRouter {
  resolve(tool: Pick<ToolDefinition, 'kind'>, input: Input): Promise<Target>;
  /** Fails with the tool's error. Its `source` is the server on which the tool ran, if that was only one. */
  run(tool: Routed, input: Input): Promise<{ source: Target; result: unknown }>;
}

/** Whether a server has a record; undefined when that is not known. */
type Verdict = boolean | undefined;

/** The one server that has the reference. A number may exist on both servers, so the other one must have said no. */
function onlyOwner(what: string, ref: string, verdicts: Verdict[]): Source | undefined {
  if (verdicts.every(Boolean))
    throw new Error(
      `${what} ${ref} exists on the desktop server and on v4 production. Pass source "qd" or "v4", or use its uniq_id.`,
    );
  return NUMERIC_ID.test(ref) && verdicts.includes(undefined) ? undefined : SOURCES.find((_, at) => verdicts[at]);
}

async function soon<T>(answer: Promise<T>): Promise<T> {
  const came = await within(
    LOOK_UP_LIMIT_MS,
    answer.then(value => ({ value })),
    null,
  );
  if (!came) throw new Error(TOO_LATE);
  return came.value;
}

export function createRouter({
  clientFor,
  v4Connection,
  now = Date.now,
}: {
  clientFor: (source: Source) => ToolClient;
  v4Connection: () => Promise<V4Connection>;
  now?: () => number;
}): ToolRouter {
  const v4State = remembered(
    V4_STATUS_TTL_MS,
    () => within<V4Connection, V4Connection>(LOOK_UP_LIMIT_MS, v4Connection(), { connected: true, trouble: TOO_LATE }),
    now,
  );

  /** The user can connect v4 or sign in there at any moment, so a state in which that is still missing is not kept. */
  async function v4Now(): Promise<V4Connection> {
    const state = await v4State();
    if (!state.connected || state.signedOut) v4State.forget();
    return state;
  }

  /** If v4 has just failed to answer, it is not asked: each call would wait for its timeout. */
  async function askBoth<T>(ask: (client: ToolClient) => Promise<T>) {
    const { trouble } = await v4Now();
    return Promise.allSettled([
      ask(clientFor(SOURCE_DESKTOP)),
      trouble ? Promise.reject<T>(new Error(trouble)) : ask(clientFor(SOURCE_V4)),
    ]);
  }

  async function askProjects() {
    const looks = await askBoth(client => soon(client.projectList()));
    return looks.map(look => (look.status === 'fulfilled' ? look.value : { rows: [], complete: isRefusal(look.reason) }));
  }
  const projects = remembered(OWNERS_TTL_MS, askProjects, now);

  async function projectOwner(ref: string): Promise<Source | undefined> {
    const lists = await projects();
    // If both servers list a uniq id, it stands for the project on v4 production.
    if (!NUMERIC_ID.test(ref)) return SOURCES.findLast((_, at) => lists[at]?.rows.some(row => String(row.uniqId) === ref));
    const verdicts = lists.map(
      ({ rows, complete }) => rows.some(row => Number(row.id) === Number(ref)) || (complete ? false : undefined),
    );
    const owner = onlyOwner('Project', ref, verdicts);
    if (!owner) projects.forget();
    return owner;
  }

  async function askTaskOwner(ref: string): Promise<Source | undefined> {
    const looks = await askBoth(client => soon(client.task(ref)));
    const verdicts = looks.map(look => look.status === 'fulfilled' || (isRefusal(look.reason) ? false : undefined));
    return onlyOwner('Task', ref, verdicts);
  }
  const taskOwners = remembered(OWNERS_TTL_MS, askTaskOwner, now);

  async function taskOwner(ref: string): Promise<Source | undefined> {
    const owner = await taskOwners(ref);
    if (!owner) taskOwners.forget(ref);
    return owner;
  }

  /** A new record may get an id that existed only on the other server until now. */
  function forgetOwnersAfter({ name, kind }: Routed): void {
    if (name === 'create_project') projects.forget();
    if (kind === 'create') taskOwners.forget();
  }

  /** The server that has the record in this field of the input; undefined if that cannot be looked up. */
  function ownerOf(key: string, input: Input): Promise<Source | undefined> | undefined {
    const ref = referenceOf(input[key]);
    const type = input['work_item_type'];
    if (!ref) return undefined;
    if (PROJECT_KEYS.includes(key)) return projectOwner(ref);
    if (key !== 'work_item_id' || type === undefined || TASK_TYPES.includes(String(type))) return taskOwner(ref);
    return type === 'project' ? projectOwner(ref) : undefined;
  }

  const resolve: ToolRouter['resolve'] = async ({ kind }, input) => {
    const { source } = input;
    if (isSource(source)) return source;
    if (source !== undefined)
      throw new Error(`Unknown source "${String(source)}". Use "qd" for the desktop server or "v4" for v4 production.`);
    if (!(await v4Now()).connected) return SOURCE_DESKTOP;
    for (const key of [...PROJECT_KEYS, ...TASK_KEYS]) {
      const owner = await ownerOf(key, input);
      if (owner) return owner;
    }
    const keys = Object.keys(input).filter(k => k.endsWith('_id') && !NON_RECORD_KEYS.includes(k) && referenceOf(input[k]));
    if (keys.length > 0)
      throw new Error(
        `Say which server ${keys.join(', ')} is on: pass source "qd" (the desktop server) or "v4" (v4 production).`,
      );
    return kind === 'read' ? 'both' : SOURCE_DESKTOP;
  };

  return {
    resolve,
    async run(tool, input) {
      const target = await resolve(tool, input);
      const { source: _, ...rest } = input;
      if (target !== 'both') {
        try {
          return { source: target, result: tag(await tool.run(rest, clientFor(target)), target) };
        } catch (e) {
          throw Object.assign(e instanceof Error ? e : new Error(String(e)), { source: target });
        } finally {
          forgetOwnersAfter(tool);
        }
      }
      const [desktop, v4] = await askBoth(client => tool.run(rest, client));
      if (desktop.status === 'rejected') throw desktop.reason;
      const ofDesktop = tag(desktop.value, SOURCE_DESKTOP);
      if (v4.status === 'fulfilled') return { source: 'both', result: merge(ofDesktop, tag(v4.value, SOURCE_V4)) };
      const note = `v4 production could not be read: ${sentenceOf(v4.reason)}`;
      return { source: SOURCE_DESKTOP, result: withNote(ofDesktop, note) };
    },
  };
}

/** Adds the server's name to the result and to each record in its lists. */
function tag(result: unknown, source: Source): unknown {
  const tagged = (entry: unknown) => (isRecord(entry) ? { ...entry, source } : entry);
  if (Array.isArray(result)) return result.map(tagged);
  if (!isRecord(result)) return result;
  const lists = LIST_KEYS.filter(key => Array.isArray(result[key]));
  return { ...result, source, ...Object.fromEntries(lists.map(key => [key, (result[key] as unknown[]).map(tagged)])) };
}

function merge(desktop: unknown, v4: unknown): unknown {
  if (Array.isArray(desktop) && Array.isArray(v4)) return [...desktop, ...v4];
  if (isRecord(desktop) && isRecord(v4)) {
    for (const key of LIST_KEYS) {
      const [a, b] = [desktop[key], v4[key]];
      if (!Array.isArray(a) || !Array.isArray(b)) continue;
      const [ofDesktop, ofV4] = [desktop['total'], v4['total']];
      const total = typeof ofDesktop === 'number' && typeof ofV4 === 'number' && { total: ofDesktop + ofV4 };
      // Both notes are kept, since each says what its server's list leaves out.
      const notes = [desktop['note'], v4['note'] && `On v4 production: ${String(v4['note'])}`].filter(Boolean);
      const note = notes.length > 0 && { note: notes.join(' ') };
      return { ...desktop, source: 'both', [key]: [...a, ...b], ...total, ...note };
    }
  }
  return { results: [desktop, v4] };
}

function withNote(result: unknown, note: string): unknown {
  if (Array.isArray(result)) return { items: result, note };
  return isRecord(result) ? { ...result, note } : { result, note };
}
