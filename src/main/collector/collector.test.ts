// The collector with its timers, its token and its hook listener, and the stand-in server.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { server } from '../../../dev/server/test-server.js';
import { answered, jsonLines, signedInCollector, toolHome } from '../../../dev/test-tracking.js';
import type { Secrets } from '../../platform/platform.js';
import { run } from '../../system/run.js';
import { DEVICE_TOKENS_PATH, TOKEN_FILE } from './constants.js';
import { hookRelayCommand } from './hook-events.js';
import { KEY_HEADER, startHookServer } from './hook-server.js';

const BATCH = { path: '/agent-board/api/v1/sessions/batch' };
/**
 * Reversed bytes are enough to tell the stored form from the plain one. Since `encrypt` gives a
 * result here, the token is written to its file.
 */
const reversible: Secrets = {
  encrypt: async text => Buffer.from(text).toReversed(),
  decrypt: async bytes => Buffer.from(bytes.toReversed()).toString(),
};
/** An upload would also ask for a token, perhaps during the next test. */
const WITHOUT_UPLOADS = { scan: 50, flush: 60_000 };
/**
 * Counts the requests for a token, also the refused ones, because the log holds whatever was
 * asked.
 */
const mints = () => server.log().filter(({ path }) => path === DEVICE_TOKENS_PATH).length;
/**
 * `expect.poll` repeats the check until it passes, so the result has to be awaited. The spread
 * takes a new copy of the rows on each try.
 */
const stored = () => expect.poll(() => [...server.world.agentSessions]);
const serverHas = (output: number) => stored().toMatchObject([{ tokens_output: output }]);

// Uploads carry totals, not differences. So a batch that is sent twice leaves 21 on the server,
// and not 41.
test('after a 500, a lost answer and a 401, the totals arrive as they are', async () => {
  const { home, claude } = toolHome();
  const { collector } = await signedInCollector(server.url, home);
  claude('s1', answered('m1', 1));
  server.fail({ ...BATCH, times: 1 }, { status: 500 });
  collector.start(server.url);
  await serverHas(1);
  server.fail({ ...BATCH, times: 1, after: true }, 'drop');
  claude('s1', answered('m2', 20));
  await serverHas(21);
  server.revokeTokens();
  claude('s1', answered('m3', 300));
  await serverHas(321);
  // One token for the start and one after the revocation. Neither the 500 nor the dropped answer
  // may cost the collector its token.
  expect(mints()).toBe(2);
});

// The waits double from 20 seconds and stop growing at 300: 10, +20, +40, +80, +160, +300, +300.
test('failed flushes wait ever longer, up to five minutes', async () => {
  const { home, claude } = toolHome();
  const tries: number[] = [];
  let seconds = 0;
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { collector } = await signedInCollector(server.url, home, {
    intervals: undefined,
    async apiRequest() {
      tries.push(seconds);
      return { ok: false, status: 403, data: { success: false, error: 'No.' } };
    },
  });
  claude('s1', answered('m1', 1));
  // `setImmediate` is left out of this list, since `nextTurn` needs the real one to let file reads
  // finish while the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  collector.start(server.url);
  while (collector.listSessions().sessions.length === 0) await nextTurn(); // the first scan begins at once
  // `seconds` is raised before the clock moves, so a request that fires within this step is noted
  // with the second that the step completes.
  while (++seconds <= 910) await vi.advanceTimersByTimeAsync(1000);
  expect(tries).toEqual([10, 30, 70, 150, 310, 610, 910]);
  expect(warn).toHaveBeenLastCalledWith('[agent-collector] the server gives no device token', 'No.');
});

test('a session is known by the account that it ran under, and by the task for which it was started', async () => {
  const { home, claude, append } = toolHome();
  const listAccounts = () => [{ id: 'second', kind: 'claude' as const, dir: join(home, 'work') }];
  const { collector } = await signedInCollector(server.url, home, { listAccounts, intervals: WITHOUT_UPLOADS });
  collector.hintLaunch('claude', '/code/shop', 't-7'); // also counts if tracking is turned on later
  collector.start(server.url);
  claude('own', answered('m1', 1));
  append('work/projects/shop/hers.jsonl', jsonLines(answered('m1', 1)));
  await expect.poll(() => collector.startOf('claude', 'hers')).toEqual({ account: 'second', taskUniqId: 't-7' });
  // `toEqual` ignores keys that are undefined, so the first result also says that a session in the
  // default folder has no account. The second is empty because the key of a session includes its
  // tool.
  expect([collector.startOf('claude', 'own'), collector.startOf('codex', 'hers')]).toEqual([{ taskUniqId: 't-7' }, {}]);
});

test('a stored token serves the next run, until the user signs out', async () => {
  const options = { secrets: reversible, intervals: WITHOUT_UPLOADS };
  const { collector, dataDir } = await signedInCollector(server.url, toolHome().home, options);
  collector.start(server.url);
  const token = await collector.deviceToken();
  collector.stop();
  expect(collector.status()).toEqual({ running: false, serverOrigin: server.url, claudeSettings: null });
  // After a stop the list is empty at once, while `status` still tells the last server.
  expect(collector.listSessions()).toEqual({ tracking: false, sessions: [] });
  collector.start(server.url);
  // One mint for two runs: the second has read the token from the file and only asked the server
  // whether it still holds.
  expect([await collector.deviceToken(), mints()]).toEqual([token, 1]);

  // The same server under another name counts as another server, which must never get the token.
  server.clearLog();
  collector.start(server.url.replace('127.0.0.1', 'localhost'));
  expect(await collector.deviceToken()).toBeNull();
  // A request to `/me` would show up here if the stored token had been tried on the other origin.
  expect(server.log().map(({ path }) => path)).toEqual([DEVICE_TOKENS_PATH]);

  collector.stop();
  collector.forgetToken();
  expect(existsSync(join(dataDir, TOKEN_FILE))).toBe(false);
});

test('without a keyring the token stays in memory', async () => {
  const { collector, dataDir } = await signedInCollector(server.url, toolHome().home);
  collector.start(server.url);
  expect(await collector.deviceToken()).toBeTruthy();
  expect(existsSync(join(dataDir, TOKEN_FILE))).toBe(false);
});

test("the hook command of the newest run reaches the collector, past the user's proxy", async () => {
  const { collector } = await signedInCollector(server.url, toolHome().home);
  collector.start('http://127.0.0.1:9');
  collector.start(server.url);
  // The file appears some time after the start, so its path is null at first.
  const file = await vi.waitUntil(() => collector.status().claudeSettings, { timeout: 15_000 });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const { hooks } = JSON.parse(readFileSync(file, 'utf8')) as { hooks: Record<string, [{ hooks: [{ command: string }] }]> };
  const input = JSON.stringify({ session_id: 's1', hook_event_name: 'PermissionRequest', cwd: '/code/shop' });
  // The proxy variable names the test server itself. An event that went through it would not reach
  // the collector's own listener.
  const wholeEnv = { PATH: '/usr/bin:/bin', http_proxy: server.url };
  const { command } = hooks['PermissionRequest']![0].hooks[0];
  expect(command, 'everybody can read the list of processes').not.toMatch(/[0-9a-f]{64}/);
  await run('sh', ['-c', command], { input, wholeEnv });
  await stored().toMatchObject([{ status: 'needs_attention', source: 'launch' }]);
});

test('the hook listener takes only JSON of a sane size, posted with its key', async () => {
  const taken: unknown[] = [];
  const { url, key, close } = await startHookServer(payload => taken.push(payload));
  onTestFinished(close);
  const post = async (body: string, { to = url, given = key } = {}) =>
    (await fetch(to, { method: 'POST', headers: { [KEY_HEADER]: given }, body })).status;
  expect(await post('1', { to: `${url}?x` })).toBe(404);
  // The second key is wrong but has the full length, so the refusal can't come from a check of the
  // length alone.
  expect([await post('1', { given: '' }), await post('1', { given: 'x'.repeat(64) })]).toEqual([403, 403]);
  // JSON allows spaces after a value, so padding changes the size but not the meaning. 262,144
  // characters are still taken, and one more gives 413.
  expect([await post('{'), await post('1'.padEnd(262_145)), await post('2'.padEnd(262_144))]).toEqual([400, 413, 204]);
  expect(taken).toEqual([2]);

  close();
  // With the listener closed, the command must still succeed and print nothing, because its result
  // goes back to the agent that runs the hook.
  expect(await run('sh', ['-c', hookRelayCommand(url, '/gone')], { input: '{}' })).toMatchObject({ ok: true, stdout: '' });
});
