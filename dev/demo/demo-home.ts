// The demo's own home folder and environment. Of the user's own, the app gets only the screen.
import { existsSync } from 'node:fs';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { findBrowser } from '../../src/platform/chromium/find.js';
import { isInstalled, prepareHome, type Environment } from '../agents/tools.js';

/** What it takes to show a window on the user's desktop, and on Windows to start a program at all. */
const DESKTOP_VARIABLES =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_(RUNTIME_DIR|CURRENT_DESKTOP|SESSION_TYPE)|DBUS_SESSION_BUS_ADDRESS|G[DT]K_\w+|LANG|TZ|USER|QV_BROWSER_ARGS|SystemRoot|ComSpec|PATHEXT)$/i;
/** These are linked one by one, since their folders may hold the user's agent tools too. */
const BORROWED_PROGRAMS = ['node', 'npm', 'git', 'gh'];

async function searchPath(home: string): Promise<string> {
  const usersPath = process.env['PATH'] ?? '';
  if (process.platform === 'win32') return usersPath;
  const bin = join(home, 'bin');
  await mkdir(bin);
  for (const program of BORROWED_PROGRAMS) {
    const found = usersPath
      .split(delimiter)
      .map(folder => join(folder, program))
      .find(existsSync);
    if (found) await symlink(found, join(bin, program));
  }
  // gh asks ssh for the address behind a host's name, and ssh reads the user's own configuration whatever HOME is.
  await writeFile(join(bin, 'ssh'), '#!/bin/sh\nexec /usr/bin/ssh -F /dev/null "$@"\n', { mode: 0o755 });
  return [bin, '/usr/bin', '/bin'].join(delimiter);
}

/** The app's whole environment, with Claude Code behind the scripted model unless that cannot be installed. */
export async function prepareDemoHome(options: { home: string; modelUrl: string; trusted: string[] }): Promise<Environment> {
  const { home } = options;
  const path = await searchPath(home);
  if (!(await isInstalled('claude'))) console.log('Installing Claude Code for the demo (once, about 300 MB) ...');
  const withTools = await prepareHome(['claude'], { ...options, path }).catch(() => {
    console.log('Claude Code could not be installed, so the demo goes on without the chat and without agents.');
    return prepareHome([], { ...options, path });
  });
  await writeFile(join(home, '.bashrc'), "PS1='\\W \\$ '\n");

  const desktop = Object.entries(process.env).filter(([name]) => DESKTOP_VARIABLES.test(name));
  return {
    XAUTHORITY: join(homedir(), '.Xauthority'), // where X11 looks when the variable is not set
    ...withTools,
    ...(Object.fromEntries(desktop) as Environment),
    USERPROFILE: home,
    QV_BROWSER: findBrowser(),
  };
}
