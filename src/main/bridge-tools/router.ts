// Which of the two servers a tool call goes to. Record numbers repeat across them, so an owner is looked up, never guessed.
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../contract/data.js';
import { messageOf, NUMERIC_ID, type ServerError, type ToolClient } from './client.js';
import type { ToolDefinition } from './tool.js';

const SOURCES = [SOURCE_DESKTOP, SOURCE_V4] as const;
export type Source = (typeof SOURCES)[number];
type Target = Source | 'both';

type Input = Record<string, unknown>;
type Routed = Pick<ToolDefinition, 'kind' | 'run'>;

const PROJECTS_TTL_MS = 120_000;
const V4_STATUS_TTL_MS = 60_000;
const PROJECT_KEYS = ['project_id', 'project_uniq_id'];
const TASK_KEYS = ['task_id', 'work_item_id', 'parent_task_id'];
/** People and settings: their numbers say nothing about a server. */
const NON_RECORD_KEYS = ['user_id', 'owner_id', 'type_id', 'custom_status_id', 'status_group_id'];
/** What `work_item_id` names for these types is a task; a defect's number, say, is not. */
const TASK_TYPES = ['epic', 'feature', 'story', 'task'];
const LIST_KEYS = ['items', 'projects', 'users', 'tasks', 'results'];

export interface ToolRouter {
  resolve(tool: Pick<ToolDefinition, 'kind'>, input: Input): Promise<Target>;
  /** Fails with the tool's error, which carries the `source` of the one server that it ran on. */
  run(tool: Routed, input: Input): Promise<{ source: Target; result: unknown }>;
}

export const isSource = (value: unknown): value is Source => SOURCES.includes(value as Source);
const isRecord = (value: unknown): value is Input => typeof value === 'object' && value !== null && !Array.isArray(value);
const referenceOf = (value: unknown) => String(value ?? '').trim();

/** No clear "no": the record may be there all the same. */
const isOpen = (look: PromiseSettledResult<unknown>) => {
  const status = look.status === 'rejected' ? (Object(look.reason) as Partial<ServerError>).status : undefined;
  return status === 0 || (status ?? 0) >= 500;
};

export function createRouter(o: {
  clientFor: (source: Source) => ToolClient;
  v4Connected: () => Promise<boolean>;
  now?: () => number;
}): ToolRouter {
  const { clientFor, now = Date.now } = o;
  const askBoth = <T>(ask: (client: ToolClient) => Promise<T>) =>
    Promise.allSettled(SOURCES.map(async source => ask(clientFor(source))));

  /** Kept for a while. Calls that arrive together share one question. */
  function aged<T>(ttl: number, ask: () => Promise<T>): () => Promise<T> {
    let kept: { value: Promise<T>; at: number } | undefined;
    return () => (kept && now() - kept.at < ttl ? kept : (kept = { value: ask(), at: now() })).value;
  }

  const isV4Connected = aged(V4_STATUS_TTL_MS, () => o.v4Connected().catch(() => false));

  const projects = aged(PROJECTS_TTL_MS, async () => {
    const owners = new Map<string, Source>();
    const lists = (await askBoth(client => client.projects())).map((look, i) => {
      const rows = look.status === 'fulfilled' ? look.value : [];
      for (const row of rows) owners.set(String(row.uniqId), SOURCES[i]!);
      return { source: SOURCES[i]!, numbers: new Set(rows.map(row => Number(row.id))), open: isOpen(look) };
    });
    return { owners, lists };
  });

  const ambiguous = (what: string, ref: string) =>
    new Error(`${what} ${ref} exists on the desktop server and on v4 production. Pass source "qd" or "v4", or use its uniq_id.`);

  /** The one server that has the number. A write waits for a clear answer of the other: it could hit another record. */
  function onlyOwner(what: string, ref: string, isWrite: boolean, looks: { source: Source; has: boolean; open: boolean }[]) {
    const having = looks.filter(look => look.has);
    if (having.length > 1) throw ambiguous(what, ref);
    return isWrite && NUMERIC_ID.test(ref) && looks.some(look => look.open) ? undefined : having[0]?.source;
  }

  async function projectOwner(ref: string, isWrite: boolean): Promise<Source | undefined> {
    const { owners, lists } = await projects();
    if (!NUMERIC_ID.test(ref)) return owners.get(ref);
    const looks = lists.map(({ numbers, ...list }) => ({ ...list, has: numbers.has(Number(ref)) }));
    return onlyOwner('Project', ref, isWrite, looks);
  }

  const taskOwners = new Map<string, { owner: Source; sure: boolean; at: number }>();
  async function taskOwner(ref: string, isWrite: boolean): Promise<Source | undefined> {
    const kept = taskOwners.get(ref);
    if (kept && now() - kept.at >= PROJECTS_TTL_MS) taskOwners.delete(ref);
    else if (kept && (kept.sure || !isWrite)) return kept.owner;
    const looks = (await askBoth(client => client.task(ref))).map((look, i) => ({
      source: SOURCES[i]!,
      has: look.status === 'fulfilled',
      open: isOpen(look),
    }));
    const owner = onlyOwner('Task', ref, isWrite, looks);
    const sure = !NUMERIC_ID.test(ref) || !looks.some(look => look.open);
    if (owner) taskOwners.set(ref, { owner, sure, at: now() });
    return owner;
  }

  /** What an input names by its id, as far as an owner can be looked up. */
  function ownerOf(key: string, input: Input, isWrite: boolean): Promise<Source | undefined> | undefined {
    const ref = referenceOf(input[key]);
    const type = input['work_item_type'];
    if (!ref) return undefined;
    if (PROJECT_KEYS.includes(key)) return projectOwner(ref, isWrite);
    if (key !== 'work_item_id' || type === undefined || TASK_TYPES.includes(String(type))) return taskOwner(ref, isWrite);
    return type === 'project' ? projectOwner(ref, isWrite) : undefined;
  }

  const resolve: ToolRouter['resolve'] = async ({ kind }, input) => {
    const { source } = input;
    if (isSource(source)) return source;
    if (source !== undefined)
      throw new Error(`Unknown source "${String(source)}". Use "qd" for the desktop server or "v4" for v4 production.`);
    if (!(await isV4Connected())) return SOURCE_DESKTOP;
    for (const key of [...PROJECT_KEYS, ...TASK_KEYS]) {
      const owner = await ownerOf(key, input, kind !== 'read');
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
        }
      }
      const [desktop, v4] = (await askBoth(client => tool.run(rest, client))) as [
        PromiseSettledResult<unknown>,
        PromiseSettledResult<unknown>,
      ];
      if (desktop.status === 'rejected') throw desktop.reason;
      const own = tag(desktop.value, SOURCE_DESKTOP);
      if (v4.status === 'fulfilled') return { source: 'both', result: merge(own, tag(v4.value, SOURCE_V4)) };
      const note = `v4 production could not be read: ${messageOf(v4.reason)}`;
      return { source: SOURCE_DESKTOP, result: withNote(own, note) };
    },
  };
}

/** Names the server on the result and on each record of its lists. */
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
      const [own, other] = [desktop['total'], v4['total']];
      const total = typeof own === 'number' && typeof other === 'number' && { total: own + other };
      return { ...desktop, source: 'both', [key]: [...a, ...b], ...total };
    }
  }
  return { results: [desktop, v4] };
}

function withNote(result: unknown, note: string): unknown {
  if (Array.isArray(result)) return { items: result, note };
  return isRecord(result) ? { ...result, note } : { result, note };
}
