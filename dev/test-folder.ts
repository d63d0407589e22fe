import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll } from 'vitest';

const all = realpathSync(mkdtempSync(join(tmpdir(), 'quorvel-test-')));
// A program that has just been ended may still write a last file meanwhile.
afterAll(() => rmSync(all, { recursive: true, force: true, maxRetries: 5 }));

/** An empty folder, which is deleted after the tests of the file that imports this. */
export const newFolder = (): string => mkdtempSync(join(all, 'folder-'));

/** Writes each text, or any other value as JSON, to its path in the folder. Returns the folder. */
export function writeFiles(folder: string, files: Record<string, unknown>): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return folder;
}
