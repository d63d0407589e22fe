// One embedded page, driven through its debugging session.
import type { Protocol } from 'devtools-protocol';
import type { ViewEvents } from '../../contract/view.js';
import type { LoadError, MenuContext, View, ViewSetup } from '../platform.js';
import { listenToGuest } from './guest.js';
import { cancelBrowserKeys } from './keys.js';
import type { Session } from './pipe.js';
import type { ChromiumSession } from './sessions.js';
import { Signal, within } from '../../system/signal.js';
import type { ChromiumWindow } from './window.js';

const withoutHash = (url: string) => url.split('#', 1)[0]!;
const errorName = (text: string) => text.replace('net::', '');

export class ChromiumView implements View {
  static #lastId = 0;
  readonly id = ++ChromiumView.#lastId;
  url = '';
  title = '';
  loading = false;
  destroyed = false;
  /** The address that the app itself is loading: the guard isn't asked about it. */
  #own: string | null = null;
  #back: Protocol.Page.NavigationEntry | null = null;
  #forward: Protocol.Page.NavigationEntry | null = null;
  /** The navigation under way in the top frame. */
  #loader = '';
  /** The address that could not be loaded, while the browser shows its error page. */
  #broken: string | null = null;
  #navigated = new Signal<[string, boolean]>();
  #ready = new Signal();
  #stopped = new Signal();
  #failed = new Signal<[LoadError]>();
  #console = new Signal<[{ level: string; text: string; source: string; line: number }]>();
  #menu = new Signal<[MenuContext]>();
  #destroyed = new Signal();
  onNavigated = this.#navigated.on;
  onReady = this.#ready.on;
  onStopped = this.#stopped.on;
  onFailed = this.#failed.on;
  onConsole = this.#console.on;
  onContextMenu = this.#menu.on;
  onDestroyed = this.#destroyed.on;

  constructor(
    readonly window: ChromiumWindow,
    readonly session: ChromiumSession,
    readonly setup: ViewSetup,
    readonly page: Session,
    private readonly mainFrame: string,
    private readonly emit: <E extends keyof ViewEvents>(event: E, detail: ViewEvents[E]) => void,
    ask: (kind: string, text: string) => Promise<boolean>,
  ) {
    page.on('Fetch.requestPaused', p => this.#judge(p));
    page.on('Page.frameRequestedNavigation', p => {
      // mailto: and the like make no request, and the browser does nothing with them
      if (p.frameId === mainFrame && !/^(https?|about|blob|data|javascript):/i.test(p.url))
        setup.guard.navigate(p.url, 'page', this);
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#moved(frame.url + (frame.urlFragment ?? ''), false);
    });
    page.on('Page.navigatedWithinDocument', p => {
      if (p.frameId === mainFrame) this.#moved(p.url, true);
    });
    page.on('Page.domContentEventFired', () => {
      this.#ready.emit();
      emit('ready', null);
    });
    page.on('Page.frameStartedLoading', p => {
      if (p.frameId === mainFrame) {
        this.loading = true;
        void this.#refresh();
      }
    });
    page.on('Page.frameStoppedLoading', p => {
      if (p.frameId !== mainFrame) return;
      this.loading = false;
      this.#stopped.emit();
      void this.#refresh();
      void session.pull(); // the page's scripts set cookies too
    });
    page.on('Page.downloadWillBegin', p => session.pageDownload(p.guid, p.url, p.suggestedFilename));
    page.on('Page.javascriptDialogOpening', async p => {
      const accept = p.type === 'beforeunload' || (p.type !== 'prompt' && (await ask(p.type, p.message)));
      page.tell('Page.handleJavaScriptDialog', { accept });
    });
    const documents = new Map<string, string>();
    page.on('Network.requestWillBeSent', p => {
      if (p.type === 'Document') documents.set(p.requestId, p.request.url);
    });
    page.on('Network.loadingFinished', p => void documents.delete(p.requestId));
    page.on('Network.loadingFailed', p => {
      if (p.type !== 'Document') return;
      const e = {
        name: errorName(p.errorText),
        aborted: p.errorText === 'net::ERR_ABORTED',
        url: documents.get(p.requestId) ?? '',
        mainFrame: p.requestId === this.#loader,
      };
      documents.delete(p.requestId);
      if (e.mainFrame && !e.aborted) this.#broken = e.url;
      this.#failed.emit(e);
      emit('failed', e);
    });
    page.on('Page.frameStartedNavigating', p => {
      if (p.frameId === mainFrame) this.#loader = p.loaderId;
    });
    page.on('Network.responseReceivedExtraInfo', p => {
      if (Object.keys(p.headers).some(h => h.toLowerCase() === 'set-cookie')) void session.pull();
    });
    page.on('Runtime.consoleAPICalled', p => {
      const at = p.stackTrace?.callFrames[0];
      this.#console.emit({
        level: p.type,
        text: p.args.map(a => String(a.value ?? a.description ?? a.type)).join(' '),
        source: at?.url ?? '',
        line: (at?.lineNumber ?? -1) + 1,
      });
    });
    page.on('Runtime.exceptionThrown', ({ exceptionDetails: x }) => {
      this.#console.emit({
        level: 'error',
        text: x.exception?.description ?? x.text,
        source: x.url ?? '',
        line: x.lineNumber + 1,
      });
    });
  }

  async start(): Promise<void> {
    const { page, setup, session } = this;
    await Promise.all([
      page.send('Page.enable'),
      page.send('Network.enable'),
      page.send('Runtime.enable'),
      page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      page.send('Network.setUserAgentOverride', { userAgent: session.userAgent }),
    ]);
    const globals = JSON.stringify(setup.globals ?? {});
    await page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `if (window === top) for (const [k, v] of Object.entries(${globals})) Object.defineProperty(window, k, { value: Object.freeze(v) })`,
    });
    cancelBrowserKeys(page);
    await listenToGuest(page, { focus: has => this.window.noteFocus(page, has), menu: m => void this.#menu.emit(m) });
    await session.join(page);
    await this.#refresh(); // a pop-up has begun without us
    this.emit('attached', { id: this.id });
  }

  gone(): void {
    this.destroyed = true;
    this.session.leave(this.page);
    this.window.noteFocus(this.page, false);
    this.#destroyed.emit();
  }

  #judge(p: Protocol.Fetch.RequestPausedEvent): void {
    const { url } = p.request;
    const redirect = p.redirectedRequestId !== undefined;
    const own = !redirect && this.#own === withoutHash(url);
    if (own) this.#own = null;
    const go = p.frameId !== this.mainFrame || own || this.setup.guard.navigate(url, redirect ? 'redirect' : 'page', this);
    if (go) this.page.tell('Fetch.continueRequest', { requestId: p.requestId });
    else this.page.tell('Fetch.failRequest', { requestId: p.requestId, errorReason: 'Aborted' });
  }

  #moved(url: string, inPage: boolean): void {
    if (url.startsWith('about:blank#')) return; // our own start address
    if (url.startsWith('chrome-error:')) return void this.#refresh();
    this.#broken = null;
    this.url = url;
    this.#navigated.emit(url, inPage);
    this.emit('navigated', { url, inPage });
    void this.#refresh();
  }

  async #refresh(): Promise<void> {
    const h = await this.page.send('Page.getNavigationHistory').catch(() => null);
    if (!h) return;
    const back = h.entries[h.currentIndex - 1];
    this.#back = back && !back.url.startsWith('about:blank#') ? back : null;
    this.#forward = h.entries[h.currentIndex + 1] ?? null;
    const here = h.entries[h.currentIndex];
    this.title = here?.title ?? '';
    if (here && !here.url.startsWith('about:blank#')) this.url = here.url;
    this.emit('state', { url: this.url, title: this.title, loading: this.loading, back: !!this.#back, forward: !!this.#forward });
  }

  async load(url: string): Promise<void> {
    const address = new URL(url).href;
    this.#own = withoutHash(address);
    const stopped = new Promise<void>(r => {
      const off = this.onStopped(() => {
        off();
        r();
      });
    });
    const { errorText, loaderId } = await this.page.send('Page.navigate', { url: address });
    if (errorText) throw new Error(errorName(errorText));
    if (loaderId) await stopped; // else only the part after "#" changed
  }

  /** Page.reload would reload the window around the view. */
  async reload(): Promise<void> {
    if (this.#broken) return this.load(this.#broken);
    this.#own = withoutHash(this.url);
    await this.run('location.reload()');
  }

  canGo(step: -1 | 1): boolean {
    return (step < 0 ? this.#back : this.#forward) !== null;
  }

  async go(step: -1 | 1): Promise<void> {
    const entry = step < 0 ? this.#back : this.#forward;
    if (!entry) return;
    this.#own = withoutHash(entry.url);
    await this.page.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  async run(expression: string, o: { gesture?: boolean } = {}): Promise<unknown> {
    const { result, exceptionDetails: x } = await this.page.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: o.gesture ?? false,
    });
    if (x) throw new Error((x.exception?.description ?? String(x.exception?.value ?? x.text)).split('\n', 1)[0]);
    return result.value;
  }

  async capture(o: { width?: number } = {}): Promise<{ png: Uint8Array; width: number; height: number } | null> {
    const shoot = async () => {
      const { cssVisualViewport: v } = await this.page.send('Page.getLayoutMetrics');
      if (!v.clientWidth || !v.clientHeight) return null;
      const scale = o.width ? o.width / v.clientWidth : 1;
      const clip = { x: v.pageX, y: v.pageY, width: v.clientWidth, height: v.clientHeight, scale };
      const { data } = await this.page.send('Page.captureScreenshot', { clip });
      const png = Buffer.from(data, 'base64');
      return { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
    };
    // A hidden page is never drawn, and the browser never answers.
    return within(
      3000,
      shoot().catch(() => null),
      null,
    );
  }
}
