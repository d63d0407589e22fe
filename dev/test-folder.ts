import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';

const all = realpathSync(mkdtempSync(join(tmpdir(), 'quorvel-test-')));
afterAll(() => rmSync(all, { recursive: true, force: true }));

/** An empty folder, which goes when the tests of the file that imports this have ended. */
export const newFolder = (): string => mkdtempSync(join(all, 'folder-'));
