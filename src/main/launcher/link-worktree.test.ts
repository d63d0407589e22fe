/*
 * Checks which branch name a key and title give, and that repeated calls for one task lead to the
 * same worktree, whether a link or the app made it first.
 */
import { existsSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { localRepository } from '../../../dev/test-repository.js';
import { createTaskWorktree } from '../git/task/worktree.js';
import { branchName, ensureWorktree } from './link-worktree.js';

// NFKD splits "è" into "e" and a mark that is then dropped, while Cyrillic letters vanish whole
// and leave only the key.
test.each([
  ['Crème brûlée: fix login!', 'qv/ABC-12-creme-brulee-fix-login'],
  ['Вход', 'qv/ABC-12'],
  [`${'a'.repeat(39)} b`, `qv/ABC-12-${'a'.repeat(39)}`],
])('the title %s gives the branch %s', (title, branch) => expect(branchName('ABC-12', title)).toBe(branch));

test("a task's worktree is created once, is kept when the title changes, and is created again after its folder was deleted", async () => {
  const { folder } = localRepository({ 'a.txt': 'a' });
  const task = (title: string) => ({ key: 'ABC-12', title, uniqId: 't-12' });
  // The branch `qv/ABC-123-other` also begins with `qv/ABC-12`, so the search for the shorter key
  // must include the hyphen after it.
  await ensureWorktree(folder, { key: 'ABC-123', title: 'Other', uniqId: 't-123' });
  const made = { path: `${folder}-worktrees/ABC-12`, branch: 'qv/ABC-12-old', created: true };
  expect(await ensureWorktree(folder, task('Old'))).toEqual(made);
  expect(await ensureWorktree(folder, task('New'))).toEqual({ ...made, created: false });
  // Only the folder goes. The branch stays in the repository, and the next call has to check it
  // out again.
  rmSync(made.path, { recursive: true });
  expect(await ensureWorktree(folder, task('Old'))).toEqual(made);
  expect(existsSync(`${made.path}/a.txt`)).toBe(true);
});

test('a task that was started in the app keeps that worktree', async () => {
  const { folder } = localRepository({ 'a.txt': 'a' });
  const inApp = await createTaskWorktree(folder, { taskKey: 'ABC-12', taskUniqId: 't-12', caseNo: 12, title: 'Login' });
  expect(await ensureWorktree(folder, { key: 'ABC-12', title: 'Login', uniqId: 't-12' })).toEqual({ ...inApp, created: false });
});
