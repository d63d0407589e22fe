import { join, resolve } from 'node:path';
import { watchClock } from '../../contract/watch-clock.js';
import type { App } from '../platform.js';
import { ChannelTable } from './page-channels.js';
import { startBrowser, type Browser } from './browser.js';
import type { Launcher } from './desktop.js';
import { desktop } from './this-desktop.js';
import { defaultDataDir } from './data-dir.js';
import { createDialogs } from './dialogs.js';
import { Downloads } from './downloads.js';
import { createEnding } from './ending.js';
import { lockInstance } from './instance.js';
import { DialogWindows } from './dialog-windows.js';
import { answerRoutes, type Routes } from './routes.js';
import { needsDarkToolkit, readLastTheme } from './last-theme.js';
import { noteThisComputer, otherComputer } from './other-computer.js';
import { removeRetired } from './retired.js';
import { createSecrets } from './secrets.js';
import { CANNOT_EMBED, openElsewhere } from './start-failure.js';
import { Signal, allAgree } from '../../system/signal.js';
import { removeHalfWritten } from '../../system/write-file.js';
import { ChromiumSystem } from './system.js';
import { serveUi } from './ui-server.js';
import { ChromiumViews } from './views.js';
import { leaveRoomForButtons } from './window-buttons.js';
import { ChromiumWindows } from './windows.js';

export interface AppOptions {
  name: string;
  /** The folder of the built pages, or the address of a development server for them. */
  ui: string | URL;
  dataDir?: string;
  launcher?: Launcher;
  /** The windows are not shown, for a machine without a desktop. */
  headless?: boolean;
}

export function createApp({ name, ui, launcher, headless = false, dataDir: chosenDir }: AppOptions): App {
  const dataDir = resolve(chosenDir ?? defaultDataDir(name));
  const channels = new ChannelTable();
  const second = new Signal<[string[]]>();
  const early: string[][] = [];
  const windowsClosed = new Signal();
  const beforeQuit = new Signal<[], boolean | Promise<boolean>>();
  const willQuit = new Signal<[], Promise<void>>();
  const woke = new Signal();
  const pageGone = new Signal<Parameters<Parameters<App['onPageGone']>[0]>>();
  const childGone = new Signal<Parameters<Parameters<App['onChildGone']>[0]>>();
  const unresponsive = new Signal<[string]>();
  const routes: Routes = { answers: new Map(), scripts: new Map(), asked: new Map() };
  let browser: Browser | undefined;

  const removeSignedOutStores = () => removeRetired(join(dataDir, 'cookies'), join(dataDir, 'browser'));

  /** Asks in a message box of the desktop, since there may be no browser. Null where the desktop has none. */
  async function ask(message: string, buttons: string[], defaultId = 0): Promise<number | null> {
    if (headless) return null;
    const answers = { buttons, defaultId, cancelId: buttons.length - 1 };
    return desktop.message({ title: name, kind: 'error', message, ...answers }, false);
  }

  /** Like `ask`, but shows a notification where there are no message boxes. */
  async function askOrNotify(message: string, buttons: string[]): Promise<number | null> {
    const pressed = await ask(message, buttons);
    if (pressed === null && !headless)
      await desktop.notify({ title: name, body: message, ...(launcher && { icon: launcher.icon }) });
    return pressed;
  }

  /** Asks the user if the app seems to run on another computer. It may have crashed there, as in a power cut. */
  async function mayStartHere(): Promise<boolean> {
    const other = otherComputer(dataDir);
    if (!other) return true;
    const pressed = await ask(openElsewhere(other.name), ['Open here', 'Quit'], 1);
    if (pressed === null) throw new Error(`${openElsewhere(other.name)} Then delete ${other.file} and start again.`);
    return pressed === 0;
  }

  const ending = createEnding({ willQuit, removeSignedOutStores, askOrNotify, startAgain: () => app.startAgain() });

  const app: App = {
    dataDir,
    logDir: join(dataDir, 'logs'),
    async start(meanwhile) {
      const takeOver = (argv: string[]) => {
        if (ending.yieldsToNewStart()) return false;
        if (second.size) second.emit(argv);
        else early.push(argv);
        return true;
      };
      if (!(await lockInstance(dataDir, process.argv.slice(2), takeOver, mayStartHere))) return null;
      noteThisComputer(dataDir);
      let windows: ChromiumWindows | undefined;
      const uiPort = await serveUi(ui, async () => windows?.ready, routes.asked);
      await Promise.all([removeSignedOutStores(), removeHalfWritten(dataDir)]);
      const themeFile = join(dataDir, 'theme.json');
      const lastTheme = readLastTheme(themeFile);
      const loadCookieStores = () => import('./cookie-stores.js');
      let buttons: ReturnType<typeof desktop.windowButtons>;
      let firstPage: Promise<string> | undefined;
      function onLaunched(): void {
        buttons = desktop.windowButtons();
        void loadCookieStores();
        firstPage = meanwhile?.();
        const wake = () => void woke.emit();
        void desktop.watchSleep(wake).then(told => told || watchClock(wake));
      }
      browser = await startBrowser({ name, dataDir, uiPort, headless, darkToolkit: needsDarkToolkit(lastTheme), onLaunched });
      const { pipe } = browser;
      browser.gpuGone.on(exitCode => void childGone.emit({ type: 'GPU', reason: 'crashed', exitCode }));
      ending.watch(browser, (exitCode, signal) => childGone.emit({ type: 'browser', reason: signal ?? 'exited', exitCode }));

      const dialogs = createDialogs(new DialogWindows(channels, options => windows!.open(options)));
      const activeWindow = () => windows!.all().find(window => window.focused);
      const downloads = new Downloads(pipe, join(browser.profile, 'downloads'), dialogs, activeWindow, ending.hasBegun);
      const { ChromiumCookieStores } = await loadCookieStores();
      const cookieStores = new ChromiumCookieStores(join(dataDir, 'cookies'), downloads, browser.userAgent);
      ending.saveFirst(() => cookieStores.flush());
      const views = new ChromiumViews(browser, cookieStores, dialogs);
      windows = views.windows = new ChromiumWindows(browser, channels, async (from, channel, args) => {
        if (channel === 'dark') system.noteDark(args[0] === true);
        else if (channel === 'cannotEmbed') {
          await app.sayWhyNotStarted(CANNOT_EMBED);
          await ending.end(1);
        } else if (channel === 'notice') system.noticeClicked(Number(args[0]));
        else return views.handle(from, channel, args);
      });
      const room = await buttons!;
      const pages = () => [...windows.all(), ...views.all()].map(shown => shown.page);
      const system = new ChromiumSystem(windows, pages, themeFile, lastTheme);
      windows.opening.on(window => {
        void system.paint(window.page);
        leaveRoomForButtons(window.page, room);
        answerRoutes(window.page, window.browser.origin, routes);
        window.page.on('Page.downloadWillBegin', event => downloads.fromPage(event.guid, event.suggestedFilename));
      });
      views.opening.on(view => void system.paint(view.page));
      windows.allClosed.on(() => {
        if (!ending.hasBegun()) windowsClosed.emit();
      });
      windows.unresponsive.on(url => void unresponsive.emit(url));
      pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        const window = windows.ofTarget(targetId);
        const view = views.ofTarget(targetId);
        if (view?.targetId === targetId) view.crashed();
        window?.endPage();
        const page = window ?? view;
        if (page)
          pageGone.emit({ window, url: page.url, reason: status === 'normal' ? 'clean-exit' : status, exitCode: errorCode });
      });
      const [page] = await Promise.all([firstPage, downloads.start(), cookieStores.start()]);
      if (page) windows.openAhead(page, () => void ending.end(0));
      if (launcher) desktop.nameWindows(browser.appId, launcher).catch(() => {}); // the windows would only lack their icon
      return { app, channels, windows, views, cookieStores, dialogs, system, secrets: createSecrets(name) };
    },
    async sayWhyNotStarted(message) {
      if (ending.hasBegun()) return; // the app is ending on purpose
      console.error(message);
      if (!process.stderr.isTTY) await askOrNotify(message, ['Quit']);
    },
    startAgain: () => {},
    serve: (path, answer) => void routes.answers.set(path, answer),
    serveScript: (path, write) => void routes.scripts.set(path, write),
    onSecondInstance(listener) {
      const off = second.on(listener);
      for (const argv of early.splice(0)) listener(argv);
      return off;
    },
    onWindowsClosed: windowsClosed.on,
    onBeforeQuit: mayQuit =>
      beforeQuit.on(async () => {
        try {
          return await mayQuit();
        } catch (e) {
          console.error('[app] could not ask before quitting', e);
          return true; // otherwise the app could never end
        }
      }),
    onWillQuit: f => willQuit.on(async () => f()),
    onWake: woke.on,
    onPageGone: pageGone.on,
    onChildGone: childGone.on,
    onUnresponsive: unresponsive.on,
    async quit({ force = false, failed = false } = {}) {
      if (force || (await allAgree(beforeQuit))) await ending.end(failed ? 1 : 0);
    },
  };
  return app;
}
