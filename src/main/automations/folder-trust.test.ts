import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { trustAutomationFolder } from './folder-trust.js';

function setUp(files: Record<string, string> = {}) {
  const [home, folder] = [newFolder(), newFolder()];
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text.replace('FOLDER', folder));
  }
  const trust = async (toolId: string, more: object = {}) =>
    (await trustAutomationFolder({ toolId, folder, linkedFolder: folder, env: {}, home, ...more })).outcome;
  const read = (path: string) => readFileSync(join(home, path), 'utf8').replace(folder, 'FOLDER');
  return { home, folder, trust, read };
}

const CODEX_TABLE = '[projects."FOLDER"]\ntrust_level = "trusted"\n';

test.each([
  ['claude', '.claude.json', '{"projects":{"FOLDER":{"hasTrustDialogAccepted":true}}}', 'unchanged'],
  ['claude', '.claude.json', '{"projects":{"FOLDER":{"hasTrustDialogAccepted":false}}}', 'skipped'],
  ['claude', '.claude.json', '{"projects":[]}', 'refused'],
  ['claude', '.claude.json', '{"proj', 'refused'],
  ['codex', '.codex/config.toml', '[projects."FOLDER"]\ntrust_level = "untrusted"', 'unchanged'],
  ['codex', '.codex/config.toml', 'a = 1\n projects = {}', 'refused'],
  ['codex', '.codex/config.toml', '[projects]\n"FOLDER" = { trust_level = "untrusted" }', 'refused'],
  ['codex', '.codex/config.toml', '[projects . "FOLDER"]\ntrust_level = "trusted"', 'refused'],
])('%s keeps its %s with %j', async (tool, file, text, outcome) => {
  const { trust, read } = setUp({ [file]: text });
  expect([await trust(tool), read(file)]).toEqual([outcome, text]);
});

test.each([
  ['', ''],
  ['a = 1', 'a = 1\n\n'],
  ['a = 1\n', 'a = 1\n\n'],
  ['a = 1\n\n', 'a = 1\n\n'],
])('Codex gets a table after %j', async (text, before) => {
  const { trust, read } = setUp({ '.codex/config.toml': text });
  expect([await trust('codex'), read('.codex/config.toml')]).toEqual(['written', before + CODEX_TABLE]);
});

test('Claude Code trusts both names of a linked folder, and its file keeps its link, mode and contents', async () => {
  const { home, folder, trust, read } = setUp({ 'dotfiles/claude.json': '{"theme":"dark","projects":{"FOLDER":{"cost":3}}}' });
  const [config, link] = [join(home, '.claude.json'), join(home, 'shop')];
  symlinkSync(join(home, 'dotfiles/claude.json'), config);
  chmodSync(config, 0o644);
  symlinkSync(folder, link);
  expect(await trust('claude', { folder: link, linkedFolder: link })).toBe('written');
  expect(JSON.parse(read('.claude.json'))).toEqual({
    theme: 'dark',
    projects: { FOLDER: { cost: 3, hasTrustDialogAccepted: true }, [link]: { hasTrustDialogAccepted: true } },
  });
  expect([lstatSync(config).isSymbolicLink(), statSync(config).mode & 0o777]).toEqual([true, 0o644]);
});

test('Cursor Agent gets a marker', async () => {
  const { folder, trust, read } = setUp({ '.cursor/settings': '' });
  expect([await trust('cursor'), await trust('cursor')]).toEqual(['written', 'unchanged']);
  const marker = `.cursor/projects/${folder.slice(1).replaceAll('/', '-')}/.workspace-trusted`;
  expect(JSON.parse(read(marker))).toMatchObject({ workspacePath: 'FOLDER' });
});

test('nothing is made for a tool that is not set up', async () => {
  const { home, trust } = setUp();
  for (const tool of ['claude', 'codex', 'cursor', 'opencode']) expect(await trust(tool)).toBe('skipped');
  expect(readdirSync(home)).toEqual([]);
});

test('only the linked folder is trusted, never the home folder or what holds it, and not too late', async () => {
  const { home, trust, read } = setUp({ '.claude.json': '{}' });
  for (const folder of [home, dirname(home), '/', '.'])
    expect(await trust('claude', { folder, linkedFolder: folder })).toBe('refused');
  expect(await trust('claude', { linkedFolder: newFolder() })).toBe('refused');
  expect(await trust('claude', { deadlineMs: 0 })).toBe('expired');
  expect(read('.claude.json')).toBe('{}');
});
