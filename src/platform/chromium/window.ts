// An app window: one page of the UI in a window without browser controls.
import type { Protocol } from 'devtools-protocol';
import type { AppWindow, EditCommand, LoadError, MenuContext, MenuLine, Rect, WindowOptions, ZoomStep } from '../platform.js';
import { PageChannels, type ChannelTable } from './page-channels.js';
import type { Browser } from './browser.js';
import { desktop } from './this-desktop.js';
import { listenToPage, zoomOf } from './listen.js';
import { menuScript } from './menu.js';
import { PageLoads } from './page-loads.js';
import type { PageConnection } from './pipe.js';
import { Signal, allAgree, next, sleep, within } from '../../system/signal.js';

/** The browser's own menu and shortcut for a reload have to do what the app's shortcut does. */
const RELOAD_KEY = 'Ctrl+R';
/** The modifier keys as the protocol numbers them. */
const [CONTROL, COMMAND] = [2, 4];
/** Only the browser itself can zoom a page, when it gets one of these keys with Ctrl. */
const ZOOM_KEYS: Record<ZoomStep, [key: string, code: string, keyCode: number]> = {
  in: ['+', 'Equal', 187],
  out: ['-', 'Minus', 189],
  actual: ['0', 'Digit0', 48],
};
const rectOf = (bounds: Protocol.Browser.Bounds): Rect => ({
  x: bounds.left!,
  y: bounds.top!,
  width: bounds.width!,
  height: bounds.height!,
});
/** Longer than it takes to maximise a window. */
const LASTING_MS = 500;
/** A window that has not moved for this long has been released by the user. */
const SETTLED_MS = 150;
/** The longest wait for the focus, which the desktop may refuse. */
const FOCUS_MS = 500;

/** Handles messages of our own script in the page. */
export type ScriptCall = (from: ChromiumWindow, channel: string, args: unknown[]) => Promise<unknown>;

/** Sends a key press that means only this command, to the frame that has the focus. In this way even pasting works. */
export async function edit(page: PageConnection, command: EditCommand): Promise<void> {
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
}

export class ChromiumWindow implements AppWindow {
  static #lastId = 0;
  readonly id = ++ChromiumWindow.#lastId;
  readonly bridge: PageChannels;
  closed = false;
  readonly url: string;
  readonly #loads: PageLoads;
  /** Once this resolves, the browser has received everything that the constructor has sent. */
  readonly windowId: Promise<number>;
  /** The frames that have the focus, in this page or an embedded one, each with the page that it belongs to. */
  readonly #focused = new Map<PageConnection, PageConnection>();
  /** The page that had the focus before the menu opened. */
  #edited: PageConnection;
  #gotFocus = new Signal();
  #normal: Rect = { x: 0, y: 0, width: 0, height: 0 };
  #openedMaximized = false;
  #settled: NodeJS.Timeout | undefined;
  #percent: number | null = null;
  #asks = true;
  #closing = new Signal<[], boolean | Promise<boolean>>();
  #closed = new Signal();
  #moved = new Signal();
  readonly #pageEnded = new Signal();
  /** An address that the page wanted to open, here or in a new window. */
  readonly link = new Signal<[string]>();
  #failed = new Signal<[LoadError]>();
  #menu = new Signal<[MenuContext]>();
  /** A keyboard shortcut that no page has used, neither this one nor those embedded in it. */
  readonly pressed = new Signal<[string]>();
  onClosing = this.#closing.on;
  onClosed = this.#closed.on;
  onPageEnded = this.#pageEnded.on;
  onBoundsChanged = this.#moved.on;
  onLink = this.link.on;
  onLoadFailed = this.#failed.on;
  onContextMenu = this.#menu.on;
  replaceWord: AppWindow['replaceWord'] = () => Promise.resolve();
  /** Resolves when pushes reach the page, when it could not be loaded, or when the window has closed. */
  readonly ready: Promise<unknown>;
  #handedOver = new Signal();
  /** Messages of the page wait for this, until the caller of `open` has the window. */
  readonly #owned = next(this.#handedOver);

  constructor(
    readonly browser: Browser,
    readonly targetId: string,
    readonly page: PageConnection,
    readonly options: WindowOptions,
    channels: ChannelTable,
    scriptCall: ScriptCall,
  ) {
    const { pipe, origin } = browser;
    this.#edited = page;
    this.url = origin + options.page;
    this.bridge = new PageChannels(page, targetId, origin, options.bridge ?? null, async (channel, args, own) => {
      if (!own) {
        await this.#owned;
        return channels.call(channel, this, args);
      }
      if (channel === 'moved') return this.#noteBounds();
      if (channel === 'link') return void this.link.emit(String(args[0]));
      return scriptCall(this, channel, args);
    });
    this.#loads = new PageLoads(page, targetId, this.url);
    this.ready = Promise.race([this.bridge.reached, next(this.#loads.failed), next(this.#closed)]);
    const off = pipe.on('Target.targetDestroyed', event => {
      if (event.targetId !== targetId) return;
      off();
      clearTimeout(this.#settled);
      this.closed = true;
      this.#focused.clear();
      this.endPage();
      this.#closed.emit();
    });
    this.#loads.loaded.on(() => {
      this.endPage();
      this.#loads.hasPage = true;
      // Before closing, the browser asks only a page that the user has used. This counts as use.
      page.sendAndForget('Runtime.evaluate', { expression: '0', userGesture: true });
    });
    this.#loads.failed.on(async failure => {
      await this.#owned;
      if (this.#asks) this.#failed.emit(failure);
    });
    page.on('Page.javascriptDialogOpening', event => this.#answerDialog(event.type));
    page.sendAndForget('Page.enable');
    page.sendAndForget('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }); // only failed requests matter, not the responses
    const locale = desktop.dateLocale();
    if (locale) page.sendAndForget('Emulation.setLocaleOverride', { locale });
    this.bridge.install();
    this.#listen();
    this.windowId = pipe.send('Browser.getWindowForTarget', { targetId }).then(found => found.windowId);
    this.windowId.catch(() => {});
  }

  #listen(): void {
    listenToPage(
      this.page,
      { x: 0, y: 0 },
      {
        press: key => void this.pressed.emit(key),
        focus: has => this.noteFocus(this.page, has),
        menu: (context, replace) => {
          this.replaceWord = replace;
          this.#menu.emit({ ...context, image: '' });
        },
        fullscreen: () => {},
      },
    ).catch(() => {}); // the window was closed at once
  }

  /** Returns the window to the caller of `open`. The page's messages wait for the next turn of the event loop, when it has that. */
  handOver(): this {
    setImmediate(() => this.#handedOver.emit());
    return this;
  }

  /** Reports the end of each page once, even if a crash is followed by a reload. */
  endPage(): void {
    if (!this.#loads.hasPage) return;
    this.#loads.hasPage = false;
    this.#pageEnded.emit();
  }

  get focused(): boolean {
    return this.#focused.size > 0;
  }

  noteFocus(frame: PageConnection, has: boolean, page = frame): void {
    if (!has) return void this.#focused.delete(frame);
    this.#focused.set(frame, page);
    this.#gotFocus.emit();
  }

  /** `at` is a point in the page that has the focus, embedded or not; null for the window's own menu. */
  async showMenu(menu: MenuLine[], at: { x: number; y: number } | null): Promise<void> {
    const focused = [...this.#focused.values()][0] ?? this.page;
    const zoom = await zoomOf(this.page);
    const point = at && { x: at.x / zoom, y: at.y / zoom };
    const expression = `(${menuScript.toString()})(${JSON.stringify(menu)}, ${JSON.stringify(point)}, ${process.platform === 'darwin'})`;
    const chosen = await this.page.evaluate(expression, false).catch(() => null); // the page has gone, and its menu with it
    const [last, ...outer] = ((chosen ?? []) as number[]).toReversed();
    if (last === undefined) return;
    this.#edited = focused;
    const lines = outer.reduceRight((lines, i) => lines[i]!.menu!, menu);
    await lines[last]!.click?.();
  }

  edit(command: EditCommand): Promise<void> {
    return edit(this.#edited, command);
  }

  async push(channel: string, payload: unknown): Promise<void> {
    await this.bridge.send({ push: channel, payload });
  }

  async #bounds() {
    return (await this.browser.pipe.send('Browser.getWindowBounds', { windowId: await this.windowId })).bounds;
  }
  async #setBounds(bounds: Protocol.Browser.Bounds) {
    await this.browser.pipe.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
  }

  #noteBounds(): void {
    clearTimeout(this.#settled);
    this.#settled = setTimeout(async () => {
      if (this.closed) return;
      this.#moved.emit();
      await this.#growBack().catch(() => {});
      await this.#noteNormal().catch(() => {});
    }, SETTLED_MS);
  }

  /** Remembers the window's normal bounds, if they last: while it is being maximised, the browser reports its new size as normal. */
  async #noteNormal(): Promise<void> {
    const before = await this.#bounds();
    await sleep(LASTING_MS);
    const after = await this.#bounds();
    if (after.windowState !== 'normal' || JSON.stringify(after) !== JSON.stringify(before)) return;
    if (!this.#openedMaximized) this.#normal = rectOf(after);
    else if (JSON.stringify(rectOf(after)) !== JSON.stringify(this.#normal)) await this.setBounds(this.#normal);
    this.#openedMaximized = false;
  }

  /** If the browser has opened the window maximised, the desktop knows no other size. It gets ours when it is restored. */
  openMaximized(): Promise<void> {
    this.#openedMaximized = true;
    return this.maximize();
  }

  /** Enlarges a window that the user has made too small, since the browser supports no minimum size. */
  async #growBack(): Promise<void> {
    const least = this.options.minSize;
    const { bounds, maximized, minimized } = await this.state();
    if (!least || maximized || minimized || (bounds.width >= least.width && bounds.height >= least.height)) return;
    await this.setBounds({ width: Math.max(bounds.width, least.width), height: Math.max(bounds.height, least.height) });
  }

  async state() {
    const present = await this.#bounds();
    const bounds = present.windowState === 'normal' ? rectOf(present) : this.#normal;
    return { bounds, maximized: present.windowState === 'maximized', minimized: present.windowState === 'minimized' };
  }

  async setBounds(wanted: Partial<Rect>): Promise<void> {
    this.#normal = { ...this.#normal, ...wanted };
    const place = () =>
      this.#setBounds({
        ...(wanted.x !== undefined && { left: wanted.x }),
        ...(wanted.y !== undefined && { top: wanted.y }),
        ...(wanted.width && { width: wanted.width }),
        ...(wanted.height && { height: wanted.height }),
      });
    // The browser restores its windows by itself, and may have opened this one maximised, in which case its size cannot be set.
    await place().catch(() => this.restore().then(place));
  }

  async focus(): Promise<void> {
    if ((await this.state()).minimized) await this.restore();
    await this.browser.pipe.send('Target.activateTarget', { targetId: this.targetId });
    if (!this.focused) await within(FOCUS_MS, next(this.#gotFocus), null);
  }

  minimize() {
    return this.#setBounds({ windowState: 'minimized' });
  }
  maximize() {
    return this.#setBounds({ windowState: 'maximized' });
  }
  restore() {
    return this.#setBounds({ windowState: 'normal' });
  }

  setProgress(done: number | null): void {
    const percent = done === null ? null : Math.round(Math.min(Math.max(done, 0), 1) * 100);
    if (percent === this.#percent) return;
    this.#percent = percent;
    void this.bridge.send({ progress: percent });
    desktop.showProgress(percent === null ? null : percent / 100);
  }

  reload({ fresh = false } = {}): Promise<void> {
    return this.#loads.reload(fresh);
  }

  async zoom(step: ZoomStep): Promise<void> {
    const [key, code, keyCode] = ZOOM_KEYS[step];
    await this.page.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      modifiers: process.platform === 'darwin' ? COMMAND : CONTROL,
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      nativeVirtualKeyCode: keyCode, // without it, the page would get the key
    });
  }

  async toggleFullScreen(): Promise<void> {
    const full = (await this.#bounds()).windowState === 'fullscreen';
    await this.#setBounds({ windowState: full ? 'normal' : 'fullscreen' });
  }

  async toggleDevTools(): Promise<void> {
    const { pipe } = this.browser;
    const { targetId: open } = await pipe.send('Target.getDevToolsTarget', { targetId: this.targetId });
    if (open) await pipe.send('Target.closeTarget', { targetId: open });
    else await pipe.send('Target.openDevTools', { targetId: this.targetId });
  }

  async close(): Promise<void> {
    if (await allAgree(this.#closing)) await this.destroy();
  }

  async destroy(): Promise<void> {
    if (this.closed) return;
    this.#asks = false;
    const gone = next(this.#closed);
    this.browser.pipe.sendAndForget('Target.closeTarget', { targetId: this.targetId });
    await gone;
  }

  /** The page is blocked until its dialog is answered. So it gets an answer at once, and the user is asked afterwards. */
  #answerDialog(type: string): void {
    const { page } = this;
    const isLeaving = type === 'beforeunload';
    const accept = isLeaving ? !this.#asks || this.#loads.isOwn : type === 'alert';
    const { target } = this.#loads;
    page.sendAndForget('Page.handleJavaScriptDialog', { accept });
    if (!isLeaving || accept) return;
    const off = page.on('Page.javascriptDialogClosed', () => {
      off();
      this.#insteadOfLeaving(target);
    });
  }

  /** `target` is the address to which the browser would have taken the page; null if it would have closed the window. */
  #insteadOfLeaving(target: string | null): void {
    if (target === null) void this.close();
    else if (this.#loads.isHome(target)) this.pressed.emit(RELOAD_KEY);
    else this.link.emit(target);
  }
}
