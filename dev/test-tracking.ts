// A home folder with the files of agent tools, and the collector that reads it: its engine alone, or all of it with a server.
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { onTestFinished } from 'vitest';
import { createCollector, type CollectorOptions } from '../src/main/collector/collector.js';
import { createEngine, type EngineOptions } from '../src/main/collector/engine.js';
import { allSources } from '../src/main/collector/sources/all-sources.js';
import type { BatchOutcome, IngestBatch } from '../src/main/collector/upload.js';
import { createApiBridge } from '../src/main/servers/api-bridge.js';
import { SAME_OWNER, openCookieStores, prepareSignedIn } from './sessions.js';
import { newFolder } from './test-folder.js';

export const jsonLines = (...records: object[]): string => records.map(record => `${JSON.stringify(record)}\n`).join('');

/** A record of Claude Code: the user's prompt. */
export const asked = (content: string, more: object = {}) => ({
  type: 'user',
  cwd: '/code/shop',
  timestamp: new Date().toISOString(),
  message: { role: 'user', content },
  ...more,
});

/** A record of Claude Code: one line of an answer, with so many output tokens. */
export const answered = (id: string, output: number, more: object = {}, message: object = {}) => ({
  ...asked('', more),
  type: 'assistant',
  message: { id, model: 'claude-opus-5-5', stop_reason: 'end_turn', usage: { output_tokens: output }, ...message },
});

export function toolHome(home = newFolder()) {
  function append(path: string, content: string | Uint8Array): string {
    const file = join(home, path);
    mkdirSync(dirname(file), { recursive: true });
    appendFileSync(file, content);
    return file;
  }
  return {
    home,
    machine: { env: {} as NodeJS.ProcessEnv, home, platform: process.platform },
    append,
    /** Adds to a transcript of Claude Code, and returns its path. */
    claude: (id: string, ...records: object[]) => append(`.claude/projects/shop/${id}.jsonl`, jsonLines(...records)),
    /** The database stays open, as its tool would keep it. */
    database(path: string, sql: string) {
      const database = new DatabaseSync(append(path, ''));
      onTestFinished(() => database.close());
      database.exec(`PRAGMA synchronous = OFF; ${sql}`);
      return database;
    },
  };
}

/** Engines that use the same state file, one after the other. Unless `send` is given, every batch is accepted and added to `sent`. */
export function trackedHome(options: Partial<EngineOptions> = {}) {
  const tools = toolHome();
  const sent: IngestBatch[] = [];
  const statePath = join(tools.home, 'state.json');
  async function send(batch: IngestBatch): Promise<BatchOutcome> {
    sent.push(batch);
    return 'accepted';
  }
  const restart = () => createEngine({ statePath, sources: allSources(tools.machine), send, now: Date.now, ...options });
  return { ...tools, sent, statePath, restart, engine: restart() };
}

/** The whole collector, signed in to a server, with real requests but shorter intervals. */
export async function signedInCollector(server: string, home: string, options: Partial<CollectorOptions> = {}) {
  const dataDir = newFolder();
  await prepareSignedIn(dataDir, server);
  const { apiRequest } = createApiBridge(await openCookieStores(dataDir));
  const collector = createCollector({
    dataDir,
    machine: toolHome(home).machine,
    now: Date.now,
    secrets: { encrypt: async () => null, decrypt: async () => null },
    apiRequest,
    confirmOwner: SAME_OWNER.confirm,
    listAccounts: () => [],
    chatFolder: () => join(dataDir, 'chat'),
    intervals: { scan: 50, flush: 100 },
    ...options,
  });
  onTestFinished(() => collector.stop());
  return { collector, dataDir };
}
