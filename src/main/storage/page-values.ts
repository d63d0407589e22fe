// What the page keeps from one start to the next: its tabs, chats, inbox and choices. The page is given the values before its
// own scripts run, and sends each change at once. The file has a line for each message of the page, so that what it wrote in one
// step is there as a whole or not at all. The first line holds all values as they were when the file was last written anew.
import { appendFileSync, closeSync, fstatSync, ftruncateSync, openSync, readFileSync, renameSync } from 'node:fs';
import { open, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { changedValue, type StoredValue, type ValueChanges } from '../../contract/value-changes.js';
import type { FileSaver } from '../../system/file-saver.js';
import { putAside } from '../../system/put-aside.js';

/** The next start has to go through all of them: about 250, while a reply streams in. */
const MAX_CHANGES_BYTES = 100_000;
/** A power cut takes no more than the changes of this time. */
const SYNC_DELAY_MS = 500;

type Values = ReadonlyMap<string, StoredValue>;

/** Null when one of the changes was made from another value than this: then none of them counts. */
function changed(values: Values, changes: ValueChanges): Values | null {
  const next = new Map(values);
  for (const [key, change] of Object.entries(changes)) {
    const value = change === null ? null : changedValue(values.get(key), change);
    if (value === undefined) return null;
    if (value === null) next.delete(key);
    else next.set(key, value);
  }
  return next;
}

/** The values as a JSON object, in pieces: at once, megabytes of chats would hold up the main process. */
function* jsonOf(values: Values): Generator<string> {
  let before = '{';
  for (const [key, value] of values) {
    const name = `${before}${JSON.stringify(key)}:`;
    before = ',';
    if (typeof value === 'string' || value.length === 0) {
      yield name + JSON.stringify(value);
      continue;
    }
    for (const [i, item] of value.entries()) yield (i === 0 ? `${name}[` : ',') + JSON.stringify(item);
    yield ']';
  }
  yield before === ',' ? '}' : '{}';
}

function* firstLineOf(values: Values): Generator<string> {
  yield* jsonOf(values);
  yield '\n';
}

/** As many lines as can be read. `fault` says why the others cannot. */
function read(file: string): { values: Values; size: number; changesSize: number; fault?: unknown } {
  let values: Values = new Map();
  try {
    const bytes = readFileSync(file);
    const size = bytes.lastIndexOf('\n') + 1;
    for (const line of bytes.toString('utf8', 0, size).split('\n').slice(0, -1)) {
      const next = changed(values, JSON.parse(line) as ValueChanges);
      if (!next) throw new Error('A change does not fit to what was there before it.');
      values = next;
    }
    return { values, size, changesSize: size - bytes.indexOf('\n') - 1 };
  } catch (fault) {
    const isMissing = (fault as NodeJS.ErrnoException).code === 'ENOENT';
    return { values, size: 0, changesSize: 0, ...(!isMissing && { fault }) };
  }
}

export type PageValues = ReturnType<typeof openPageValues>;

/** `onMisfit`: a change was made from other values than these, so the page has to send all of its own. */
export function openPageValues(file: string, saver: FileSaver, onMisfit: () => void) {
  const found = read(file);
  let { values, size, changesSize } = found;
  let isUnreadable = 'fault' in found;
  /** Lines that the disk has not taken yet. */
  let unwritten = isUnreadable ? [...firstLineOf(values)].join('') : '';
  /** Lines that have come since the file began to be written anew. */
  let missed: string | null = null;
  let syncing: NodeJS.Timeout | undefined;

  function write(): void {
    if (isUnreadable) console.warn(`[page-values] the file cannot be read to its end. It is now ${putAside(file)}`, found.fault);
    isUnreadable = false;
    const bytes = Buffer.from(unwritten);
    const log = openSync(file, 'a', 0o600);
    try {
      ftruncateSync(log, size); // behind that is a line that a kill or a full disk has cut off
      appendFileSync(log, bytes);
    } finally {
      closeSync(log);
    }
    unwritten = '';
    size += bytes.length;
    changesSize += bytes.length;
    syncing ??= setTimeout(() => void sync(), SYNC_DELAY_MS).unref();
    if (changesSize > MAX_CHANGES_BYTES && missed === null) void writeAnew();
  }

  async function sync(): Promise<void> {
    syncing = undefined;
    try {
      const log = await open(file, 'r+');
      await log.datasync().finally(() => log.close());
    } catch (e) {
      console.warn('[page-values] the disk has not confirmed the latest changes', e);
    }
  }

  /** The old file goes on taking changes until the new one has them all, and then gives way to it. */
  async function writeAnew(): Promise<void> {
    const line = firstLineOf(values);
    missed = '';
    const beside = `${file}.${process.pid}.new`;
    changesSize = 0; // if this fails, the next attempt can wait
    try {
      const log = await open(beside, 'w', 0o600);
      try {
        await writeFile(log, line);
        do {
          const lines = missed;
          missed = '';
          await log.appendFile(lines);
          await log.datasync();
        } while (missed);
        renameSync(beside, file);
        size = fstatSync(log.fd).size;
        unwritten = '';
      } finally {
        missed = null;
        await log.close();
      }
    } catch (e) {
      console.warn('[page-values] could not write the file anew', e);
      await rm(beside, { force: true });
    }
  }

  function save(changes: ValueChanges): void {
    const next = changed(values, changes);
    if (!next) return onMisfit();
    values = next;
    const line = `${JSON.stringify(changes)}\n`;
    unwritten += line;
    if (missed !== null) missed += line;
    saver.keepTrying(file, write);
  }

  if (isUnreadable) saver.keepTrying(file, write);

  return {
    save,
    /** Answers whether the disk has them now. */
    replace(all: Record<string, StoredValue>): boolean {
      save({ ...Object.fromEntries([...values.keys()].map(key => [key, null])), ...all });
      if (unwritten) return false;
      // Earlier versions kept a copy of the browser's storage, from which these values may have come.
      void rm(join(dirname(file), 'page-storage'), { recursive: true, force: true });
      return true;
    },
    /** Hands the values to a page that starts. */
    *script(): Generator<string> {
      yield 'qvStored = ';
      yield* jsonOf(values);
    },
  };
}
