// The usage of one Codex login, from the last rate limits that Codex has written into its session files.
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { LoginUsage } from '../../../contract/usage.js';
import { isRecord, numberOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { timeOf, usageWindow, windowLabel } from './windows.js';

const CODEX_FILES_TO_SCAN = 25;
const CODEX_TAIL_BYTES = 512 * 1024;
/** Year, month and day. */
const DATED_LEVELS = 3;

type Usage = Pick<LoginUsage, 'windows' | 'updatedAt' | 'status' | 'plan'>;

/** The latest names first. */
async function* sessionFiles(folder: string, levels: number): AsyncGenerator<string> {
  const names = await readdir(folder).catch((): string[] => []);
  for (const name of names.toSorted().toReversed()) {
    if (levels > 0) yield* sessionFiles(join(folder, name), levels - 1);
    else if (name.endsWith('.jsonl')) yield join(folder, name);
  }
}

async function newestSessionFiles(codexHome: string) {
  const files: { path: string; size: number; changedAt: number }[] = [];
  for await (const path of sessionFiles(join(codexHome, 'sessions'), DATED_LEVELS)) {
    const found = await stat(path).catch(() => null);
    if (found) files.push({ path, size: found.size, changedAt: found.mtimeMs });
    if (files.length === CODEX_FILES_TO_SCAN) break;
  }
  return files.sort((a, b) => b.changedAt - a.changedAt);
}

export async function codexUsage(codexHome: string, now: number): Promise<Usage> {
  for (const { path, size, changedAt } of await newestSessionFiles(codexHome)) {
    const tail = await text(createReadStream(path, { start: Math.max(0, size - CODEX_TAIL_BYTES) })).catch(() => '');
    const lines = tail.split('\n').filter(line => line.includes('"rate_limits"'));
    for (const line of lines.toReversed()) {
      const { payload, timestamp } = parseRecord(line) ?? {};
      const limits = recordOf(payload)['rate_limits'];
      if (!isRecord(limits)) continue;
      const windows = [limits['primary'], limits['secondary']].flatMap(limit => {
        const minutes = numberOf(recordOf(limit)['window_minutes']);
        return usageWindow(windowLabel(minutes), limit, minutes, now);
      });
      const status = windows.length > 0 ? 'ok' : 'none';
      return { windows, updatedAt: timeOf(timestamp) ?? changedAt, status, plan: textOf(limits['plan_type']) || null };
    }
  }
  return { windows: [], updatedAt: null, status: 'none', plan: null };
}
