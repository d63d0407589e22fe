/*
 * Runs the file search on real temporary folders, once with a clock that the test sets and
 * otherwise with the real one. Between them, the tests reach both ways of listing: through git,
 * and by walking the folder when git reports no checkout.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { createFileSearch } from './project-files.js';

const folderWith = (...paths: string[]) => writeFiles(newFolder(), Object.fromEntries(paths.map(path => [path, ''])));

test('names that begin with the query come first, then short paths, from a listing that serves for 30 seconds', async () => {
  let now = 0;
  const search = createFileSearch(() => now);
  const folder = folderWith('lib/reindex.txt', 'src/views/index.md', 'index.txt', 'other.txt');
  // Rank goes before length: lib/reindex.txt has 15 characters and src/views/index.md 18, but only
  // the latter's name begins with the query.
  expect(await search(folder, ' InDex ')).toEqual({
    folder: true,
    files: ['index.txt', 'src/views/index.md', 'lib/reindex.txt'],
  });
  writeFiles(folder, { 'new.txt': '' });
  expect((await search(folder, 'new')).files).toEqual([]);
  now = 30_000;
  expect((await search(folder, 'new')).files).toEqual(['new.txt']);
  expect(await search(null, 'new')).toEqual({ folder: false, files: [] });
});

test('a checkout offers what git does not ignore, under its real name', async () => {
  // The walk would skip build, so finding this file shows that git made the list.
  const folder = writeFiles(folderWith('build/café.md', 'ignored.md'), { '.gitignore': 'ignored.md' });
  execFileSync('git', ['init', '--quiet'], { cwd: folder });
  expect((await createFileSearch(Date.now)(folder, '.md')).files).toEqual(['build/café.md']);
});

test('any other folder is walked eight levels deep, past hidden and generated folders', async () => {
  // Folders are entered down to depth 8, so the file below the ninth is missing.
  const folder = folderWith('.top', '.hidden/a', 'vendor/a', `${'d/'.repeat(8)}a`, `${'d/'.repeat(9)}a`);
  expect((await createFileSearch(Date.now)(folder, '')).files).toEqual(['.top', `${'d/'.repeat(8)}a`]);
});
