/*
 * Runs taskFilePreview against real git repositories. Each test gets its repository from
 * onTaskBranch, together with a reader that decodes the base64 answer, so that raw bytes can be
 * compared. The tests cover which version of a file is read, which paths are refused with which
 * message, and the exact size limit. The steps of the first test build on each other: it removes
 * the checkout, then the local branch, then the one on origin.
 */
import { execFileSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { localRepository } from '../../../../dev/test-repository.js';
import { PREVIEW_MAX_BYTES, TOO_LARGE_MESSAGE } from '../../../contract/data.js';
import { taskFilePreview } from './file-preview.js';

/**
 * Key and title together generate the name "WEB-7-login", which onTaskBranch uses for its branch.
 */
const task = { taskUniqId: 'u7', taskKey: 'WEB-7', title: 'Login' };

/**
 * The branch is created before the commit, so main does not have these files.
 */
function onTaskBranch(files: Record<string, string | Uint8Array>) {
  const repo = localRepository({ 'README.md': 'Shop' });
  repo.git('switch', '--quiet', '-c', 'WEB-7-login');
  repo.commit('Work', files);
  // The empty default mode is not "branch", so it reads the checkout.
  const read = async (path: string, mode = '') =>
    Buffer.from((await taskFilePreview(repo.folder, task, path, mode)).base64, 'base64');
  return { repo, read };
}

test('a file is read unchanged, with uncommitted edits from the checkout, and without them from the branch', async () => {
  // A leading space, a byte that is invalid in UTF-8, a zero and a final line break: trimming or
  // decoding as text would change the result.
  const committed = Buffer.from([0x20, 0xff, 0, 0x0a]);
  const { repo, read } = onTaskBranch({ 'src/a.bin': committed });
  repo.write({ 'src/a.bin': 'edited' });
  expect(String(await read('src\\a.bin'))).toBe('edited');
  expect(await read('src/a.bin', 'branch')).toEqual(committed);

  // The uncommitted edit would make git refuse a plain switch. Afterwards no checkout has the task
  // branch.
  repo.git('switch', '--quiet', '--force', 'main');
  await expect(read('src/a.bin')).rejects.toThrow('The task branch is not checked out anywhere.');
  // This has to come before the deletion, since it resolves the local branch. Then only the ref of
  // origin is left to read from.
  repo.git('update-ref', 'refs/remotes/origin/WEB-7-login', 'WEB-7-login');
  repo.git('branch', '-D', 'WEB-7-login');
  expect(await read('src/a.bin', 'branch')).toEqual(committed);
  repo.git('update-ref', '-d', 'refs/remotes/origin/WEB-7-login');
  await expect(read('src/a.bin', 'branch')).rejects.toThrow('No branch exists for this task yet.');
});

test('only files inside the checkout are read', async () => {
  const { repo, read } = onTaskBranch({ 'src/a.txt': 'a' });
  repo.write({ '../shop-secret.txt': 'secret' });
  const links = {
    'link.txt': '../shop-secret.txt',
    'to-git.txt': '.git/config',
    'inside.txt': 'src/a.txt',
    'gone-link.txt': 'gone',
  };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(repo.folder, name));
  // Opening a pipe that nobody writes to can block, so the refusal must not depend on reading it.
  execFileSync('mkfifo', [join(repo.folder, 'pipe')]);
  expect(String(await read('inside.txt'))).toBe('a');
  for (const path of ['', '../shop-secret.txt', 'src\\..\\..\\x', '/etc/passwd', 'C:x', 'src//a.txt', 'src/', 'a\0'])
    await expect(read(path)).rejects.toThrow('This file path cannot be previewed.');
  // The folder "src" is refused differently in each mode: on the branch, git can tell the size of
  // a tree, but then fails to read it as a blob.
  for (const [path, mode, refusal] of [
    ['link.txt', 'working', 'This file is outside the repository.'],
    ['to-git.txt', 'working', 'This file is outside the repository.'],
    ['.git/config', 'working', 'This file is outside the repository.'],
    ['gone-link.txt', 'working', 'This file is a link to one that is not there.'],
    ['pipe', 'working', 'Only files can be previewed.'],
    ['src', 'working', 'Only files can be previewed.'],
    ['src', 'branch', 'git could not read this file.'],
    ['gone.txt', 'working', 'This file is not in the checkout (it may have been deleted).'],
    ['gone.txt', 'branch', 'This file is not on the task branch (it may have been deleted).'],
  ] as const)
    await expect(read(path, mode)).rejects.toThrow(refusal);
});

test('a file of the largest size is read, and one byte more is refused', async () => {
  // Both files are in the commit and in the checkout, so the two modes must agree on the limit.
  const { read } = onTaskBranch({ fits: Buffer.alloc(PREVIEW_MAX_BYTES), over: Buffer.alloc(PREVIEW_MAX_BYTES + 1) });
  for (const mode of ['working', 'branch']) {
    expect((await read('fits', mode)).length).toBe(PREVIEW_MAX_BYTES);
    await expect(read('over', mode)).rejects.toThrow(TOO_LARGE_MESSAGE);
  }
});
