import { homedir } from 'node:os';
import { join } from 'node:path';
import type { App, Platform } from '../platform.js';
import { ChannelTable } from './bridge.js';
import { startBrowser, type Browser } from './browser.js';
import { dialogs } from './dialogs.js';
import { Downloads } from './downloads.js';
import { lockInstance } from './instance.js';
import { answerRoutes, type Routes } from './routes.js';
import { SecretBox } from './secrets.js';
import { ChromiumSessions } from './sessions.js';
import { Signal, allAgree } from '../../system/signal.js';
import { Desktop } from './system.js';
import { serveUi, type UiSource } from './ui-server.js';
import { ChromiumViews } from './views.js';
import { ChromiumWindows } from './windows.js';

export interface PlatformOptions {
  name: string;
  ui: UiSource;
  dataDir?: string;
  /** Windows that exist but aren't shown, for a machine without a desktop. */
  headless?: boolean;
}

function defaultDataDir(name: string): string {
  const home = homedir();
  if (process.platform === 'darwin') return join(home, 'Library/Application Support', name);
  if (process.platform === 'win32') return join(process.env['APPDATA'] ?? join(home, 'AppData/Roaming'), name);
  return join(process.env['XDG_CONFIG_HOME'] ?? join(home, '.config'), name.toLowerCase());
}

/** Everything but `app` and `channels` may be used once `app.start()` has answered true. */
export function createPlatform(o: PlatformOptions): Platform {
  const dataDir = o.dataDir ?? defaultDataDir(o.name);
  const channels = new ChannelTable();
  const second = new Signal<[string[]]>();
  const early: string[][] = [];
  const windowsClosed = new Signal();
  const beforeQuit = new Signal<[], boolean | Promise<boolean>>();
  const willQuit = new Signal<[], void | Promise<void>>();
  let browser: Browser | undefined;
  const routes: Routes = new Map();
  let quitting = false;

  const app: App = {
    dataDir,
    async start() {
      if (
        !(await lockInstance(dataDir, process.argv.slice(2), argv => void (second.size ? second.emit(argv) : early.push(argv))))
      )
        return false;
      let windows: ChromiumWindows | undefined;
      const uiPort = await serveUi(o.ui, async () => windows?.ready);
      browser = await startBrowser({ name: o.name, dataDir, uiPort, headless: o.headless ?? false });
      const { pipe } = browser;
      browser.process.once('exit', () => process.exit(quitting ? 0 : 1));
      for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void app.quit({ force: true }));
      const { userAgent } = await pipe.send('Browser.getVersion');

      const downloads = new Downloads(pipe, join(dataDir, 'downloads'), dialogs);
      const sessions = new ChromiumSessions(join(dataDir, 'cookies'), downloads, userAgent);
      const views = new ChromiumViews(browser, sessions, dialogs);
      windows = new ChromiumWindows(browser, channels, views.handle);
      views.windows = windows;
      windows.opening.on(w => answerRoutes(w.page, w.browser.origin, routes));
      windows.allClosed.on(() => {
        if (!quitting) windowsClosed.emit();
      });
      await Promise.all([downloads.start(), sessions.start()]);
      Object.assign(platform, { windows, views, sessions, system: new Desktop(windows) });
      return true;
    },
    serve: (path, f) => void routes.set(path, f),
    onSecondInstance(f) {
      const off = second.on(f);
      for (const argv of early.splice(0)) f(argv);
      return off;
    },
    onWindowsClosed: windowsClosed.on,
    onBeforeQuit: beforeQuit.on,
    onWillQuit: willQuit.on,
    async quit({ force = false } = {}) {
      if (quitting || (!force && !(await allAgree(beforeQuit)))) return;
      quitting = true;
      await Promise.allSettled(willQuit.emit());
      await platform.sessions?.flush();
      browser?.pipe.tell('Browser.close'); // its end is ours
      setTimeout(() => process.exit(0), browser ? 5000 : 0);
    },
  };
  const platform = { app, channels, dialogs, secrets: new SecretBox(o.name, dataDir) } as unknown as Platform & {
    sessions?: ChromiumSessions;
  };
  return platform;
}
