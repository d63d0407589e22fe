import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { OPEN_TO_PAGES } from './pages.js';

const PROGRAM = fileURLToPath(new URL('../app/main/index.js', import.meta.url));

/** Without a display the app runs all the same, in windows that nobody sees. */
export const hasDisplay = process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);

/** Starts the built app without entering it in the desktop's menus. Of its output only errors are shown, unless `stdio` says otherwise. */
export const launchApp = (
  dataDir: string,
  env: NodeJS.ProcessEnv = {},
  stdio: StdioOptions = ['ignore', 'ignore', 'inherit'],
): ChildProcess =>
  spawn(process.execPath, [PROGRAM, `--user-data-dir=${dataDir}`, '--no-desktop-entry', ...(hasDisplay ? [] : ['--headless'])], {
    stdio,
    env: { ...process.env, ...env },
  });

/** The same, open to `AppPages`, and so to every account of this machine: only for measuring and for pictures. */
export const startApp: typeof launchApp = (dataDir, env, stdio) =>
  launchApp(dataDir, { ...env, QV_BROWSER_ARGS: `${process.env['QV_BROWSER_ARGS'] ?? ''} ${OPEN_TO_PAGES}` }, stdio);
