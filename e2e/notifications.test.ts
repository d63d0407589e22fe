// A real notification: the desktop's own service shows it, and a real click answers it.
import { spawn, type ChildProcess } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { run } from '../src/system/run.js';
import { TestApp, until } from '../dev/test-app.js';
import { reloadWith } from '../dev/stored-values.js';

declare const qv: Qv;

/**
 * Puts the notification in the top left corner, 300 px wide, so that the test's click at (100, 20)
 * hits it. A left click runs its action and then closes it.
 */
const DUNSTRC = `[global]
origin = top-left
offset = 0x0
width = 300
mouse_left_click = do_action, close_current
`;

/**
 * Filled in after `prepare`, because the bus has its socket in the folder that `prepare` provides.
 */
const env: Record<string, string> = {};
const services: ChildProcess[] = [];
let app: TestApp;
beforeAll(async () => {
  app = await TestApp.prepare({ env, settings: { signedIn: true, serverUrl: 'http://127.0.0.1:9' } });
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=unix:dir=${app.folder}`]);
  services.push(bus);
  // The first output of the bus is its address, with a line break that has to go.
  env['DBUS_SESSION_BUS_ADDRESS'] = await new Promise<string>(r => bus.stdout.once('data', line => r(String(line).trim())));
  const config = join(app.folder, 'dunstrc');
  writeFileSync(config, DUNSTRC);
  // A window manager, without which windows could not be minimised and restored.
  services.push(spawn('openbox', [], { env: app.env, stdio: 'ignore' }));
  services.push(spawn('dunst', ['-conf', config], { env: app.env, stdio: 'inherit' }));
  // The service needs a moment to answer on the bus. The app starts only after that.
  await until('the notification service', async () => (await run('dunstctl', ['count'], { env: app.env })).ok);
  await app.restart();
});
afterAll(async () => {
  await app?.stop();
  for (const service of services) service.kill();
});

/**
 * Gives `NaN` when the count cannot be read, which equals no number, so a wait for 1 goes on.
 */
const displayed = async () => Number(/displayed: (\d+)/i.exec((await run('dunstctl', ['count'], { env: app.env })).stdout)?.[1]);

test('a click on a notification restores the minimised workbench, at the right place', async () => {
  const page = await app.page('/index.html');
  const task = { taskId: 4, key: 'ALP-4', title: 'Fix login', source: 'qd' };
  const items = [{ id: 'reply', source: 'task', title: 'Reply', at: Date.now(), read: false, archived: false, task }];
  // The page starts anew with one unread reply in its inbox, the item that the notification points
  // to.
  await reloadWith(page, { 'qv.inbox.v2': JSON.stringify({ state: { items } }) });
  await page.getByLabel('1 unread').waitFor();
  const show = () =>
    page.evaluate(() => qv.notify.show({ title: 'Reply', body: 'Tests pass', target: { view: 'inbox', itemId: 'reply' } }));
  await until('the focus', () => page.evaluate(() => document.hasFocus()));
  // While the user is looking at the workbench, no notification is shown, and `show` says so.
  expect(await show()).toBe(false);

  const [id] = (await app.xdotool('getactivewindow')).split('\n');
  await app.xdotool('windowminimize', id!);
  await until('the window to go', () => page.evaluate(() => !document.hasFocus()));
  // Repeated, as the app may notice the lost focus later than the page does. A refused call shows
  // nothing, so exactly one notification is expected next.
  expect(await until('the notice', show)).toBe(true);
  await until('the notification', async () => (await displayed()) === 1);
  await app.xdotool('mousemove', 100, 20, 'click', 1);
  // The click must have opened the task's tab and, as the next check shows, marked the reply as
  // read.
  await page.getByRole('tab', { name: 'Fix login', selected: true }).waitFor();
  await expect.poll(() => page.getByLabel('1 unread').count()).toBe(0);
  await until('the focus', () => page.evaluate(() => document.hasFocus()));
});
