// An app window: one page of the UI in a window without browser controls.
import type { AppWindow, LoadError, Rect, WindowOptions } from '../platform.js';
import { PageBridge, type ChannelTable } from './bridge.js';
import type { Browser } from './browser.js';
import type { Session } from './pipe.js';
import { Signal, allAgree, within } from '../../system/signal.js';

/** Takes the messages of <qv-view>. */
export type ViewCall = (from: ChromiumWindow, channel: string, args: unknown[]) => Promise<unknown>;

export class ChromiumWindow implements AppWindow {
  static #lastId = 0;
  readonly id = ++ChromiumWindow.#lastId;
  readonly bridge: PageBridge;
  closed = false;
  /** Once known, the browser has taken in everything that the constructor asked for. */
  readonly windowId: Promise<number>;
  #normal: Rect = { x: 0, y: 0, width: 0, height: 0 };
  #asks = true;
  #reloading = false;
  #closing = new Signal<[], boolean | Promise<boolean>>();
  #closed = new Signal();
  #moved = new Signal();
  #link = new Signal<[string]>();
  #crashed = new Signal<[string, number]>();
  #failed = new Signal<[LoadError]>();
  onClosing = this.#closing.on;
  onClosed = this.#closed.on;
  onBoundsChanged = this.#moved.on;
  onLink = this.#link.on;
  onCrashed = this.#crashed.on;
  onLoadFailed = this.#failed.on;

  /** `options` is null for a pop-up of an embedded page. */
  constructor(
    readonly browser: Browser,
    readonly targetId: string,
    readonly page: Session,
    readonly options: WindowOptions | null,
    channels: ChannelTable,
    viewCall: ViewCall,
  ) {
    const { pipe, origin } = browser;
    this.bridge = new PageBridge(page, targetId, origin, options?.bridge ?? null, (channel, args, own) => {
      if (!own) return channels.call(channel, this, args);
      if (channel === 'moved') return this.#noteBounds();
      if (channel === 'link') return Promise.resolve(void this.#link.emit(String(args[0])));
      return viewCall(this, channel, args);
    });
    const off = [
      pipe.on('Target.targetDestroyed', p => {
        if (p.targetId !== targetId) return;
        for (const f of off) f();
        this.closed = true;
        this.#closed.emit();
      }),
      pipe.on('Target.targetCrashed', p => {
        if (p.targetId === targetId) this.#crashed.emit(p.status, p.errorCode);
      }),
    ];
    let address = origin;
    page.on('Page.frameStartedNavigating', p => {
      if (p.frameId !== targetId) return;
      this.#reloading = true;
      address = p.url;
    });
    page.on('Page.frameNavigated', p => {
      if (!p.frame.parentId) this.#reloading = false;
    });
    page.on('Page.javascriptDialogOpening', p => void this.#answerDialog(p.type));
    // The browser asks before closing only a page that was used; this counts as use.
    page.on('Page.loadEventFired', () =>
      page.tell('Runtime.evaluate', {
        expression: `void window.setResizable?.(${options?.resizable !== false})`,
        userGesture: true,
      }),
    );
    page.on('Network.loadingFailed', p => {
      if (p.type !== 'Document') return;
      this.#failed.emit({ name: p.errorText.replace('net::', ''), aborted: p.canceled === true, url: address, mainFrame: true });
    });
    page.tell('Page.enable');
    page.tell('Network.enable');
    // A pop-up keeps the script context of its empty start page; were it made now, <controlledframe> would be missing.
    if (options) this.bridge.install();
    this.windowId = pipe.send('Browser.getWindowForTarget', { targetId }).then(w => w.windowId);
    this.windowId.catch(() => {});
  }

  async push(channel: string, payload: unknown): Promise<void> {
    await this.bridge.send({ push: channel, payload });
  }

  async #bounds() {
    return (await this.browser.pipe.send('Browser.getWindowBounds', { windowId: await this.windowId })).bounds;
  }
  async #setBounds(bounds: {
    left?: number;
    top?: number;
    width?: number;
    height?: number;
    windowState?: 'normal' | 'minimized' | 'maximized';
  }) {
    await this.browser.pipe.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
  }

  async #noteBounds(): Promise<void> {
    const known = await this.state().catch(() => null); // or it is closing
    if (known) this.#moved.emit();
  }

  async state() {
    const b = await this.#bounds();
    if (b.windowState === 'normal') this.#normal = { x: b.left!, y: b.top!, width: b.width!, height: b.height! };
    return { bounds: this.#normal, maximized: b.windowState === 'maximized', minimized: b.windowState === 'minimized' };
  }

  async setBounds(b: Partial<Rect>): Promise<void> {
    await this.#setBounds({
      ...(b.x !== undefined && { left: b.x }),
      ...(b.y !== undefined && { top: b.y }),
      ...(b.width && { width: b.width }),
      ...(b.height && { height: b.height }),
    });
  }

  async focus(): Promise<void> {
    if ((await this.state()).minimized) await this.restore();
    await this.browser.pipe.send('Target.activateTarget', { targetId: this.targetId });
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

  async capture(): Promise<Uint8Array | null> {
    const shot = await within(
      3000,
      this.page.send('Page.captureScreenshot').catch(() => null),
      null,
    );
    return shot && Buffer.from(shot.data, 'base64');
  }

  async reload(): Promise<void> {
    await this.page.send('Page.reload');
  }

  async close(): Promise<void> {
    if (await allAgree(this.#closing)) await this.destroy();
  }

  async destroy(): Promise<void> {
    if (this.closed) return;
    this.#asks = false;
    const gone = new Promise<void>(r => this.#closed.on(r));
    this.browser.pipe.tell('Target.closeTarget', { targetId: this.targetId });
    await gone;
  }

  async #answerDialog(type: string): Promise<void> {
    const free = !this.#asks || this.#reloading;
    const accept = type === 'beforeunload' ? free || (await allAgree(this.#closing)) : type === 'alert';
    this.page.tell('Page.handleJavaScriptDialog', { accept });
  }
}
