// Docker's own report of its disk usage.
import { DOCKER_MISSING, type DockerType, type DockerUsage } from '../../contract/storage.js';
import { cut } from '../../contract/text.js';
import { parseRecord } from '../../contract/values.js';
import { run } from '../../system/run.js';

const DOCKER_TIMEOUT_MS = 8000;
const DOCKER_MAX_BUFFER = 1024 * 1024;
const DOCKER_ERROR_MAX = 200;
const DOCKER_UNITS: Record<string, number> = {
  B: 1,
  KB: 1e3,
  MB: 1e6,
  GB: 1e9,
  TB: 1e12,
  PB: 1e15,
  KIB: 1024,
  MIB: 1024 ** 2,
  GIB: 1024 ** 3,
  TIB: 1024 ** 4,
};

/** The number of bytes for a text such as "1.2GB" or "512MB (91%)"; null if it is not a size. */
export function parseDockerSize(text: string): number | null {
  // The pattern holds the start of the text only, so whatever follows the unit is ignored: "512MB
  // (91%)" gives 512 and MB.
  const [, number, unit] = /^\s*([\d.]+)\s*([a-z]+)/i.exec(text) ?? [];
  // A missing number or an unknown unit makes the product NaN, and so null: "1.2.3GB" fails in
  // Number, "5 apples" in the table. "2 kib" gives 2 * 1024 = 2048.
  const bytes = Number(number) * (DOCKER_UNITS[unit?.toUpperCase() ?? ''] ?? NaN);
  return Number.isFinite(bytes) ? Math.round(bytes) : null;
}

/**
 * Gives a list of one or none, so that flatMap in dockerUsage drops lines without a record, such
 * as the rest after the last line break.
 */
function typeOf(line: string): DockerType[] {
  const row = parseRecord(line);
  if (!row) return [];
  const text = (name: string) => String(row[name] ?? '');
  return [
    {
      type: text('Type'),
      count: Number(row['TotalCount']) || 0,
      active: Number(row['Active']) || 0,
      size: text('Size'),
      sizeBytes: parseDockerSize(text('Size')),
      reclaimable: text('Reclaimable'),
      reclaimableBytes: parseDockerSize(text('Reclaimable')),
    },
  ];
}

export async function dockerUsage(): Promise<DockerUsage> {
  const { ok, stdout, stderr, stopped } = await run('docker', ['system', 'df', '--format', '{{json .}}'], {
    timeLimit: DOCKER_TIMEOUT_MS,
    outputLimit: DOCKER_MAX_BUFFER,
  });
  if (stopped === 'missing') return { available: false, reason: DOCKER_MISSING };
  if (ok) return { available: true, types: stdout.split('\n').flatMap(typeOf) };
  // Without the trim, an error output that begins with a line break would have an empty first
  // line, and the fixed sentence would hide Docker's message.
  const reason = stderr.trim().split(/\r?\n/)[0] || 'The Docker daemon is not running.';
  return { available: false, reason: cut(reason, DOCKER_ERROR_MAX) };
}
