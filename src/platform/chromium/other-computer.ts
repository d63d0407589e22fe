// Computers may share a home folder. An app on one of them cannot reach the app on another, and both would write the same files.
// So while the app runs, a file names its computer.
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

/** The other computer on which the app runs, or crashed, and the file that names it. */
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
    return; // if the disk is full, the start of the browser reports it
  }
  process.once('exit', () => {
    if (read(file) === note) rmSync(file, { force: true });
  });
}
