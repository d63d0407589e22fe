// Computers may share a home folder. The app that runs on one of them cannot be reached from another, and both would write the
// same files. So as long as it runs, a file tells where.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { parseRecord, textOf } from '../../contract/values.js';

const fileIn = (dataDir: string) => join(dataDir, 'instance.computer');

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Unlike its name, the id of a Linux computer never changes. */
const ownId = (): string => read('/etc/machine-id').trim() || hostname();

/** The other computer on which the app runs, or ran when that one crashed, and the file that tells so. */
export function otherComputer(dataDir: string): { name: string; file: string } | null {
  const file = fileIn(dataDir);
  const { id, name } = parseRecord(read(file)) ?? {};
  return id && id !== ownId() ? { name: textOf(name), file } : null;
}

export function noteThisComputer(dataDir: string): void {
  const file = fileIn(dataDir);
  const note = JSON.stringify({ id: ownId(), name: hostname() });
  try {
    writeFileSync(file, note, { mode: 0o600 });
  } catch {
    return; // a full disk is told of when the browser starts
  }
  process.once('exit', () => {
    if (read(file) === note) rmSync(file, { force: true });
  });
}
