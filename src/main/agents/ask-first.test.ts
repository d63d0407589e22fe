/*
 * Runs whyAskFirst on Git repositories built for each test, with an empty environment and a new
 * home folder, so the developer's own agent settings do not count. The tests follow the order of
 * its checks: settings changed on the branch, then uncommitted changes, then folder trust. The
 * last two matter only when a tool is named.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { githubRepository, localRepository } from '../../../dev/test-repository.js';
import { whyAskFirst } from './ask-first.js';

test('the user has to read a branch that changes the settings of agent tools before an agent starts there', async () => {
  const { repo } = await githubRepository({ 'a.txt': 'a', '.claude/settings.json': '{}', '.claude/old.md': '' });
  const problem = () => whyAskFirst(join(repo.folder, 'docs'), undefined, { env: {}, home: newFolder() });
  mkdirSync(join(repo.folder, 'docs'));
  repo.git('switch', '--quiet', '-c', 'work');
  repo.commit('Work', { 'a.txt': 'b', 'claude.md': 'b' });
  expect(await problem()).toBeNull();

  repo.git('switch', '--quiet', 'main');
  // Main now differs from the branch in a settings file, but the branch did not change it, so
  // comparing the two tips would wrongly report it.
  repo.commit('Settings that everybody has by now', { '.claude/settings.json': '{"hooks":{}}' });
  repo.git('push', '--quiet');
  repo.git('switch', '--quiet', 'work');
  expect(await problem()).toBeNull();

  // A rename counts as a change to the old path. With the four new files that makes five: three
  // are named in sorted order, and "2 more" covers api/.mcp.json and opencode.jsonc.
  repo.git('mv', '.claude/old.md', 'new.md');
  repo.commit('Hooks', { 'api/.mcp.json': '{}', 'opencode.jsonc': '{}', '.codex/config.toml': '', '.qwen/settings.json': '{}' });
  expect(await problem()).toContain('changes .claude/old.md, .codex/config.toml, .qwen/settings.json and 2 more. ');

  // With no common ancestor, main itself is the measure: settings.json has the same content there,
  // so only the absent old.md is reported.
  repo.git('switch', '--quiet', '--orphan', 'unrelated');
  repo.commit('Start anew', { '.claude/settings.json': '{"hooks":{}}' });
  expect(await problem()).toContain('changes .claude/old.md. ');
});

test('an agent starts by itself only if there are no uncommitted changes', async () => {
  const { folder } = localRepository({ 'a.txt': 'a' });
  writeFiles(folder, { 'a.txt': 'half a sen' });
  const machine = { env: {}, home: newFolder() };
  expect(await whyAskFirst(folder, 'claude', machine)).toBe(`${folder} has changes that are not committed.`);
  // Without a tool that starts unasked, uncommitted changes are no obstacle.
  expect(await whyAskFirst(folder, undefined, machine)).toBeNull();
});

test.each([
  ['nothing', 'shop', 'shop'],
  ['shop', 'shop/docs', null],
  ['shop', 'shop-worktrees/ALP-4', null],
  ['shop-worktrees/ALP-4', 'shop-worktrees/ALP-4', null],
  ['shop-worktrees/ALP-4', 'shop', 'shop'],
  ['.', 'shop-worktrees/ALP-4', 'shop'],
  ['.', 'notes', null],
])('with %s trusted, a tool that starts in %s would first ask about %s', async (trusted, folder, asked) => {
  const { git, folder: shop } = localRepository({ 'docs/a.md': 'A' });
  // The worktree and notes lie beside the repository, so trust in "." is trust in a parent of all
  // three.
  const code = dirname(shop);
  git('worktree', 'add', '--quiet', join(code, 'shop-worktrees/ALP-4'));
  mkdirSync(join(code, 'notes'));
  const path = join(code, trusted);
  const home = writeFiles(newFolder(), {
    '.claude.json': { projects: { [path]: { hasTrustDialogAccepted: true }, '/': { hasTrustDialogAccepted: false } } },
    '.codex/config.toml': `projects = { "${path}" = { trust_level = "trusted" }, "/" = { trust_level = "untrusted" } }`,
  });
  // The full stop after the path keeps "shop" from matching "shop-worktrees".
  const sentence = asked && (expect.stringContaining(`trust ${join(code, asked)}. `) as string);
  for (const tool of ['claude', 'codex'])
    expect(await whyAskFirst(join(code, folder), tool, { env: {}, home })).toEqual(sentence);
});
