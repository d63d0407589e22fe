// What reading the agents' transcripts costs the main process: one huge file, and very many that have not changed.
import { appendFileSync, closeSync, mkdirSync, mkdtempSync, openSync, readSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createEngine } from '../../src/main/collector/engine.js';
import { allSources } from '../../src/main/collector/sources/all-sources.js';
import { quantile, type BenchRow } from './row.js';

const MB = 1024 * 1024;
const LINE_FEED = 10;
const TRANSCRIPT_MB = 600;
const SESSIONS = 2000;
const PROJECTS = 40;
const ROUNDS = 3;

/** An answer of one output token and a tool's result, in about the sizes that Claude Code writes. */
export function exchange(n: number): string {
  const facts = { cwd: '/code/shop', gitBranch: 'main', version: '2.1.0', timestamp: new Date(1.7e12 + n * 1000).toISOString() };
  const usage = { input_tokens: 100, output_tokens: 1, cache_read_input_tokens: 40 };
  const content = [{ type: 'text', text: 'I will look at the next file. '.repeat(20) }];
  const result = [{ type: 'tool_result', content: 'const name = "välue";\n'.repeat(20 + (n % 200)) }];
  return [
    { type: 'assistant', ...facts, message: { id: `m${n}`, model: 'claude-opus-5-5', stop_reason: 'tool_use', content, usage } },
    { type: 'user', ...facts, message: { role: 'user', content: result } },
  ]
    .map(record => `${JSON.stringify(record)}\n`)
    .join('');
}

export function projectFolder(home: string, name: string): string {
  const folder = join(home, '.claude/projects', name);
  mkdirSync(folder, { recursive: true });
  return folder;
}

const engineOn = (home: string) =>
  createEngine({
    statePath: join(home, 'state.json'),
    sources: allSources({ env: {}, home, platform: process.platform }),
    send: async () => 'accepted',
    now: Date.now,
  });

/** Line by line, which is quicker than decoding a chunk and splitting it. */
function parseLines(path: string): void {
  const file = openSync(path, 'r');
  const buffer = Buffer.allocUnsafe(MB);
  for (let offset = 0, size = 0; (size = readSync(file, buffer, 0, MB, offset)) > 0;) {
    const bytes = buffer.subarray(0, size);
    let start = 0;
    for (let end = 0; (end = bytes.indexOf(LINE_FEED, start)) >= 0; start = end + 1)
      JSON.parse(bytes.toString('utf8', start, end));
    offset += start;
  }
  closeSync(file);
}

/** How long the work takes, the longest that it keeps a timer waiting, and by how much memory grows meanwhile. */
async function watched(work: () => unknown) {
  const [started, memory] = [performance.now(), process.memoryUsage.rss()];
  let [lastLook, blocked, grown] = [started, 0, 0];
  function look(): void {
    blocked = Math.max(blocked, performance.now() - lastLook);
    grown = Math.max(grown, process.memoryUsage.rss() - memory);
    lastLook = performance.now();
  }
  const timer = setInterval(look, 5);
  await work();
  clearInterval(timer);
  look();
  return { time: performance.now() - started, blocked, grown };
}

async function hugeTranscript(home: string): Promise<BenchRow[]> {
  const file = join(projectFolder(home, 'shop'), 'huge.jsonl');
  let answers = 0;
  for (let size = 0; size < TRANSCRIPT_MB * MB;) {
    const bytes = Buffer.from(Array.from({ length: 100 }, () => exchange(answers++)).join(''));
    appendFileSync(file, bytes);
    size += bytes.length;
  }
  const reads = [];
  const bare = [];
  for (let round = 0; round < ROUNDS; round++) {
    const engine = engineOn(home);
    reads.push(await watched(engine.scan));
    if (engine.list()[0]?.tokensOutput !== answers) throw new Error('The huge transcript was counted wrongly.');
    bare.push((await watched(() => parseLines(file))).time);
  }
  const name = `Transcript of ${TRANSCRIPT_MB} MB`;
  return [
    {
      name: `${name}, against parsing its lines`,
      unit: 'ms',
      app: quantile(reads.map(r => r.time)),
      bare: quantile(bare),
      limit: { mostTimes: 1.5 },
    },
    { name: `${name}, longest block`, unit: 'ms', app: Math.max(...reads.map(r => r.blocked)), limit: { most: 100 } },
    { name: `${name}, more memory`, unit: 'MB', app: Math.max(...reads.map(r => r.grown)) / MB, limit: { most: 200 } },
  ];
}

async function unchangedFiles(home: string): Promise<BenchRow> {
  for (let n = 0; n < SESSIONS; n++) writeFileSync(join(projectFolder(home, `p${n % PROJECTS}`), `s${n}.jsonl`), exchange(n));
  const engine = engineOn(home);
  await engine.scan();
  if (engine.sessions.size !== SESSIONS) throw new Error('Not all sessions were found.');
  const times: number[] = [];
  for (let round = 0; round < 15; round++) {
    const before = process.cpuUsage();
    await engine.scan();
    const { user, system } = process.cpuUsage(before);
    times.push((user + system) / 1000);
  }
  return {
    name: `Scan of ${SESSIONS} unchanged sessions, processor time`,
    unit: 'ms',
    app: quantile(times),
    limit: { most: 50 },
  };
}

export async function benchCollector(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  try {
    return [...(await hugeTranscript(join(folder, 'huge'))), await unchangedFiles(join(folder, 'many'))];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
