import type { MenuLine, Rect, WindowOptions, Windows } from '../platform.js';
import type { ChannelTable } from './page-channels.js';
import type { Browser } from './browser.js';
import { findItem } from './menu.js';
import { NO_WINDOW } from './start-failure.js';
import { Signal, within } from '../../system/signal.js';
import { ChromiumWindow, type ScriptCall } from './window.js';

interface Opening {
  options: Promise<WindowOptions>;
  made(window: Promise<ChromiumWindow>): void;
}
/** A window that opens before the app has called `open`. */
interface Ahead {
  opened: Promise<ChromiumWindow>;
  callFor(options: WindowOptions): void;
  /** Called when the user closes the window before then, as nobody else would notice. */
  onClosed(): void;
}

/** How often each page is checked, and how long it may take to respond. */
const PING_EVERY_MS = 10_000;
const PING_LIMIT_MS = 5000;
/** A window that has not opened after this time never will, even on a busy machine. */
const OPEN_MS = 90_000;
/** The longest time for which a page is held back while its window gets its bridge. */
const BRIDGE_MS = 20_000;

export class ChromiumWindows implements Windows {
  readonly allClosed = new Signal();
  readonly unresponsive = new Signal<[string]>();
  /** Emitted before the page of a new window runs. */
  readonly opening = new Signal<[ChromiumWindow]>();
  onOpening = this.opening.on;
  /** Our server sends no page before this resolves, so that the bridge exists before the page's first script runs. */
  ready: Promise<unknown> = Promise.resolve();
  menu: Windows['menu'] = () => [];
  #open = new Map<string, ChromiumWindow>();
  #next: Opening | null = null;
  #ahead: Ahead | null = null;
  /** New windows of the browser whose address is not known yet, each with the window of ours that may have opened it. */
  #unknown = new Map<string, ChromiumWindow | undefined>();
  #turn: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly browser: Browser,
    private readonly channels: ChannelTable,
    private readonly scriptCall: ScriptCall,
  ) {
    browser.pipe.on('Target.targetCreated', ({ targetInfo: target }) => {
      if (target.type !== 'page') return; // the developer tools and the print dialog become a "page" only later, and may stay
      this.#unknown.set(
        target.targetId,
        this.#open.get(target.openerId ?? '') ?? this.all().find(window => window.focused) ?? this.all()[0],
      );
      this.#meet(target);
    });
    browser.pipe.on('Target.targetInfoChanged', ({ targetInfo }) => this.#meet(targetInfo));
  }

  /** Closes a window that the app has not opened, such as one for a link in a PDF. Its address counts as a link of our page. */
  #meet({ targetId, url }: { targetId: string; url: string }): void {
    if (!this.#unknown.has(targetId) || url === '' || url === 'about:blank') return;
    const from = this.#unknown.get(targetId);
    this.#unknown.delete(targetId);
    const opening = this.#next;
    if (opening && url.startsWith(this.browser.origin)) {
      this.#next = null;
      return opening.made(this.#adopt(targetId, opening.options));
    }
    this.browser.pipe.sendAndForget('Target.closeTarget', { targetId });
    from?.link.emit(url);
  }

  all = () => [...this.#open.values()];
  ofTarget = (targetId: string) => this.#open.get(targetId) ?? null;

  async workAreas(): Promise<Rect[]> {
    const { screenInfos } = await this.browser.pipe.send('Emulation.getScreenInfos');
    return screenInfos.map(info => ({ x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight }));
  }

  /** Begins to open this page, for the first call of `open`. */
  openAhead(page: string, onClosed: () => void): void {
    let callFor!: Ahead['callFor'];
    const known = new Promise<WindowOptions>(resolve => {
      callFor = resolve;
    });
    this.#ahead = { opened: this.#openPage(page, known), callFor, onClosed };
    this.#ahead.opened.catch(() => {}); // the call of `open` gets the error
  }

  open = (options: WindowOptions): Promise<ChromiumWindow> => {
    const ahead = this.#ahead;
    this.#ahead = null;
    ahead?.callFor(options);
    return ahead?.opened ?? this.#openPage(options.page, Promise.resolve(options));
  };

  /** Opens windows one at a time, since a new page does not say which call it belongs to. */
  #openPage(page: string, known: Promise<WindowOptions>): Promise<ChromiumWindow> {
    const opened = this.#turn.then(async () => {
      const made = new Promise<ChromiumWindow>(resolve => {
        this.#next = { options: known, made: resolve };
      });
      this.ready = known.then(() => within(BRIDGE_MS, made, null)).catch(() => {}); // if the window is closed at once, this fails below
      const { manifestId, origin, pipe } = this.browser;
      const launched = pipe.send('PWA.launch', { manifestId, url: origin + page }).then(() => made);
      const window = await within(OPEN_MS, launched, null).catch(e => {
        throw new Error(NO_WINDOW, { cause: e });
      });
      if (!window) throw new Error(NO_WINDOW);
      const { options } = window;
      const bounds = await this.#place(options);
      if (bounds) await window.setBounds(bounds);
      if (options.maximized) await window.openMaximized();
      await window.ready;
      // GNOME on Wayland ignores a size that is set too early.
      if (bounds && !options.maximized && (await window.state()).bounds.width !== bounds.width) await window.setBounds(bounds);
      return window.handOver();
    });
    this.#turn = opened.catch(() => {});
    return opened;
  }

  /** Centres a window over its parent or on the screen, unless it has a position of its own. */
  async #place({ bounds, parent }: WindowOptions): Promise<Partial<Rect> | undefined> {
    if (bounds?.x !== undefined || !bounds?.width || !bounds.height) return bounds;
    const [screen] = await this.workAreas();
    const over = parent && !parent.closed ? (await parent.state()).bounds : screen!;
    const [width, height] = [Math.min(bounds.width, screen!.width), Math.min(bounds.height, screen!.height)];
    return {
      width,
      height,
      x: Math.round(over.x + (over.width - width) / 2),
      y: Math.round(over.y + (over.height - height) / 2),
    };
  }

  async #adopt(targetId: string, known: Promise<WindowOptions>): Promise<ChromiumWindow> {
    const { pipe } = this.browser;
    const offDestroyed = pipe.on('Target.targetDestroyed', event => {
      if (event.targetId === targetId) this.#ahead?.onClosed();
    });
    const [page, options] = await Promise.all([pipe.attach(targetId), known]).finally(offDestroyed);
    const window = new ChromiumWindow(this.browser, targetId, page, options, this.channels, this.scriptCall);
    window.pressed.on(key => void this.#press(window, key).catch(e => console.error('[menu]', e)));
    this.opening.emit(window);
    this.#open.set(targetId, window);
    const pings = setInterval(() => void this.#ping(window), PING_EVERY_MS);
    const off = options.parent?.onClosed(() => void window.destroy());
    window.onClosed(() => {
      off?.();
      clearInterval(pings);
      this.#open.delete(targetId);
      if (this.#open.size === 0) this.allClosed.emit();
    });
    await window.windowId;
    return window;
  }

  async #press(window: ChromiumWindow, key: string): Promise<void> {
    const menu: MenuLine[] = this.menu(window);
    if (key === 'Alt' || key === 'F10') await window.showMenu(menu, null);
    else await findItem(menu, key)?.click?.();
  }

  /** The windows that do not respond. Each is reported only once. */
  #silent = new Set<ChromiumWindow>();
  async #ping(window: ChromiumWindow): Promise<void> {
    const { exitCode, signalCode } = this.browser.process;
    const hasEnded = exitCode !== null || signalCode !== null;
    if (hasEnded || this.#silent.has(window)) return;
    const answer = window.page.send('Runtime.evaluate', { expression: '0' }).catch(() => {}); // the page has gone or crashed
    if ((await within(PING_LIMIT_MS, answer, 'late')) !== 'late') return;
    this.#silent.add(window);
    this.unresponsive.emit(window.url);
    await answer;
    this.#silent.delete(window);
  }
}
