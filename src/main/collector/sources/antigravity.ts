// Antigravity's command-line agent and its IDE each have a database per conversation, with protobuf messages.
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { numberOf } from '../../../contract/values.js';
import type { Query } from '../../../system/sqlite.js';
import { activeSecondsFromTimes } from '../session.js';
import { createHintReader } from './antigravity-hints.js';
import { databaseMtime, withDatabase } from './database.js';
import { entriesOf } from './files.js';
import { getPath, numberAt, timestampMs } from './protobuf.js';
import type { DatabaseSource, Machine, SourceSnapshot } from './source.js';
import { countOf, timeOf } from './values.js';

// Field numbers
const META_CREATED = 2;
const META_WORKSPACE_URI = 7;
/**
 * A path of nested fields: field 1 of the row's message, then field 4 inside it. The USAGE numbers
 * below count within the message found there.
 */
const GEN_USAGE = [1, 4];
const USAGE_MODEL = 1;
const USAGE_INPUT = 2;
const USAGE_OUTPUT = 3;
const USAGE_CACHE_READ = 5;
const STEP_TIME_FIELDS = [1, 6, 7, 8];

const STEP_STATUS_RUNNING = [0, 1, 2];
/** By the beginning of the model's name. */
const MODEL_PROVIDERS = Object.entries({ gemini: 'google', claude: 'anthropic', gpt: 'openai' });

const timeAt = (message: unknown, field: number) => timeOf(timestampMs(getPath(message, [field])));

/**
 * Gives null for a missing value, and also for a URI that is not a file URL, because fileURLToPath
 * throws on those.
 */
function folderOf(uri: unknown): string | null {
  try {
    return uri instanceof Uint8Array ? fileURLToPath(Buffer.from(uri).toString()) : null;
  } catch {
    return null;
  }
}

/**
 * Computes everything from all rows of the database, so the facts are complete totals and not
 * additions to an earlier read.
 */
function readConversation(query: Query) {
  const metadata = query("SELECT data FROM trajectory_metadata_blob WHERE id = 'main'")[0]?.['data'];
  const usages = query('SELECT data FROM gen_metadata ORDER BY idx').map(({ data }) => getPath(data, GEN_USAGE));
  const steps = query('SELECT metadata, status FROM steps ORDER BY idx');

  const total = (field: number) => usages.reduce<number>((sum, usage) => sum + countOf(numberAt(usage, field)), 0);
  const times = steps.flatMap(step => STEP_TIME_FIELDS.flatMap(field => timeAt(step['metadata'], field) ?? []));
  // The first and last elements serve below as the earliest and latest time. Without a compare
  // function, sort would order the numbers as text.
  times.sort((a, b) => a - b);
  const createdAt = timeAt(metadata, META_CREATED);
  // Only the last step decides. A conversation without steps gets -1 and so counts as idle; a
  // default of 0 would make it look running.
  const running = STEP_STATUS_RUNNING.includes(numberOf(steps.at(-1)?.['status']) ?? -1);
  return {
    workspace: folderOf(getPath(metadata, [META_WORKSPACE_URI])),
    modelCode: usages.map(usage => numberAt(usage, USAGE_MODEL)).findLast(Boolean),
    facts: {
      startedAt: createdAt ?? times[0] ?? null,
      lastEventAt: times.at(-1) ?? createdAt,
      activeSeconds: activeSecondsFromTimes(times),
      tokensInput: total(USAGE_INPUT),
      tokensOutput: total(USAGE_OUTPUT),
      tokensCacheRead: total(USAGE_CACHE_READ),
      tokensCacheWrite: 0,
      phase: running ? 'working' : 'idle',
    } satisfies Partial<SourceSnapshot>,
  };
}

export function antigravitySource({ home }: Machine): DatabaseSource {
  const appDirs = ['antigravity-cli', 'antigravity'].map(name => join(home, '.gemini', name));
  const collectHints = createHintReader(appDirs);
  // A function, so that each call lists the folders again and finds conversations created since
  // the last one.
  const conversationFiles = () =>
    appDirs
      .map(appDir => join(appDir, 'conversations'))
      .flatMap(folder => entriesOf(folder).flatMap(({ name }) => (name.endsWith('.db') ? join(folder, name) : [])));

  function readSessions(since: number): SourceSnapshot[] {
    // A database for which withDatabase returns nothing is left out, and the others are still
    // read.
    const conversations = conversationFiles()
      .filter(file => databaseMtime(file) >= since)
      .flatMap(file => withDatabase(file, query => ({ id: basename(file, '.db'), ...readConversation(query) })) ?? []);
    if (conversations.length === 0) return [];

    const { models, workspaces } = collectHints();
    // The logs name the models of some conversations. This tells which model a number stands for in the others.
    const namesByCode = new Map<number | undefined, string | undefined>();
    // If conversation A has code 7 and a logged name, B with code 7 and no logged name gets A's
    // name. Only the conversations of this read take part, and the last one with a code wins.
    for (const { id, modelCode } of conversations) if (modelCode && models.has(id)) namesByCode.set(modelCode, models.get(id));

    return conversations.map(({ id, workspace, modelCode, facts }) => {
      const model = models.get(id) ?? namesByCode.get(modelCode) ?? null;
      // The name is compared in lower case, so "Claude X" gives anthropic. An unknown model or
      // beginning gives null.
      const provider = MODEL_PROVIDERS.find(([start]) => model?.toLowerCase().startsWith(start))?.[1] ?? null;
      return { externalId: id, parentExternalId: null, cwd: workspaces.get(id) ?? workspace, model, provider, ...facts };
    });
  }

  return {
    cli: 'antigravity',
    // Gives 0 if there are no conversations.
    latestMtime: () => conversationFiles().reduce((latest, file) => Math.max(latest, databaseMtime(file)), 0),
    readSessions,
  };
}
