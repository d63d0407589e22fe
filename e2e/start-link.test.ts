// A start link from beginning to end: a second launch, the question, a worktree, a real xterm with the real Claude Code in it,
// its hooks, the server and the desktop's notification. The desktop has a real keyring.
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { USAGE } from '../dev/agents/model/wire.js';
import { checkoutAt } from '../dev/github/checkout.js';
import { openSettings } from '../src/main/settings.js';
import { AGENT_POLL_MS } from '../src/main/windows/notifications.js';
import { run } from '../src/system/run.js';
import { sleep } from '../src/system/signal.js';
import { clickAway, until } from '../dev/test-app.js';
import { logIn } from './log-in.js';
import { app, beforeStart, button, desktop, findWorkbench, model, page, press, withAgents } from './signed-in.js';

/**
 * The task appears below in other forms: the folder in WORKTREE, the branch prefix qv/ALP-4- and
 * task_id 4. They have to change together.
 */
const LINK = 'quorvel://agent/start?task=ALP-4';
/**
 * Relative to app.folder, so the worktree lies beside the repository shop and not inside it.
 */
const WORKTREE = 'shop-worktrees/ALP-4';
const SLOW = { timeout: 90_000 };

const services: ChildProcessWithoutNullStreams[] = [];
/**
 * Starts a helper process that runs until afterAll kills it. spawn takes the environment as it is
 * at the call, so a service sees just the variables that were set before it started.
 */
function startService(program: string, ...args: string[]) {
  const service = spawn(program, args, { env: app.env });
  // Nobody reads this output, but it must be drained: a service that fills the pipe would block on
  // its next message.
  service.stderr.resume();
  services.push(service);
  return service;
}
const ask = (program: string, ...args: string[]) => run(program, args, { wholeEnv: app.env });
/**
 * Asks the bus itself whether some program owns the name. The printed reply contains the word true
 * or false, hence the search in the text.
 */
const isOnBus = async (name: string) => {
  const question = ['--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.NameHasOwner', `string:${name}`];
  return (await ask('dbus-send', ...question)).stdout.includes('true');
};

withAgents(['claude'], { trusted: ['shop', WORKTREE] });
beforeStart(async env => {
  const shop = join(app.folder, 'shop');
  checkoutAt(app.folder).git('init', '--quiet', 'shop');
  // The commit gives the agent's branch a point to start from.
  checkoutAt(shop).commit('Start', { 'README.md': '# Shop\n' });
  openSettings(join(app.dataDir, 'settings.json')).set({ agentTracking: true, agentRepos: { 'p-alpha': shop } });
  // As with nvm, only an interactive shell has the tool in its search path, and not the terminal's login shell.
  const profile = join(app.folder, '.profile');
  // The old profile moves into .bashrc, behind a check that returns at once unless $- contains i,
  // as it does in an interactive shell. It must be read before the next line overwrites it, or
  // .bashrc would end up loading itself.
  writeFileSync(join(app.folder, '.bashrc'), `case $- in *i*) ;; *) return ;; esac\n${readFileSync(profile, 'utf8')}`);
  writeFileSync(profile, '. ~/.bashrc\n');
  symlinkSync('/usr/bin/xterm', join(app.folder, 'bin/x-terminal-emulator'));

  env['XDG_RUNTIME_DIR'] = join(app.folder, 'run');
  mkdirSync(env['XDG_RUNTIME_DIR'], { mode: 0o700 });
  // With --nofork the daemon stays our child, so that killing it works. Because unix:dir lets it
  // choose the socket's name, the address is known only once it is printed.
  const bus = startService('dbus-daemon', '--session', '--nofork', '--print-address', `--address=unix:dir=${app.folder}`);
  // The services below find the bus through this variable, so it has to be set before they start.
  env['DBUS_SESSION_BUS_ADDRESS'] = String(await once(bus.stdout, 'data')).trim();
  // The keyring reads its password from the standard input up to the end, so the stream must be
  // closed and not just written to.
  startService('gnome-keyring-daemon', '--foreground', '--unlock', '--components=secrets').stdin.end('password');
  startService('openbox');
  startService('dunst');
  // A started process has not yet claimed its name on the bus, and the app may need the service as
  // soon as it runs.
  await until('the keyring', () => isOnBus('org.freedesktop.secrets'));
  await until('the notification service', () => isOnBus('org.freedesktop.Notifications'));
});
afterAll(async () => {
  // The search fails if no xterm is left. That must not keep the services from being killed.
  await app.xdotool('search', '--class', 'xterm', 'windowkill').catch(() => {});
  for (const service of services) service.kill();
});

const stored = () => expect.poll(() => [...desktop.world.agentSessions], SLOW);
/**
 * Counts since the last clearLog(). Zero means that the app managed with the token it had.
 */
const mints = () => desktop.log().filter(({ path }) => path.endsWith('/device-tokens')).length;

// The tests of this file build on each other: this one leaves behind the device token that the
// next ones read, reuse and finally delete.
test(
  "a start link asks, opens the agent in a terminal, and the agent's permission prompt reaches the user",
  { timeout: 300_000 },
  async () => {
    // Two replies of the model: a command that waits for the file go, which holds the agent in the
    // status working until the test has seen it, and then a closing sentence.
    model.on('Work on Quorvel task ALP-4', { shell: 'until test -e go; do sleep 0.1; done; touch made.txt' }, { say: 'Made.' });
    await app.answer('zenity', 'Cancel');
    const isHidden = () => page.evaluate(() => document.hidden);
    // Kept now, because a minimized window is no longer the active one and could not be found that
    // way.
    const workbench = await app.xdotool('getactivewindow');
    await app.xdotool('windowminimize', workbench);
    await expect.poll(isHidden).toBe(true);
    await app.launchAgain(LINK);
    await expect.poll(() => app.asked('zenity'), SLOW).toMatch(/Start Claude Code on ALP-4\?.*Branch: qv\/ALP-4-/s);
    expect(await isHidden(), 'the user follows links in the browser').toBe(true);
    await app.xdotool('windowactivate', workbench);
    await expect.poll(isHidden).toBe(false);
    expect(existsSync(join(app.folder, WORKTREE))).toBe(false);

    await sleep(AGENT_POLL_MS); // the app reports nothing that it finds in its first check, and does not show when that check is done
    await app.answer('zenity', 'Start');
    await app.launchAgain(LINK);
    await stored().toMatchObject([{ cli: 'claude_code', task_id: 4, source: 'launch', status: 'needs_attention' }]);
    // The terminal has the focus and not the app, so the Return below answers the agent's prompt.
    expect(await page.evaluate(() => document.hasFocus())).toBe(false);
    // The history of dunst lists notifications that are no longer on the screen, so each poll
    // first closes those that are.
    async function notices(): Promise<string> {
      await ask('dunstctl', 'close-all');
      return (await ask('dunstctl', 'history')).stdout;
    }
    await expect.poll(notices, SLOW).toContain('Agent needs your attention');

    expect(existsSync(join(app.folder, WORKTREE, 'made.txt'))).toBe(false);
    await press('Return');
    await stored().toMatchObject([{ status: 'working' }]);
    writeFileSync(join(app.folder, WORKTREE, 'go'), '');
    // One share of output tokens for the reply with the command and one for "Made.", hence twice
    // USAGE.output.
    await stored().toMatchObject([{ status: 'idle', tokens_output: 2 * USAGE.output }]);
    expect(existsSync(join(app.folder, WORKTREE, 'made.txt'))).toBe(true);
    // The server may learn the status and the token counts, but no folder, prompt or file name.
    expect(JSON.stringify(desktop.log())).not.toMatch(/shop-worktrees|Work on|made\.txt/);
  },
);

test('the device token is stored encrypted, and used again after a restart', async () => {
  // latin1 turns each byte into one character, so the pattern can be searched for in binary data.
  const file = readFileSync(join(app.dataDir, 'agent-device-token.bin'), 'latin1');
  expect(file).not.toMatch(/serverOrigin|token/);
  app.process.kill();
  await app.ended();
  desktop.clearLog();
  await app.answer('zenity', 'Cancel');
  await app.restart(LINK);
  // Waiting for a lookup that the server ties to a person makes the next check meaningful: before
  // it, zero new tokens would prove nothing.
  await until('the lookup', () => desktop.log().some(({ path, person }) => path.endsWith('/tasks/lookup') && person));
  expect(mints()).toBe(0);
});

test('after a session has ended, the same person keeps v4 and the device token, and another one gets neither', async () => {
  const signInAgain = async (name: string) => {
    desktop.endSessions();
    // The app notices the ended session when a request is refused. The page may vanish during the
    // call, so its failure is ignored.
    await page.evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'qd' })).catch(() => {});
    await clickAway((await app.page('/signin.html')).getByRole('button', { name: 'Trouble signing in?' }));
    // Cleared before the login, so that mints() and deviceOwner() see what the new sign-in causes
    // and nothing older.
    desktop.clearLog();
    await logIn(app, desktop, `${name}@quorvel.test`);
    await findWorkbench();
  };
  const comment = () =>
    page.evaluate(() =>
      window.qv.api({
        method: 'POST',
        path: '/scrum/api/tasks/4/comments',
        body: { body: 'Seen.', mention_ids: [] },
        source: 'v4',
      }),
    );
  /** The person to whom the device belongs, according to the server. */
  const deviceOwner = async () => {
    await app.launchAgain(LINK);
    return until('the lookup', () => desktop.log().find(({ path }) => path.endsWith('/tasks/lookup'))?.person);
  };
  await app.answer('zenity', 'Cancel');
  await findWorkbench();
  await signInAgain('ann.lee');
  expect(await comment()).toMatchObject({ ok: true });
  const ann = await deviceOwner();
  expect(mints()).toBe(0);

  await signInAgain('bo.ray');
  expect(await comment()).toMatchObject({ status: 0, error: 'v4 production is not connected. Connect it in Settings.' });
  expect(await deviceOwner()).not.toBe(ann);
});

// Bo Ray is still signed in from the test before.
test('a sign-out deletes the device token', async () => {
  await button(/Bo Ray/).click();
  await clickAway(page.getByRole('menuitem', { name: 'Sign out' }));
  await until('the token to go', () => !existsSync(join(app.dataDir, 'agent-device-token.bin')));
});
