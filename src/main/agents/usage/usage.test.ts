import { chmodSync, lstatSync, mkdirSync, readFileSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scriptedTool, type ToolStep } from '../../../../dev/agents/scripted-tool.js';
import { newFolder, writeFiles } from '../../../../dev/test-folder.js';
import { openSettings } from '../../settings.js';
import { createDetection } from '../detection.js';
import { createProviderUsage } from './provider-usage.js';
import { retireClaudeRelay } from './retire-relay.js';

const NOW = Date.UTC(2030, 0, 2);

function usageIn(home: string, variables = {}, now = () => NOW) {
  const env = { HOME: home, PATH: '/usr/bin:/bin', ...variables };
  const providerUsage = createProviderUsage({ ...createDetection({ env, home, now }), listAccounts: () => [], env, home, now });
  return async (id: string) => (await providerUsage()).providers.filter(row => row.id === id);
}

const reports = (response: object): ToolStep[] => [
  { until: 'get_usage' },
  { print: { type: 'control_response', response: { request_id: 'quorvel-init', subtype: 'success' } } },
  { print: { type: 'control_response', response: { request_id: 'quorvel-usage', ...response } } },
];

test('each Claude Code folder with a login is asked with its own variable', async () => {
  const profile = { emailAddress: 'kim@example.com', organizationType: 'claude_max_plus' };
  const home = writeFiles(newFolder(), { '.claude.json': { oauthAccount: profile } });
  const sibling = writeFiles(`${home}-work`, { 'settings.json': {} });
  const rate_limits = {
    five_hour: { utilization: 40, resets_at: NOW / 1000 - 1 },
    seven_day: { used_percentage: 140, resets_at: '2030-01-05T00:00:00Z' },
    limits: [{ kind: 'weekly_scoped', scope: { model: { display_name: 'Opus' } }, percent: 7 }, { kind: 'session' }],
  };
  const tool = scriptedTool(
    home,
    'claude',
    ...reports({ subtype: 'success', response: { rate_limits_available: true, rate_limits } }),
  );
  const windows = [
    { label: '5h', usedPercent: 0, resetSinceUpdate: true },
    { label: 'wk', usedPercent: 100, resetsAt: Date.UTC(2030, 0, 5) },
    { label: 'Opus', usedPercent: 7, windowMinutes: 10_080, resetsAt: null },
  ];
  expect(await usageIn(home, { CLAUDE_CONFIG_DIR: sibling })('claude')).toMatchObject([
    { home: sibling, status: 'ok', windows },
    { home: '~/.claude', account: 'kim@example.com', plan: 'Max plus', organization: null },
  ]);
  expect(new Set(tool.starts().map(({ env }) => env['CLAUDE_CONFIG_DIR']))).toEqual(new Set([sibling, join(home, '.claude')]));
});

test('a result is kept for 30 seconds, and a failure is not kept', async () => {
  const home = newFolder();
  let now = NOW;
  const rows = usageIn(home, {}, () => now);
  const tool = scriptedTool(home, 'claude', { exit: 1 });
  expect(await rows('claude')).toMatchObject([{ status: 'error', error: 'Claude Code closed before reporting usage.' }]);
  tool.play(...reports({ subtype: 'success' }));
  await Promise.all([rows('claude'), rows('claude')]);
  now += 29_000;
  expect(await rows('claude')).toMatchObject([{ status: 'unsupported', updatedAt: NOW }]);
  expect(tool.starts()).toHaveLength(2);
  now += 1000;
  tool.play(...reports({ subtype: 'error', error: 'Signed out' }));
  expect(await rows('claude')).toMatchObject([{ status: 'error', error: 'Signed out' }]);
});

test("Codex's last record in the file that changed last counts, and a home without one is left out", async () => {
  const line = (rate_limits: object | null) => JSON.stringify({ timestamp: '2030-01-01T00:00:00Z', payload: { rate_limits } });
  const limits = (used_percent: number) =>
    line({
      plan_type: 'pro',
      primary: { used_percent, window_minutes: 300 },
      secondary: { used_percent, window_minutes: 43_200 },
    });
  const home = newFolder();
  const rows = usageIn(home, { CODEX_HOME: join(home, 'other') });
  expect(await rows('codex')).toMatchObject([{ home: '~/other', status: 'none' }]);

  const sessions = writeFiles(join(home, '.codex/sessions'), {
    '2029/12/30/resumed.jsonl': [limits(1), limits(2), line(null), '{"rate_limits": cut'].join('\n'),
    '2029/12/31/idle.jsonl': limits(3),
    'stray.txt': '',
  });
  utimesSync(join(sessions, '2029/12/31/idle.jsonl'), 1, 1);
  const windows = ['5h', '30d'].map(label => ({ label, usedPercent: 2 }));
  expect(await rows('codex')).toMatchObject([{ home: '~/.codex', plan: 'pro', updatedAt: Date.UTC(2030, 0, 1), windows }]);
});

test.each([
  ["/bin/sh '/kim'\\''s/usage/claude-statusline-relay.sh'", 'earlier'],
  ['their own', 'their own'],
])('after the relay is retired, the status line %s is "%s"', (command, expected) => {
  const home = writeFiles(newFolder(), { 'dotfiles/claude.json': { theme: 'dark', statusLine: { command } } });
  const [file, link] = [join(home, 'dotfiles/claude.json'), join(home, '.claude/settings.json')];
  chmodSync(file, 0o664);
  mkdirSync(join(home, '.claude'));
  symlinkSync(file, link);
  const settings = openSettings(join(home, 'settings.json'));
  settings.set({ claudeUsageRelay: true, claudeStatusLineOriginal: { command: 'earlier' } });

  retireClaudeRelay({ settings, dataDir: "/kim's", env: {}, home });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ theme: 'dark', statusLine: { command: expected } });
  expect([lstatSync(link).isSymbolicLink(), statSync(file).mode & 0o777]).toEqual([true, 0o664]);
  expect(readFileSync(join(home, 'settings.json'), 'utf8')).toBe('{}');
});
