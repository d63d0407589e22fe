// One embedded page, driven through its debugging target.
import type { Protocol } from 'devtools-protocol';
import type { ViewEvents } from '../../contract/view.js';
import type { ConsoleEntry, EditCommand, LoadError, MenuContext, MenuLine, View, ViewSetup } from '../platform.js';
import { watchConsole } from './console.js';
import { ASK_TO_PRINT, HEAR_CLOSE, MAY_PRINT, listenToPage } from './listen.js';
import { PageExit } from './page-exit.js';
import { PageTurns } from './page-turns.js';
import type { PageConnection } from './pipe.js';
import type { ChromiumCookieStore } from './cookie-stores.js';
import { Signal, next, within } from '../../system/signal.js';
import { edit, type ChromiumWindow } from './window.js';

const withoutHash = (url: string) => url.split('#', 1)[0]!;
function originOf(url: string): string {
  const origin = URL.canParse(url) ? new URL(url).origin : 'null';
  return origin === 'null' ? 'A frame in this page' : origin;
}
const errorName = (text: string) => text.replace('net::', '');
/** A reload that has not begun after this time never will. */
const BEGIN_MS = 2000;
/** A page that has not responded to a script after this time is taken to hang. */
const HUNG_MS = 2000;
/** The browser never draws a hidden page, and on a busy machine takes seconds for a visible one. */
const CAPTURE_MS = 10_000;

/** The permissions that the browser has to know in advance: the guard's name for each, with the browser's names. */
const GRANTS = {
  'clipboard-sanitized-write': ['clipboard-write'],
  notifications: ['notifications'],
  media: ['microphone', 'camera'],
};

export class ChromiumView implements View {
  static #lastId = 0;
  readonly id = ++ChromiumView.#lastId;
  url = '';
  title = '';
  loading = false;
  /** How many loads have begun. */
  #loads = 0;
  destroyed = false;
  failure: View['failure'] = null;
  cancelledDialog = '';
  touched = false;
  /** The address that the app last asked for. */
  #asked = '';
  /** The address that the app itself is about to load. */
  #ownUrl: string | null = null;
  /** The navigation that the guard is not asked about, since the app, a reload or the history began it. */
  #freeLoader = '';
  /** The navigation under way in the top frame. */
  #loader = '';
  #can = { back: false, forward: false };
  /** The top left corner of the page on the screen. */
  readonly #corner = { x: 0, y: 0 };
  #judgedOrigins = new Set<string>();
  readonly #exit: PageExit;
  /** How many dialogs the page has opened. */
  #dialogs = 0;
  /** How many scripts are running that the user did not ask for. */
  #ownScripts = 0;
  #navigated = new Signal<[string, boolean]>();
  #started = new Signal();
  #stopped = new Signal();
  #failed = new Signal<[LoadError]>();
  #console = new Signal<[ConsoleEntry]>();
  #menu = new Signal<[MenuContext]>();
  #destroyed = new Signal();
  readonly closeAsked = new Signal();
  readonly turns = new PageTurns();
  onNavigated = this.#navigated.on;
  onStopped = this.#stopped.on;
  onFailed = this.#failed.on;
  onConsole = this.#console.on;
  onContextMenu = this.#menu.on;
  onDestroyed = this.#destroyed.on;

  constructor(
    readonly window: ChromiumWindow,
    readonly cookieStore: ChromiumCookieStore,
    readonly setup: ViewSetup,
    readonly page: PageConnection,
    /** The debugging target's id, which is also that of the page's top frame. */
    readonly targetId: string,
    readonly key: string,
    /** Asks the user. `asker` is the origin of the page, or of a frame in it. */
    private readonly ask: (kind: string, text: string, asker: string) => Promise<boolean>,
    /** Brings the open questions back in front. */
    askAgain: () => void,
  ) {
    const askToLeave = setup.mayLeave && (() => setup.mayLeave!(this));
    const loadAgain = () => page.send('Page.navigate', { url: withoutHash(this.url) });
    this.#exit = new PageExit(askToLeave, askAgain, () => this.#endHungScript(), loadAgain);
    page.on('Fetch.requestPaused', event => void this.#judge(event));
    page.on('Page.frameStartedNavigating', event => {
      if (event.frameId !== targetId) return;
      this.#loader = event.loaderId;
      const isOwnLoad = withoutHash(event.url) === this.#ownUrl;
      if (isOwnLoad) this.#ownUrl = null;
      if (isOwnLoad || /^(reload|history)/.test(event.navigationType)) this.#freeLoader = event.loaderId;
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#moved(frame.url + (frame.urlFragment ?? ''), false);
    });
    page.on('Page.navigatedWithinDocument', event => {
      if (event.frameId === targetId) this.#moved(event.url, true);
    });
    page.on('Page.domContentEventFired', () => {
      if (this.url === '' && !this.failure) return; // our own start address
      this.#raiseEvent('ready', null);
    });
    page.on('Page.frameStartedLoading', event => {
      if (event.frameId !== targetId) return;
      this.loading = true;
      this.#loads++;
      this.#started.emit();
      void this.#refresh();
    });
    page.on('Page.frameStoppedLoading', async event => {
      if (event.frameId !== targetId) return;
      void cookieStore.pull(); // the page's scripts can set cookies too
      const load = this.#loads;
      await this.#refresh(); // a caller that waits for the load then reads the title
      if (load !== this.#loads) return;
      this.#stop();
      void this.#refresh();
    });
    page.on('Page.downloadWillBegin', event =>
      cookieStore.pageDownload(event.guid, event.suggestedFilename, choose => this.turns.chooseFile(choose)),
    );
    page.on('Page.javascriptDialogOpening', async event => {
      const dialog = ++this.#dialogs;
      const isLeaving = event.type === 'beforeunload';
      if (isLeaving) this.#exit.pageAsksToStay();
      else this.cancelledDialog = event.message;
      const accept = isLeaving || (await this.#answer(event));
      if (accept) this.cancelledDialog = '';
      // Meanwhile the page may have been left, and the next page may have opened a dialog of its own.
      if (dialog === this.#dialogs) this.#closeDialog(accept);
    });
    this.#watchRequests();
    watchConsole(page, entry => this.#console.emit(entry));
  }

  #watchRequests(): void {
    const { page, cookieStore } = this;
    const documents = new Map<string, string>();
    page.on('Network.requestWillBeSent', event => {
      if (event.type === 'Document') documents.set(event.requestId, event.request.url + (event.request.urlFragment ?? ''));
    });
    page.on('Network.loadingFinished', event => void documents.delete(event.requestId));
    page.on('Network.loadingFailed', event => {
      if (event.type !== 'Document') return;
      const failure = {
        name: errorName(event.errorText),
        aborted: event.errorText === 'net::ERR_ABORTED',
        url: documents.get(event.requestId) ?? '',
        mainFrame: event.requestId === this.#loader,
      };
      documents.delete(event.requestId);
      if (failure.mainFrame && !failure.aborted) this.failure = failure;
      this.#failed.emit(failure);
      this.#raiseEvent('failed', failure);
    });
    page.on('Network.responseReceivedExtraInfo', event => {
      if (Object.keys(event.headers).some(name => name.toLowerCase() === 'set-cookie')) void cookieStore.pull();
    });
  }

  /** Raises an event on the <qv-view> element that shows this page. */
  #raiseEvent<E extends keyof ViewEvents>(event: E, detail: ViewEvents[E]): void {
    void this.window.bridge.send({ view: this.key, event, detail });
  }

  async start(): Promise<void> {
    const { page, setup, cookieStore } = this;
    await Promise.all([
      page.send('Page.enable'),
      page.send('Network.enable'),
      page.send('Log.enable'),
      page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `if (window === top) for (const [k, v] of Object.entries(${JSON.stringify(setup.globals ?? {})})) Object.defineProperty(window, k, { value: Object.freeze(v) })`,
      }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: HEAR_CLOSE + ASK_TO_PRINT }),
      this.#listen(page),
      cookieStore.join(page),
    ]);
    await this.#refresh();
    this.#raiseEvent('attached', { id: this.id });
  }

  /** Listens to the page, or to a frame of another site, which has a process of its own in the browser. */
  async #listen(frame: PageConnection): Promise<void> {
    await Promise.all([
      frame.send('Network.setUserAgentOverride', { userAgent: this.cookieStore.userAgent }),
      listenToPage(frame, this.#corner, {
        leave: url => void this.#mayGo(url, 'page'),
        close: () => void this.closeAsked.emit(),
        click: () => {
          this.touched = true;
          this.turns.noteClick();
        },
        press: key => {
          this.window.pressed.emit(key);
          this.#raiseEvent('pressed', key);
        },
        focus: has => this.window.noteFocus(frame, has, this.page),
        menu: (context, replace) => {
          this.replaceWord = replace;
          this.#menu.emit(context);
        },
        fullscreen: () => {
          if (!this.allows('fullscreen', this.url)) void this.run('document.exitFullscreen()').catch(() => {});
        },
      }),
    ]);
  }

  adoptFrame(frame: PageConnection): void {
    frame.sendAndForget('Page.enable');
    this.#listen(frame).catch(() => {}); // the target has gone again
  }

  allows(permission: string, url: string): boolean {
    return URL.canParse(url) && this.setup.guard.permission?.(permission, new URL(url).origin) === true;
  }

  retitle(title: string): void {
    if (title === this.title) return;
    void this.#refresh();
  }

  #stop(): void {
    this.loading = false;
    this.#stopped.emit();
  }

  /** The page's process has crashed. The next load starts a new one. */
  crashed(): void {
    const failure = { url: this.url, name: 'the page crashed', aborted: false, mainFrame: true };
    this.failure = failure;
    this.#raiseEvent('failed', failure);
    this.#stop();
  }

  gone(): void {
    this.destroyed = true;
    this.cookieStore.leave(this.page);
    this.window.noteFocus(this.page, false);
    this.#stop();
    this.#destroyed.emit();
  }

  /** If the guard fails, the request is refused. Otherwise it would wait for ever. */
  #mayGo(url: string, how: 'page' | 'redirect'): boolean {
    try {
      return this.setup.guard.navigate(url, how, this);
    } catch (e) {
      console.error('[view] the guard failed', url, e);
      return false;
    }
  }

  async #judge(event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { url } = event.request;
    const go = event.frameId !== this.targetId || (await this.#mayLoad(event));
    if (go) this.#grant(url);
    if (go) this.page.sendAndForget('Fetch.continueRequest', { requestId: event.requestId });
    else this.page.sendAndForget('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Aborted' });
  }

  async #mayLoad({ request, redirectedRequestId, networkId }: Protocol.Fetch.RequestPausedEvent): Promise<boolean> {
    if (this.#exit.isTrial) return false;
    const redirect = redirectedRequestId !== undefined;
    const free = !redirect && networkId === this.#freeLoader;
    if (free || this.#mayGo(request.url, redirect ? 'redirect' : 'page')) return this.#exit.mayLeave();
    this.#exit.pageStays();
    return false;
  }

  async mayClose(): Promise<boolean> {
    return !this.url || this.failure !== null || this.#exit.mayClose();
  }

  /** Tells the browser what an origin may do, before its first page runs. */
  #grant(url: string): void {
    const { origin } = new URL(url);
    if (this.#judgedOrigins.has(origin)) return;
    this.#judgedOrigins.add(origin);
    for (const [permission, names] of Object.entries(GRANTS)) {
      if (!this.allows(permission, url)) continue;
      for (const name of names)
        this.window.browser.pipe.sendAndForget('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
    }
  }

  #moved(url: string, inPage: boolean): void {
    if (url.startsWith('about:blank#')) return; // our own start address
    if (url.startsWith('chrome-error:')) return void this.#refresh();
    this.failure = null;
    this.url = url;
    this.#navigated.emit(url, inPage);
    this.#raiseEvent('navigated', { url, inPage });
    void this.#refresh();
  }

  /** The history entries before and after the current one, without our own start address. */
  async #history() {
    const { entries, currentIndex: now } = await this.page.send('Page.getNavigationHistory');
    const at = (i: number) => (entries[i]?.url.startsWith('about:blank#') ? undefined : entries[i]);
    return { back: at(now - 1), here: at(now), forward: at(now + 1) };
  }

  async #refresh(): Promise<void> {
    const history = await this.#history().catch(() => null);
    if (!history) return;
    this.#can = { back: history.back !== undefined, forward: history.forward !== undefined };
    this.title = history.here?.title ?? '';
    this.url = history.here?.url ?? this.url;
    this.#raiseEvent('state', { url: this.url, title: this.title, loading: this.loading, ...this.#can });
  }

  /** Waits for the end of the load that the app began. There is none when the browser only scrolls or shows a cached page. */
  async #loaded(): Promise<void> {
    if (this.loading) await next(this.#stopped);
    else await this.#refresh();
  }

  /** Whether the view's tab is out of sight, which makes it inert. Its page still runs, and an agent may be using it. */
  async #isInBackground(): Promise<boolean> {
    const expression = `[...document.querySelectorAll('[inert] qv-view')].some(view => view.key === '${this.key}')`;
    const answer = await this.window.page.send('Runtime.evaluate', { expression }).catch(() => null);
    return answer?.result.value === true;
  }

  /** The answer to a dialog. It is no, without asking, if the user did not cause the dialog or cannot see its page. */
  async #answer({ type, message, url }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    if (type === 'prompt' || this.#ownScripts > 0 || (await this.#isInBackground())) return false;
    return message === MAY_PRINT || this.ask(type, message, originOf(url)).catch(() => false);
  }

  #closeDialog(accept: boolean): void {
    this.page.sendAndForget('Page.handleJavaScriptDialog', { accept });
  }

  /**
   * Ends a dialog or an endless loop in the page, as both would block every load of the same site, even that of a repaired page.
   * The loop may open one dialog after the other.
   */
  async #endHungScript(): Promise<void> {
    if (!this.url || this.failure) return;
    const answer = this.run('true').catch(() => true);
    if (await within(HUNG_MS, answer, false)) return;
    this.page.sendAndForget('Runtime.terminateExecution');
    this.#closeDialog(false);
  }

  async load(url: string): Promise<void> {
    const address = new URL(url).href;
    this.turns.renew();
    await this.#endHungScript();
    this.#asked = address;
    this.#ownUrl = withoutHash(address);
    const { errorText } = await this.page.send('Page.navigate', { url: address });
    if (errorText) throw new Error(errorName(errorText));
    await this.#loaded();
  }

  showMenu(menu: MenuLine[], at: { x: number; y: number }): Promise<void> {
    return this.window.showMenu(menu, at);
  }
  edit(command: EditCommand): Promise<void> {
    return edit(this.page, command);
  }
  replaceWord: View['replaceWord'] = () => Promise.resolve();

  async image(url: string): Promise<Blob | null> {
    if (url.startsWith('blob:')) {
      const kept = await this.page.send('Page.getResourceContent', { frameId: this.targetId, url }).catch(() => null);
      return kept && new Blob([Buffer.from(kept.content, kept.base64Encoded ? 'base64' : 'utf8')]);
    }
    const answer = await (url.startsWith('data:') ? fetch(url) : this.cookieStore.fetch(url)).catch(() => null);
    return answer?.ok ? answer.blob() : null;
  }

  /** Not Page.reload, which would reload the window around the view. */
  async reload(): Promise<void> {
    if (this.#exit.isAsking()) return;
    if (this.failure) return this.load(this.failure.url);
    if (!this.url) {
      // The server has not responded yet, so `location.reload()` would load our own empty page again.
      this.#loader = ''; // otherwise a pop-up would close when its first load ends without a page
      await this.page.send('Page.stopLoading'); // otherwise the browser would ignore a second request for the same address
      return this.load(this.#asked);
    }
    this.turns.renew();
    await this.#endHungScript();
    const began = next(this.#started);
    await this.run('location.reload()');
    await within(BEGIN_MS, began, null); // the page may have prevented the reload
    await this.#loaded();
  }

  canGo(step: -1 | 1): boolean {
    return step < 0 ? this.#can.back : this.#can.forward;
  }

  async go(step: -1 | 1): Promise<void> {
    if (this.#exit.isAsking()) return;
    const { back, forward } = await this.#history(); // `#can` may be out of date
    const entry = step < 0 ? back : forward;
    if (!entry) return;
    this.turns.renew();
    await this.#endHungScript();
    await this.page.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    await this.#loaded();
  }

  mayOpen = () => this.turns.takeTurn();

  async run(
    expression: string,
    { gesture = false, click = gesture }: { gesture?: boolean; click?: boolean } = {},
  ): Promise<unknown> {
    if (click) {
      this.turns.noteClick();
      this.cancelledDialog = '';
    }
    if (!gesture) {
      this.#ownScripts++;
      this.#closeDialog(false); // an open dialog would block the script
    }
    return this.page.evaluate(expression, gesture).finally(() => {
      if (!gesture) this.#ownScripts--;
    });
  }

  async capture({ maxWidth = Infinity } = {}): Promise<{ png: Uint8Array; width: number; height: number } | null> {
    this.#closeDialog(false); // the browser draws nothing while a dialog is open
    const shoot = async () => {
      const { cssVisualViewport: viewport, visualViewport: inPixels } = await this.page.send('Page.getLayoutMetrics');
      if (!viewport.clientWidth || !viewport.clientHeight) return null;
      const scale = Math.min(1, maxWidth / inPixels.clientWidth); // on a dense screen, each pixel of the page takes up several
      const clip = { x: viewport.pageX, y: viewport.pageY, width: viewport.clientWidth, height: viewport.clientHeight, scale };
      const { data } = await this.page.send('Page.captureScreenshot', { clip });
      const png = Buffer.from(data, 'base64');
      return { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
    };
    return within(
      CAPTURE_MS,
      shoot().catch(() => null),
      null,
    );
  }
}
