import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { OPEN_TO_PAGES } from './pages.js';

const PROGRAM = fileURLToPath(new URL('../src/main/index.js', import.meta.url));

/** Without a display the app runs all the same, in windows that nobody sees. */
export const hasDisplay = process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);

/** Starts the built app, open to `AppPages`. Of its output only errors are shown, unless `stdio` says otherwise. */
export const startApp = (
  dataDir: string,
  env: Record<string, string> = {},
  stdio: StdioOptions = ['ignore', 'ignore', 'inherit'],
): ChildProcess =>
  spawn(process.execPath, [PROGRAM, `--user-data-dir=${dataDir}`, ...(hasDisplay ? [] : ['--headless'])], {
    stdio,
    env: { ...process.env, ...env, QV_BROWSER_ARGS: `${process.env['QV_BROWSER_ARGS'] ?? ''} ${OPEN_TO_PAGES}` },
  });
