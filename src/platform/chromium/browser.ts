// Starts the installed browser and makes the UI an app in it, with an origin of its own.
import { spawn, type ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { dataHome, WM_CLASS } from './desktop-linux.js';
import { findBrowser } from './find.js';
import { Pipe } from './pipe.js';
import { prepareProfile } from './profile.js';
import { whyNotStarted } from './start-failure.js';
import { run } from '../../system/run.js';
import { Signal, within } from '../../system/signal.js';
import { UI_HOST } from './ui-server.js';

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode', // a private origin for the UI
  'ControlledFrame', // embedded pages
  'UnframedIwa', // the page draws the title bar
  'DesktopPWAsAdditionalWindowingControls',
  'DesktopPWAsAdditionalWindowingControlsOnMove', // fixed size, move events
  'LangAttributeAwareFormControlUI', // date fields in the user's own form
];

const DISABLED_FEATURES = [
  'IsolatedWebAppsWindowOpenPermissionServiceNotification', // a notice at the first pop-up
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'AutofillServerCommunication',
  'SpareRendererForSitePerProcess', // none of our pages can use it: each kind has a storage partition of its own
];

/** With these and the features above, the browser calls no host that the user did not name. Nothing listens on port 9. */
const NO_CALLS_HOME = [
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--gaia-url=http://127.0.0.1:9',
  '--component-updater=url-source=http://127.0.0.1:9',
];

/**
 * While a debugger listens, as we always do, each new Error needs the line numbers of its script. Without this flag the
 * browser parses the whole script a second time to find them, and React makes several errors as it loads.
 */
const LINE_NUMBERS_AT_ONCE = '--js-flags=--no-enable-lazy-source-positions';

/**
 * What our own pages may do. A page embedded in them can get the microphone and the camera only if they have them too, and if the
 * web app's manifest lists them for all origins, as it has to list the full screen.
 */
const PERMISSIONS = ['window-management', 'notifications', 'microphone', 'camera', 'clipboard-read', 'clipboard-write'];

export interface Browser {
  pipe: Pipe;
  process: ChildProcess;
  /** The folder of its profile, in which it may write. */
  profile: string;
  manifestId: string;
  appId: string;
  origin: string;
  userAgent: string;
  /** Emitted with the exit code when the browser's graphics process has crashed. The browser starts another. */
  gpuGone: Signal<[number]>;
}

function base32(bytes: Buffer): string {
  const bits = [...bytes].map(byte => byte.toString(2).padStart(8, '0')).join('');
  return (bits.match(/.{1,5}/g) ?? []).map(five => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(five.padEnd(5, '0'), 2)]).join('');
}

/** An app's id is 32 bytes of our choice, followed by the bytes that mark an app which is installed from a server. */
function manifestIdOf(name: string): string {
  return `isolated-app://${base32(Buffer.concat([createHash('sha256').update(name).digest(), Buffer.from([0, 0, 2])]))}/`;
}

/** The user's fonts and certificates, which the browser looks for in its data folder. */
const SHARED_WITH_USER = ['fonts', 'pki'];
const MENU_PROGRAMS = ['xdg-desktop-menu', 'xdg-desktop-icon', 'xdg-icon-resource', 'xdg-mime'];

/** Without these, the browser reads no file whose name has other letters than English, if the user's language is not installed. */
async function readableNames(): Promise<NodeJS.ProcessEnv> {
  const { stdout } = await run('locale', ['charmap'], { timeLimit: 2000 });
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  return stdout.startsWith('ANSI') ? { LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG } : {};
}

/** The browser adds its apps to the desktop's menus. So it gets a data folder of its own, and menu programs that do nothing. */
async function privateEnvironment(dataDir: string): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return process.env;
  const folder = join(dataDir, 'browser-data');
  const programs = join(folder, 'bin');
  await mkdir(programs, { recursive: true });
  for (const name of SHARED_WITH_USER.filter(shared => existsSync(join(dataHome(), shared)))) {
    await rm(join(folder, name), { recursive: true, force: true }); // the browser makes its own while the user has none
    await symlink(join(dataHome(), name), join(folder, name));
  }
  await Promise.all(MENU_PROGRAMS.map(name => writeFile(join(programs, name), '#!/bin/sh\n', { mode: 0o755 })));
  return { ...process.env, ...(await readableNames()), XDG_DATA_HOME: folder, PATH: `${programs}:${process.env['PATH']}` };
}

/** The browser's short name for an installed app. */
function appIdOf(manifestId: string): string {
  const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest();
  const digits = sha256(sha256(manifestId)).toString('hex', 0, 16);
  return [...digits].map(digit => 'abcdefghijklmnop'[parseInt(digit, 16)]).join('');
}

/** The first start on a slow disk takes some seconds. One that takes longer than this has failed. */
const START_MS = 60_000;
const LAST_WORDS_CHARS = 20_000;
/** The browser's last error messages may arrive after it has ended. */
const LAST_WORDS_MS = 500;

interface BrowserOptions {
  name: string;
  dataDir: string;
  uiPort: number;
  headless: boolean;
  darkToolkit: boolean;
  /** The process runs. It takes some hundred milliseconds more until it responds. */
  onLaunched: () => void;
}

export async function startBrowser({
  name,
  dataDir,
  uiPort,
  headless,
  darkToolkit,
  onLaunched,
}: BrowserOptions): Promise<Browser> {
  const extra = (process.env['QV_BROWSER_ARGS'] ?? '').split(' ').filter(Boolean);
  const display = process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY'];
  if (!display && !headless) throw new Error('Quorvel needs a desktop: neither DISPLAY nor WAYLAND_DISPLAY is set.');

  const program = findBrowser();
  const profile = await prepareProfile(dataDir, program);
  const child = spawn(
    program,
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      `--class=${WM_CLASS}`,
      '--no-startup-window',
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic', // else a keyring prompt may come up before the first window
      `--host-resolver-rules=MAP ${UI_HOST}:80 127.0.0.1:${uiPort}`,
      `--enable-features=${FEATURES.join()}`,
      `--disable-features=${DISABLED_FEATURES.join()}`,
      ...NO_CALLS_HOME,
      LINE_NUMBERS_AT_ONCE,
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...(headless ? ['--headless=new', '--screen-info={1920x1080}'] : []), // or windows would be no larger than 800 x 600
      ...extra,
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...(darkToolkit && { GTK_THEME: 'Adwaita:dark' }), ...(await privateEnvironment(dataDir)) },
    },
  );
  onLaunched();
  const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const gpuGone = new Signal<[number]>();
  let lastWords = '';
  // Only its error output tells of a crashed graphics process. All of it has to be read, or the browser stops at a full pipe.
  child.stderr!.setEncoding('utf8').on('data', (said: string) => {
    lastWords = (lastWords + said).slice(-LAST_WORDS_CHARS);
    for (const [, code] of said.matchAll(/GPU process exited unexpectedly: exit_code=(\d+)/g)) gpuGone.emit(Number(code));
  });

  const manifestId = manifestIdOf(name);
  const origin = manifestId.slice(0, -1);
  const setUp = async () => {
    const [, { userAgent }] = await Promise.all([
      pipe.send('Target.setDiscoverTargets', { discover: true, filter: [{}] }),
      pipe.send('Browser.getVersion'),
    ]);
    await pipe.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${UI_HOST}` }).catch((e: Error) => {
      if (!e.message.includes('already installed')) throw e;
    });
    for (const permission of PERMISSIONS)
      pipe.sendAndForget('Browser.setPermission', { permission: { name: permission }, setting: 'granted', origin });
    return userAgent;
  };
  const closed = new Promise(resolve => child.once('close', resolve));
  const failed = new Promise<never>((_, reject) => {
    child.once('error', reject);
    child.once('exit', () => reject(new Error('it ended at once')));
  });
  try {
    const userAgent = await within(START_MS, Promise.race([setUp(), failed]), null);
    if (!userAgent) throw new Error('it does not answer');
    return { pipe, process: child, profile, manifestId, appId: appIdOf(manifestId), origin, userAgent, gpuGone };
  } catch (e) {
    child.kill('SIGKILL');
    await within(LAST_WORDS_MS, closed, null);
    const { exitCode, signalCode } = child;
    const ended = exitCode !== null || (signalCode !== null && signalCode !== 'SIGKILL'); // it was killed here only a moment ago
    const reason = (e as Error).message;
    throw new Error(whyNotStarted({ program, profile, reason, ended, said: lastWords }), { cause: e });
  }
}
