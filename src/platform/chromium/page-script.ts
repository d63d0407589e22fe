// Runs in each document of a window before its own scripts: makes the bridge object and <qv-view>.
// The function is sent as text, so it may use nothing from outside itself.
import type { PageConversion } from '../../contract/channel.js';
import type { ViewEvents } from '../../contract/view.js';
import type { PageBridge, BridgeMember, BridgeMembers } from '../platform.js';

/** `own` marks messages of this script itself, which no bridge can send. */
export type ToNode = { n: number; channel: string; args: unknown[]; own?: boolean };
export type ToPage =
  | { answer: number; value?: unknown; error?: string }
  | { push: string; payload: unknown }
  | { view: string; event: keyof ViewEvents; detail: unknown }
  | { progress: number | null }
  | { notice: number; title: string; body: string }
  | { popup: string; page: string; features: string };

export function pageScript(config: { origin: string; bridge: PageBridge | null }): void {
  const scope = globalThis as unknown as { qvPost?: (m: string) => void };
  const post = scope.qvPost!;
  delete scope.qvPost;
  if (window.top !== window || location.origin !== config.origin) return;

  let last = 0;
  const waiting = new Map<number, { resolve(v: unknown): void; reject(e: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const ask = (channel: string, args: unknown[], own = false) =>
    new Promise<unknown>((resolve, reject) => {
      waiting.set(++last, { resolve, reject });
      post(JSON.stringify({ n: last, channel, args, own } satisfies ToNode));
    });

  const tell = (channel: string, ...args: unknown[]) => post(JSON.stringify({ n: 0, channel, args, own: true } satisfies ToNode));

  const convert: Record<PageConversion, (v: unknown) => unknown> = {
    text: v => (v ? String(v) : ''),
    flag: Boolean,
    number: Number,
    count: v => Number(v) || 0,
    asGiven: v => v,
  };
  const member = ({ kind, channel, args: conversions }: BridgeMember) => {
    if (kind === 'invoke')
      return (...args: unknown[]) =>
        ask(
          channel,
          conversions!.map((c, i) => convert[c](args[i])),
        );
    if (kind === 'send') return (...args: unknown[]) => post(JSON.stringify({ n: 0, channel, args } satisfies ToNode));
    return (f: (payload: unknown) => void) => {
      const own = (payload: unknown) => f(payload);
      if (!listeners.has(channel)) listeners.set(channel, new Set());
      listeners.get(channel)!.add(own);
      return () => void listeners.get(channel)!.delete(own);
    };
  };
  const build = (members: BridgeMembers): object =>
    Object.freeze(
      Object.fromEntries(
        Object.entries(members).map(([name, m]) => [
          name,
          typeof m.kind === 'string' ? member(m as BridgeMember) : build(m as BridgeMembers),
        ]),
      ),
    );
  if (config.bridge) Object.defineProperty(window, config.bridge.name, { value: build(config.bridge.members) });

  if (!('HTMLControlledFrameElement' in window)) tell('cannotEmbed');

  // The page stays where it is. It may reload itself; whatever else ends it is closing, which the main process decides.
  const entry = location.href.split('#')[0];
  let reloading = false;
  navigation.addEventListener('navigate', e => {
    reloading = !e.destination.sameDocument && e.destination.url.split('#')[0] === entry;
    if (!e.destination.sameDocument && !reloading) e.preventDefault();
  });
  addEventListener('beforeunload', e => {
    if (!reloading) e.preventDefault();
  });
  for (const type of ['move', 'resize']) addEventListener(type, () => tell('moved'));
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', e => tell('dark', e.matches));

  // The UI opens no windows and never leads away; the main process is told of the address instead.
  const openWindow = window.open.bind(window);
  const leave = (url: string) => tell('link', url);
  window.open = url => {
    if (url) leave(new URL(url, location.href).href);
    return null;
  };
  const follow = (e: MouseEvent) => {
    const link = e.composedPath().find(el => el instanceof HTMLAnchorElement && el.href !== '') as HTMLAnchorElement | undefined;
    if (!link || e.defaultPrevented || e.button === 2 || link.href.startsWith(location.href.split('#')[0] + '#')) return;
    e.preventDefault();
    leave(link.href);
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);

  // ---- embedded views ----
  type NewWindow = { attach(frame: Element): void; discard?(): void };
  type NewWindowEvent = Event & { window: NewWindow; targetUrl: string; initialWidth: number; initialHeight: number };
  type PermissionEvent = Event & { permission: string; request: { url?: string; allow(): void; deny(): void } };
  interface Frame extends HTMLElement {
    partition: string;
    src: string;
  }
  const views = new Map<string, View>();
  const popups = new Map<string, { window: NewWindow; partition: string }>();

  /** The main process knows the frame by its key. */
  const makeFrame = (page: Document, partition: string, key: string): Frame => {
    const frame = page.createElement('controlledframe') as Frame;
    frame.style.cssText = 'display:block;width:100%;height:100%;border:0;overflow:hidden';
    frame.partition = partition;
    frame.addEventListener('permissionrequest', e => {
      e.preventDefault();
      const { permission, request } = e as PermissionEvent;
      if (permission === 'download') return request.allow(); // the user is asked where to
      ask('permission', [key, permission, request.url ?? ''], true).then(
        allowed => (allowed ? request.allow() : request.deny()),
        () => request.deny(),
      );
    });
    frame.addEventListener('newwindow', e => {
      e.preventDefault();
      const { window: opened, targetUrl, initialWidth, initialHeight } = e as NewWindowEvent;
      const popup = crypto.randomUUID();
      popups.set(popup, { window: opened, partition });
      const refuse = () => {
        popups.delete(popup);
        opened.discard?.();
      };
      ask('popup', [key, popup, targetUrl, initialWidth, initialHeight], true).then(allowed => allowed || refuse(), refuse);
    });
    return frame;
  };

  class View extends HTMLElement {
    static observedAttributes = ['src'];
    #root = this.attachShadow({ mode: 'closed' });
    #key = '';
    #state: { id: number; url: string; back: boolean; forward: boolean } | null = null;

    connectedCallback(): void {
      if (!this.style.display) this.style.display = 'block';
      const key = (this.#key = crypto.randomUUID());
      views.set(key, this);
      const attach = (store: unknown) => {
        if (!store || this.#key !== key) return;
        const frame = makeFrame(document, String(store), key);
        frame.src = 'about:blank#' + key; // the main process finds the view by this address and loads the real one
        this.#root.replaceChildren(frame);
      };
      ask('attach', [key, this.getAttribute('partition') ?? '', this.getAttribute('src') ?? ''], true).then(attach, () => {});
    }

    disconnectedCallback(): void {
      views.delete(this.#key);
      this.#key = '';
      this.#state = null;
      this.#root.replaceChildren();
    }

    attributeChangedCallback(_: string, old: string | null, url: string | null): void {
      if (old === url || !url || !this.#key) return;
      if (this.#state) return void this.load(url).catch(() => {}); // told by "failed"
      this.disconnectedCallback();
      this.connectedCallback();
    }

    take(event: string, detail: unknown): void {
      if (event === 'attached') this.#state = { ...(detail as { id: number }), url: '', back: false, forward: false };
      if (event === 'state' && this.#state) Object.assign(this.#state, detail);
      this.dispatchEvent(new CustomEvent(event, { detail }));
    }

    #now() {
      if (!this.#state) throw new Error('The view is not attached yet.');
      return this.#state;
    }
    #call(what: string, ...args: unknown[]) {
      return ask('call', [this.#now().id, what, ...args], true);
    }

    override focus() {
      (this.#root.firstElementChild as HTMLElement | null)?.focus();
    }
    get viewId() {
      return this.#now().id;
    }
    get url() {
      return this.#now().url;
    }
    canGo(step: number) {
      return step < 0 ? this.#now().back : this.#now().forward;
    }
    async load(url: string) {
      await this.#call('load', url);
    }
    async reload() {
      await this.#call('reload');
    }
    async go(step: number) {
      await this.#call('go', step);
    }
    run(expression: string) {
      return this.#call('run', expression);
    }
    async capture() {
      const png = (await this.#call('capture')) as string | null;
      return png === null ? null : new Blob([Uint8Array.from(atob(png), c => c.charCodeAt(0))], { type: 'image/png' });
    }
  }
  customElements.define('qv-view', View);

  // A pop-up is a window of our own, whose page gives room to the contents that the server's page opened.
  const placePopup = (key: string, page: string, features: string) => {
    const popup = popups.get(key);
    const opened = openWindow(page, '_blank', features);
    popups.delete(key);
    if (!popup || !opened) return;
    let reloaded = false;
    const timer = setInterval(() => {
      if (opened.closed) return clearInterval(timer);
      if (opened.location.href === 'about:blank' || opened.document.readyState !== 'complete') return;
      if (!('HTMLControlledFrameElement' in opened)) {
        // happens when somebody debugs the empty start page
        if (!reloaded) opened.location.reload();
        reloaded = true;
        return;
      }
      clearInterval(timer);
      const frame = makeFrame(opened.document, popup.partition, key);
      frame.addEventListener('close', () => opened.close()); // window.close() of the page asks for it only
      (opened.document.querySelector('main') ?? opened.document.body).replaceChildren(frame);
      popup.window.attach(frame);
      frame.focus();
    }, 15);
  };

  const receive = (m: ToPage) => {
    if ('answer' in m) {
      const w = waiting.get(m.answer);
      waiting.delete(m.answer);
      if (m.error === undefined) w?.resolve(m.value);
      else w?.reject(new Error(m.error));
    } else if ('push' in m) {
      for (const f of [...(listeners.get(m.push) ?? [])]) f(m.payload);
    } else if ('view' in m) {
      views.get(m.view)?.take(m.event, m.detail);
    } else if ('progress' in m) {
      // At its end: before a title that does not begin with the app's name, the browser writes that name.
      const title = document.title.replace(/ – \d+%$/, '');
      document.title = m.progress === null ? title : `${title} – ${m.progress}%`;
    } else if ('notice' in m) {
      new Notification(m.title, { body: m.body }).addEventListener('click', () => tell('notice', m.notice));
    } else {
      placePopup(m.popup, m.page, m.features);
    }
  };
  Object.defineProperty(window, 'qvReceive', { value: receive });
}
