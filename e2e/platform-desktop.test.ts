// What the app needs from the desktop around it, with the desktop's real programs.
import { spawn } from 'node:child_process';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import dbus from 'dbus-native';
import type { Page } from 'playwright-core';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../src/platform/chromium/find.js';
import { run } from '../src/system/run.js';
import { clickAway, TestApp, titleOf, until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

const ICON = resolve('dev/platform-ui/icon.png');
let app: TestPlatform;
const stops: (() => void)[] = [];
afterEach(async () => {
  await app.stop();
  // Emptying the list while it is read keeps the next test from stopping the same things twice.
  // The app ends first, while the buses and programs it uses are still there.
  for (const stop of stops.splice(0)) stop();
});

/**
 * The text becomes the body of a shell script, so callers must quote for the shell themselves.
 * Calling it again with the same path replaces what the program does from its next start on.
 */
async function program(path: string, text: string): Promise<void> {
  await writeFile(path, `#!/bin/sh\n${text}\n`);
  await chmod(path, 0o755);
}

test('a link of our scheme starts the registered program, even where only xdg-open opens links', async () => {
  app = await TestPlatform.start({ fakes: [] });
  // Quotes, spaces and dollar signs have a meaning in the command line of a desktop entry, so this
  // path works only if it is escaped there.
  const folder = join(app.folder, 'with "odd" $name');
  await mkdir(folder);
  const log = join(app.folder, 'opened');
  const plain = join(app.folder, 'program');
  const odd = join(folder, 'program');
  // A bar follows each argument, which makes their borders visible: one argument "a b" is logged
  // as "a b|", two as "a|b|".
  for (const path of [plain, odd]) await program(path, `printf '%s|' "$@" >> '${log}'`);

  const register = (command: string[]) => app.run((p, _, c, icon) => p.system.registerScheme('quorvel', c, icon), command, ICON);
  const opened = async (opener: string, ...args: string[]) => {
    // The log is emptied first, as the wait below ends with the first text that is not empty and
    // would otherwise return the link of the call before.
    await writeFile(log, '');
    await run(opener, args, { env: app.env });
    return until(`a link by ${opener}`, () => readFile(log, 'utf8'));
  };
  const link = 'quorvel://auth/callback?state=a&code=b%20c';
  await register([plain, '--user-data-dir=/data']);
  expect(await opened('gio', 'open', link)).toBe(`--user-data-dir=/data|${link}|`);
  expect(await opened('xdg-open', link)).toBe(`--user-data-dir=/data|${link}|`);
  // The desktop portal, which browsers use too, offers only recommended programs.
  const { stdout } = await run('gio', ['mime', 'x-scheme-handler/quorvel'], { env: app.env });
  expect(stdout).toMatch(/^Recommended applications:\s+quorvel\.desktop$/m);
  // A percent sign begins a placeholder in a desktop entry, and backquotes, backslashes and double
  // quotes need escaping too. They must arrive unchanged, as one argument. Both programs write to
  // the same log, but their arguments differ, so the log also shows that the second registration
  // has replaced the first.
  await register([odd, '100% `x` \\ "y"']);
  expect(await opened('gio', 'open', link)).toBe(`100% \`x\` \\ "y"|${link}|`);
});

/** The address of a message bus that lasts as long as the test. */
async function startBus(): Promise<string> {
  // Without forking, the daemon stays our child process, so that killing it at the end of the test
  // reaches the bus itself. Its first output is the address, which others need to connect.
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address']);
  stops.push(() => bus.kill());
  return new Promise(r => bus.stdout.once('data', line => r(String(line).trim())));
}

test('the system bus reports sleep, and progress is shown on the session bus and in the title', async () => {
  const address = await startBus();
  app = await TestPlatform.start({ env: { DBUS_SYSTEM_BUS_ADDRESS: address, DBUS_SESSION_BUS_ADDRESS: address } });
  await app.run((p, log) => void p.app.onWake(() => log.push('woke')));
  const sleep = (begins: boolean) => {
    // The login service sends this signal with true before the computer sleeps and with false
    // after it has woken up.
    const signal = ['/org/freedesktop/login1', 'org.freedesktop.login1.Manager.PrepareForSleep', `boolean:${begins}`];
    return run('dbus-send', [`--bus=${address}`, '--type=signal', ...signal]);
  };
  const wakeUps = () => app.run((_, log) => log.length);
  // A signal sent before the app has subscribed is lost, so another is sent in each round until
  // the app has counted one.
  await until('the app to listen', async () => (await sleep(false), wakeUps()));
  await new Promise(r => setTimeout(r, 500)); // for the signals of the last rounds
  // Several rounds may have been counted by now, so the test compares with this number rather than
  // with zero.
  const before = await wakeUps();
  await sleep(true);
  await sleep(false);
  await until('the wake-up', async () => (await wakeUps()) > before);
  expect(await wakeUps()).toBe(before + 1); // going to sleep does not count

  let heard = '';
  const monitor = spawn('dbus-monitor', ['--address', address, "interface='com.canonical.Unity.LauncherEntry'"]);
  stops.push(() => monitor.kill());
  // The output may come in pieces, so it is collected and the whole of it is searched.
  monitor.stdout.on('data', text => (heard += text));
  await app.run(async p => void (await p.windows.open({ page: '/index.html' })));
  const page = await app.page('/index.html');
  await until('the progress', async () => {
    // The monitor may have missed the first signals, so the progress is set again in each round.
    // Going through null makes 0.25 a change every time.
    await app.run(p => (p.windows.all()[0]!.setProgress(null), p.windows.all()[0]!.setProgress(0.25)));
    // The monitor spreads a signal over several lines, and [^] matches line breaks too. The parts
    // must follow in this order: the desktop entry, the value, and the flag that makes it visible.
    return /quorvel\.desktop[^]*double 0.25[^]*boolean true/.test(heard);
  });
  await expect.poll(() => titleOf(page)).toBe('Platform – 25%');
  await app.run(p => p.windows.all()[0]!.setProgress(null));
  await until('its end', async () => (await titleOf(page)) === 'Platform');
});

test('a notification shows its text as it is, whether or not its service reads markup, and reports a failed start', async () => {
  const address = await startBus();
  const service = dbus.createClient({ busAddress: address });
  stops.push(() => service.connection.end());
  let abilities: string[] = [];
  let shown: string[] = [];
  let picture: string | undefined;
  let hints: unknown;
  const name = 'org.freedesktop.Notifications';
  const path = '/org/freedesktop/Notifications';
  // The list is read when the app asks, so assigning another one below changes what the same
  // service claims to support.
  service.setMethodCallHandler(path, name, 'GetCapabilities', [() => abilities, 'as']);
  const show = (...notice: string[]) => {
    // Notify passes the app's name, an id to replace, the icon, the title, the body, the actions
    // and the hints, in this order. So index 2 is the icon, 3 and 4 are the two texts, and 6 holds
    // the hints.
    [picture, shown, hints] = [notice[2], notice.slice(3, 5), notice[6]];
    // The reply has to be the id of the notice. With a title and a body it is 2, which the click
    // further down refers to.
    return shown.length;
  };
  service.setMethodCallHandler(path, name, 'Notify', [show, 'u']);
  // The name is taken after the handlers are in place, so that whoever finds the service by its
  // name gets an answer.
  await service.requestName(name, 0);
  app = await TestPlatform.start({ env: { DBUS_SESSION_BUS_ADDRESS: address } });
  const text = 'C:\\new <b>"1"</b> & 2';
  // A service that reads markup must get the special characters escaped to show them as they are.
  // One that does not would show the escapes themselves, so it gets the plain text.
  for (const [can, expected] of [
    [['body', 'body-markup'], 'C:\\new &lt;b&gt;"1"&lt;/b&gt; &amp; 2'],
    [['body'], text],
  ] as const) {
    // Clearing what was shown makes the wait below end with the new notice and not with that of
    // the round before.
    [abilities, shown] = [[...can], []];
    await app.run((p, log, title) => p.system.notify({ title, body: title, onClick: () => log.push('clicked') }), text);
    await until('the notice', () => shown.length);
    // The title is expected unescaped in both rounds, as markup is allowed in the body alone.
    expect(shown).toEqual([text, expected]);
    expect(JSON.stringify(hints)).toContain('quorvel');
  }
  service.sendSignal(path, name, 'ActionInvoked', 'us', [2, 'default']);
  await until('the click', () => app.run((_, log) => log.includes('clicked')));

  // Without a terminal and a program for boxes, a failed start can only say why in a notification.
  const failing = await TestApp.prepare({ env: { DBUS_SESSION_BUS_ADDRESS: address, QV_BROWSER: '/nowhere/chromium' } });
  onTestFinished(() => failing.stop());
  // A shell uses exit code 127 for a command it cannot find, so this stands for a desktop without
  // zenity.
  await program(join(failing.folder, 'bin/zenity'), 'exit 127');
  expect((await failing.launchAgain()).code).toBe(1);
  expect(shown).toEqual(['Quorvel', 'There is no browser at /nowhere/chromium.']);
  expect(picture).toMatch(/^file:.*\/icon\.png$/);
  // The notice of a failed start comes without hints, unlike those of the running app.
  expect(hints).toEqual([]);
});

test('the app can be quit while the keyring asks for its password', async () => {
  const address = await startBus();
  const bus = dbus.createClient({ busAddress: address });
  stops.push(() => bus.connection.end());
  let asked = false;
  // The unsettled promise leaves the keyring's call without a reply, as if the user had not
  // reacted to the question yet. The flag tells the test that the question was asked.
  const ask = () => new Promise(() => (asked = true)); // never answered
  bus.setMethodCallHandler('/org/gnome/keyring/Prompter', 'org.gnome.keyring.internal.Prompter', 'BeginPrompting', [ask, '']);
  // By owning this name, the test takes the place of the desktop's own password prompt.
  await bus.requestName('org.gnome.keyring.SystemPrompter', 0);
  // The app is only prepared here and begins at the restart below, when the keyring is already
  // running and locked.
  app = await TestPlatform.prepare({ env: { DBUS_SESSION_BUS_ADDRESS: address } });
  const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: { ...app.env, XDG_RUNTIME_DIR: app.folder },
  });
  stops.push(() => keyring.kill());
  // The daemon reads the password from its input up to the end, so the input has to be closed as
  // well.
  keyring.stdin.end('password');
  const name = 'org.freedesktop.secrets';
  await until('the keyring', async () => bus.nameHasOwner(name));
  const [path, body] = ['/org/freedesktop/secrets', [['/org/freedesktop/secrets/aliases/default']]];
  // The daemon was started unlocked. Locking its default collection again is what makes the next
  // use of it ask for the password. The body is nested twice: the outer array holds the arguments,
  // the inner one is the single argument, a list of paths.
  await bus.invoke({
    destination: name,
    path,
    interface: 'org.freedesktop.Secret.Service',
    member: 'Lock',
    signature: 'ao',
    body,
  });

  await app.restart();
  // The result is discarded, as waiting for it would block the test: the encryption needs the
  // answer that does not come.
  await app.run(p => void p.secrets.encrypt('text'));
  // Quitting earlier would not test anything, as the app might not be waiting for the keyring yet.
  await until('the question', () => asked);
  await app.run(p => void p.app.quit());
  expect(await app.ended(15_000)).toBe(0); // the keyring's library gives up only after 30 seconds
});

test("the desktop's own message box: Enter presses the default button, Escape the one to cancel", async () => {
  app = await TestPlatform.start({ fakes: [] });
  const wm = spawn('openbox', [], { env: app.env, stdio: 'ignore' });
  stops.push(() => wm.kill());
  // xprop prints window ids in hexadecimal, and 0x0 stands for no window, so a digit other than
  // zero must follow the prefix.
  const has = (name: string) => async () => /0x[1-9a-f]/.test((await run('xprop', ['-root', name], { env: app.env })).stdout);
  await until('the window manager', has('_NET_SUPPORTING_WM_CHECK')); // otherwise it would not make our window the active one
  await app.run(async p => void (await p.windows.open({ page: '/index.html' })));
  await until('the window', has('_NET_ACTIVE_WINDOW'));
  const liesOver = (await run('zenity', ['--version'], { env: app.env })).stdout.startsWith('3.'); // later ones ignore the parent window
  // The default and the cancel button are different, and neither is the first, so the positions 2
  // and 1 cannot come from a fallback to 0.
  const box = {
    kind: 'warning' as const,
    message: 'Really <b>quit</b> & lose 1\\2?',
    buttons: ['Quit', 'Stay', 'Hide'],
    defaultId: 2,
    cancelId: 1,
  };
  for (const [key, position] of [
    ['Return', 2],
    ['Escape', 1],
  ] as const) {
    // The promise is kept and awaited after the key press, as it does not settle before the box is
    // answered.
    const pressed = app.run((p, _, o) => p.dialogs.message({ ...o, parent: p.windows.all()[0]! }), box);
    // xdotool fails when it finds no window. The empty text instead lets the wait try again.
    const id = await until('the box', () => app.xdotool('search', '--onlyvisible', '--class', 'zenity').catch(() => ''));
    const over = await run('xprop', ['-id', id.trim(), 'WM_TRANSIENT_FOR'], { env: app.env });
    // xprop prints this phrase when the property is set, which ties the box to its parent window.
    expect(over.stdout.includes('window id #')).toBe(liesOver);
    await app.xdotool('windowfocus', '--sync', id.trim(), 'key', key);
    expect(await pressed).toBe(position);
  }
});

test('a file and a folder keep the letters of their names, and the browser its language, if that is not installed', async () => {
  const env: Record<string, string> = { LC_ALL: 'ja_JP.UTF-8' };
  app = await TestPlatform.prepare({ fakes: [], env });
  const language = join(app.folder, 'language');
  // The wrapper's path depends on the app's folder, which is known after the preparation. So the
  // same object gets the entry now, before the restart that is to use it.
  const browser = (env['QV_BROWSER'] = join(app.folder, 'bin/browser'));
  // The wrapper notes the language the browser is given, LANGUAGE before LC_ALL, and then becomes
  // the real browser. With exec the process id stays the same, so signals for the wrapper reach
  // the browser.
  await program(browser, `echo "\${LANGUAGE:-$LC_ALL}" > '${language}'; exec '${findBrowser()}' "$@"`);
  await app.restart();
  expect(await readFile(language, 'utf8')).toBe('ja_JP.UTF-8\n');
  const folder = join(app.folder, '報告書 é');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, '議事録 é.txt'), 'text');
  // Real keys go to whichever window has the focus, so the dialog must be found by its title and
  // focused before any key is sent.
  const shown = async (name: string) => {
    const id = await until('the dialog', () => app.xdotool('search', '--onlyvisible', '--name', name).catch(() => ''));
    await app.xdotool('windowfocus', '--sync', id.trim());
  };

  const chosen = app.run((p, _, start) => p.dialogs.openFolder({ title: 'Choose it', start }), folder);
  await shown('Choose it');
  // The dialog begins in the folder passed as its start, so accepting it at once must give back
  // that same path, with its letters intact.
  await app.xdotool('key', 'Return');
  expect(await chosen).toBe(folder);

  await app.run(async p => void (await p.windows.open({ page: '/index.html' })));
  const page = await app.page('/index.html');
  await page.evaluate(() => document.body.replaceChildren(Object.assign(document.createElement('input'), { type: 'file' })));
  await app.run((p, _, path) => p.system.copyText(path), join(folder, '議事録 é.txt'));
  await page.locator('input').click();
  await shown('Open File');
  // These keys open the field for a path, replace its content with the path from the clipboard,
  // and press the button that opens the file.
  await app.xdotool('key', 'ctrl+l', 'ctrl+a', 'ctrl+v', 'alt+o');
  // Until the file arrives there is no first entry, so this gives undefined and the wait goes on.
  const nameOf = () => page.locator('input').evaluate(input => (input as HTMLInputElement).files![0]?.name);
  expect(await until('the file', nameOf)).toBe('議事録 é.txt');
});

test('without such programs, the app asks in its own windows', async () => {
  app = await TestPlatform.start({ args: ['--ui=ui/out'] });
  const zenity = join(app.folder, 'bin/zenity');
  await program(zenity, 'kill -SEGV $$'); // it crashes
  await mkdir(join(app.folder, 'files/inner'), { recursive: true });
  for (const name of ['one.txt', '.hidden']) await writeFile(join(app.folder, 'files', name), '');
  let page!: Page;
  // Call this once for each dialog, after asking for it, as the variable page then refers to the
  // newest window.
  const dialog = async () => {
    await app.forgetPages(); // or the last one might be found again
    page = await app.page('/dialog.html');
  };

  const pressed = app.run(p =>
    p.dialogs.message({ kind: 'error', message: 'No <b>interface</b>.', detail: 'ERR (x)', buttons: ['Try again', 'Quit'] }),
  );
  await dialog();
  await page.getByText('No <b>interface</b>.').waitFor();
  await clickAway(page.getByRole('button', { name: 'Quit' }));
  // The answer is the position of the button in the list, so "Quit" gives 1.
  expect(await pressed).toBe(1);
  await program(zenity, 'exit 127'); // as if it were not installed

  const dismissed = app.run(p => {
    let times = 0;
    // The detail is a function, so showing the box again asks for it again: the first window says
    // "Asked 1", the second "Asked 2".
    const detail = async () => `Asked ${++times}`;
    return p.dialogs.message({ kind: 'info', message: 'Well?', detail, buttons: ['A', 'B'], cancelId: 0 });
  });
  await dialog();
  await page.getByText('Well?').waitFor();
  // The first window must be closed before the next is looked up, while the promise of the message
  // stays open across both windows.
  await until('its end', async () => (await app.run(p => p.dialogs.showAgain()), page.isClosed()));
  await dialog();
  await page.getByText('Asked 2').waitFor();
  await page.keyboard.press('Escape').catch(() => {}); // the window closes before the key is released
  // Escape stands for the button named by cancelId, here "A" at position 0.
  expect(await dismissed).toBe(0);

  const folder = app.run((p, _, start) => p.dialogs.openFolder({ start }), app.folder);
  await dialog();
  await page.getByRole('option', { name: 'files/' }).dblclick();
  // Seeing the inner folder proves that the double click has opened "files". Choosing then returns
  // the folder that is open, without one being selected in it.
  await page.getByRole('option', { name: 'inner/' }).waitFor();
  await clickAway(page.getByRole('button', { name: 'Choose' }));
  expect(await folder).toBe(join(app.folder, 'files'));

  const saved = app.run(p => p.dialogs.saveFile({ name: 'report.txt' }));
  await dialog();
  await page.getByRole('option', { name: 'files/' }).waitFor(); // the first listing fills the field
  const name = page.getByLabel('File name');
  const replace = page.getByRole('button', { name: 'Replace' });
  const isReady = () => replace.evaluate(button => button === document.activeElement);
  await name.fill('files/.hidden'); // a path is opened first, as the file may exist
  await name.press('Enter');
  await replace.waitFor();
  // The hidden file is missing from the list, although the dialog has just asked whether to
  // replace it. So the question does not depend on what is listed.
  expect(await page.getByRole('option').allTextContents()).toEqual(['inner/', 'one.txt']);
  await page.getByLabel('Folder', { exact: true }).fill(app.folder);
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'files/' }).waitFor();
  await page.getByLabel('Folder', { exact: true }).fill(join(app.folder, 'files'));
  await page.getByRole('button', { name: 'Save' }).dblclick({ delay: 20 }); // opens the folder, and replaces nothing there yet
  await page.getByRole('option', { name: 'one.txt' }).dblclick(); // this replaces no file yet, and neither does Enter
  // The question has come up and its button has the focus, yet the second click of the double
  // click has not pressed it.
  expect(await isReady()).toBe(true);
  await name.press('Enter');
  // Enter in the name field leads back to the button and does not confirm. The dialog is still
  // open here, and the click on the button is what ends it.
  expect(await isReady()).toBe(true);
  await clickAway(replace);
  expect(await saved).toBe(join(app.folder, 'files/one.txt'));
});

test('desktop entries, theme, focus, clipboard and minimum size of windows', async () => {
  // On Wayland, the browser gives its windows another name, so there is an entry for that too.
  const env = { WAYLAND_DISPLAY: 'none', QV_BROWSER_ARGS: '--remote-debugging-port=0 --ozone-platform=x11' };
  app = await TestPlatform.start({ env });
  await app.run(async (p, log) => {
    p.system.onDarkChanged(dark => log.push(dark));
    await p.windows.open({
      page: '/index.html',
      bounds: { x: 0, y: 0, width: 800, height: 600 },
      minSize: { width: 500, height: 400 },
    });
  });
  const page = await app.page('/index.html');
  const found = () => app.xdotool('search', '--onlyvisible', '--name', 'Platform').catch(() => '');
  // The search may print several ids, one per line, and the first is enough here.
  const [id] = (await until('the window', found)).split('\n');
  await app.answer('xdg-mime', '');
  await app.run((p, _, icon) => p.system.registerScheme('quorvel', ['/bin/true'], icon), ICON);
  const { stdout } = await run('xprop', ['-id', id!, 'WM_CLASS'], { env: app.env });
  // The window's class has two parts. The first holds the id of the browser's app, which names the
  // extra entry chrome-<id>-Default, and the second must equal the StartupWMClass of our own
  // entry, by which desktops match windows to entries.
  const [, appId, name] = /"crx_(\w+)", "(\w+)"/.exec(stdout)!;
  const entry = (name: string) => readFile(join(app.folder, 'share/applications', `${name}.desktop`), 'utf8');
  expect(await entry('quorvel')).toContain(`\nStartupWMClass=${name}\n`);
  expect(await entry(`chrome-${appId}-Default`)).toContain('\nIcon=/icons/quorvel.png\n');

  await app.run(p => p.system.setTheme('dark'));
  expect(await app.run(p => p.system.dark())).toBe(true);
  expect(await page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)).toBe(true);
  await until('the word of it', () => app.run((_, log) => log.includes(true)));

  await app.run(p => p.system.copyText('a "quoted" text\n'));
  const clipboard = async (...args: string[]) =>
    (await run('xclip', ['-o', '-selection', 'clipboard', ...args], { env: app.env })).stdout;
  await expect.poll(() => clipboard()).toBe('a "quoted" text\n');
  const png = await readFile('ui/public/icon.png');
  // The picture travels to the callback as base64 text and is made a blob again there.
  await app.run(
    (p, _, data) => p.system.copyImage(new Blob([Buffer.from(data, 'base64')], { type: 'image/png' })),
    png.toString('base64'),
  );
  // TARGETS asks the owner of the clipboard which formats it offers, which is enough to see that
  // an image is there.
  await expect.poll(() => clipboard('-t', 'TARGETS')).toContain('image/png');

  // Both sides are below the minimum given at the opening, so 300 by 200 must end as 500 by 400.
  await app.run(p => p.windows.all()[0]!.setBounds({ width: 300, height: 200 }));
  const size = () => app.run(async p => (await p.windows.all()[0]!.state()).bounds);
  await until('the least size', async () => (await size()).width === 500 && (await size()).height === 400);

  const focused = () => app.run(p => p.windows.all().map(w => w.focused));
  await until('the focus', async () => (await focused())[0]);
  await app.run(
    async p =>
      void (await p.windows.open({ page: '/index.html', parent: p.windows.all()[0]!, bounds: { width: 300, height: 200 } })),
  );
  // The joined text checks both windows at once: the parent has lost the focus and the new one has
  // it.
  await until('the focus of the new one', async () => String(await focused()) === 'false,true');
  const normal = await app.run(async p => {
    const bounds = { x: 10, y: 20, width: 600, height: 500 };
    const w = await p.windows.open({ page: '/index.html', maximized: true, bounds });
    // The window is maximized, but its state must give the bounds it returns to, not the size of
    // the screen.
    const known = (await w.state()).bounds;
    await w.destroy();
    return known;
  });
  expect(normal).toEqual({ x: 10, y: 20, width: 600, height: 500 });

  // The second window was opened with the first as its parent, so destroying the first must close
  // both.
  await app.run(p => p.windows.all()[0]!.destroy());
  await until('both to be closed', () => app.run(p => p.windows.all().length === 0));
});
