// Starts the installed browser and makes the UI an app in it, with an origin of its own.
import { spawn, type ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readlink, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from './find.js';
import { Pipe } from './pipe.js';
import { run } from '../../system/run.js';
import { UI_HOST } from './ui-server.js';

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode', // a private origin for the UI
  'ControlledFrame', // embedded pages
  'UnframedIwa', // the page draws the title bar
  'DesktopPWAsAdditionalWindowingControls',
  'DesktopPWAsAdditionalWindowingControlsOnMove', // fixed size, move events
];

const PERMISSIONS = ['window-management', 'notifications', 'microphone', 'clipboard-read', 'clipboard-write'];

export interface Browser {
  pipe: Pipe;
  process: ChildProcess;
  manifestId: string;
  origin: string;
  userAgent: string;
}

function base32(bytes: Buffer): string {
  const bits = [...bytes].map(b => b.toString(2).padStart(8, '0')).join('');
  return (bits.match(/.{1,5}/g) ?? []).map(five => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(five.padEnd(5, '0'), 2)]).join('');
}

/** 32 bytes of our choice, then the mark of an app that a server of the developer hands out. */
function manifestIdOf(name: string): string {
  return `isolated-app://${base32(Buffer.concat([createHash('sha256').update(name).digest(), Buffer.from([0, 0, 2])]))}/`;
}

/**
 * We are the only instance, so a browser that still holds our profile was left behind: it may outlive a crash
 * during the very first start. The lock itself also goes, for the browser asks about one from another host name.
 */
async function endLeftover(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock'); // a link to "host-pid"; Windows has none
  const pid = (await readlink(lock).catch(() => '')).split('-').at(-1);
  const running = pid ? (await run('ps', ['-ww', '-o', 'args=', '-p', pid])).out : '';
  if (running.includes(`--user-data-dir=${profile}`)) process.kill(Number(pid), 'SIGKILL');
  await rm(lock, { force: true });
}

export async function startBrowser(o: { name: string; dataDir: string; uiPort: number; headless: boolean }): Promise<Browser> {
  const extra = (process.env['QV_BROWSER_ARGS'] ?? '').split(' ').filter(Boolean);
  const display = process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY'];
  if (!display && !o.headless) throw new Error('Quorvel needs a desktop: neither DISPLAY nor WAYLAND_DISPLAY is set.');

  const profile = join(o.dataDir, 'browser');
  await endLeftover(profile);
  const child = spawn(
    findBrowser(),
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      '--no-startup-window',
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic', // else a keyring prompt may come up before the first window
      `--host-resolver-rules=MAP ${UI_HOST}:80 127.0.0.1:${o.uiPort}`,
      `--enable-features=${FEATURES.join()}`,
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...(o.headless ? ['--headless=new'] : []),
      ...extra,
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, XDG_DATA_HOME: join(o.dataDir, 'browser-data') }, // or the browser adds itself to the user's menu
    },
  );
  const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const failed = new Promise<never>((_, reject) =>
    child.once('error', e => reject(new Error(`The browser does not start: ${e.message}`))),
  );

  const manifestId = manifestIdOf(o.name);
  const origin = manifestId.slice(0, -1);
  const setUp = async () => {
    await pipe.send('Target.setDiscoverTargets', { discover: true, filter: [{}] });
    await pipe.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${UI_HOST}` }).catch((e: Error) => {
      if (!e.message.includes('already installed')) throw new Error(`This browser cannot show the app: ${e.message}`);
    });
    for (const name of PERMISSIONS) pipe.tell('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
  };
  await Promise.race([setUp(), failed]);
  const { userAgent } = await pipe.send('Browser.getVersion');
  return { pipe, process: child, manifestId, origin, userAgent };
}
