import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { OPEN_TO_PAGES } from './pages.js';

const PROGRAM = fileURLToPath(new URL('../app/main/index.js', import.meta.url));

/** Without a display the app still runs, in windows that nobody sees. */
export const hasDisplay = process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);

/** The scripted model is also a proxy, and the HTTP client warns that its support for proxies is experimental. */
const NO_PROXY_WARNING = '--disable-warning=UNDICI-EHPA';
const SWITCHES = ['--no-desktop-entry', '--no-keyring', ...(hasDisplay ? [] : ['--headless'])];

/**
 * Starts the built app, which leaves the desktop's menus and keyring alone. `env` is its whole environment.
 * Only errors of its output are shown, unless `stdio` says otherwise.
 */
export const launchApp = (
  dataDir: string,
  env: NodeJS.ProcessEnv = process.env,
  stdio: StdioOptions = ['ignore', 'ignore', 'inherit'],
): ChildProcess =>
  spawn(process.execPath, [NO_PROXY_WARNING, PROGRAM, `--user-data-dir=${dataDir}`, ...SWITCHES], { stdio, env });

const DESKTOP_VARIABLES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY', 'XDG_RUNTIME_DIR', 'QV_BROWSER', 'QV_BROWSER_ARGS'];

/** What the app needs to show its windows, and none of the user's own agent tools, sessions or configuration. */
export const cleanEnvironment = (home: string): NodeJS.ProcessEnv => ({
  ...Object.fromEntries(DESKTOP_VARIABLES.map(name => [name, process.env[name]])),
  HOME: home,
  PATH: '/usr/bin:/bin',
});

/** Like `launchApp`, but `AppPages` can connect to it, and so can every account of this computer. Only for measuring and for pictures. */
export const startApp: typeof launchApp = (dataDir, env = process.env, stdio) =>
  launchApp(dataDir, { ...env, QV_BROWSER_ARGS: `${env['QV_BROWSER_ARGS'] ?? ''} ${OPEN_TO_PAGES}` }, stdio);
