// Cookie stores, each shared by the main process and the embedded pages of one partition. While a view of the partition is open,
// the browser's own store is the leading one; otherwise the jar here is.
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Cookie as JarCookie, CookieJar } from 'tough-cookie';
import type { Cookie, CookieStore, CookieStores, Download } from '../platform.js';
import { fromBrowser, fromJar, keyOf, same, toBrowser, toJar } from './cookies.js';
import type { Downloads } from './downloads.js';
import type { PageConnection } from './pipe.js';
import { retireStore } from './retired.js';
import { Signal } from '../../system/signal.js';
import { removeHalfWritten, writeWhole } from '../../system/write-file.js';

/** Cookies often change in groups, so saving waits for this long. */
const SAVE_AFTER_MS = 100;
/** The wait after a failure, as on a full disk. */
const SAVE_AGAIN_MS = 5000;

/** Changes a cookie in the browser. One that the browser does not accept is left out. */
async function apply(view: PageConnection, cookie: Cookie, gone: boolean): Promise<void> {
  // The browser stores a cookie for a whole domain with a leading dot, unless the domain is an IP address or "localhost".
  const remove = (domain: string) => view.send('Network.deleteCookies', { name: cookie.name, domain, path: cookie.path });
  await Promise.allSettled(
    gone ? [cookie.domain, `.${cookie.domain}`].map(remove) : [view.send('Network.setCookie', toBrowser(cookie))],
  );
}

export class ChromiumCookieStore implements CookieStore {
  userAgentSuffix = '';
  /** The browser's name for the partition. It changes with each `clear`, so that pages start with nothing. */
  store: string;
  #jar = new CookieJar();
  #views = new Set<PageConnection>();
  /** Whether the browser has received the jar's cookies in this run; and the changes that it has missed since, without a view. */
  #synced = false;
  #missed = new Map<string, { cookie: Cookie; gone: boolean }>();
  #changed = new Signal<[Cookie, boolean]>();
  #downloads = new Signal<[Download]>();
  #turn: Promise<unknown>;
  #clearings = 0;
  #saving: NodeJS.Timeout | null = null;
  onCookieChanged = this.#changed.on;
  onDownload = this.#downloads.on;

  constructor(
    readonly partition: string,
    private readonly file: string | null,
    private readonly downloader: Downloads,
    private readonly browserAgent: string,
    private readonly retire: (store: string) => void,
  ) {
    this.store = partition;
    this.#turn = file ? this.#read(file) : Promise.resolve();
  }

  async #read(file: string): Promise<void> {
    try {
      const text = await readFile(file, 'utf8');
      this.#jar = await CookieJar.deserialize(text);
      this.store = (JSON.parse(text) as { store?: string }).store ?? this.partition;
    } catch {
      // there is no file yet, or it cannot be read: the user signs in again
    }
  }

  /** Resolves once the cookies on disk have been read. */
  async opened(): Promise<this> {
    await this.#turn;
    return this;
  }

  /** The view through which the browser's cookies are read and written. Any will do, as all of them share one store. */
  get #lead(): PageConnection | undefined {
    return [...this.#views][0];
  }

  get userAgent(): string {
    return `${this.browserAgent} ${this.userAgentSuffix}`.trim();
  }

  async #all(): Promise<Cookie[]> {
    return (await this.#jar.serialize()).cookies.map(cookie => fromJar(JarCookie.fromJSON(cookie)!));
  }

  /** Runs changes of the two stores one after the other, since one could undo the other. */
  #inTurn<T>(task: () => Promise<T>): Promise<T> {
    const done = this.#turn.then(task);
    this.#turn = done.catch(() => {});
    return done;
  }

  async #copyToBrowser(cookie: Cookie, gone: boolean): Promise<void> {
    if (!this.#lead) return void this.#missed.set(keyOf(cookie), { cookie, gone });
    await apply(this.#lead, cookie, gone);
  }

  #note(cookie: Cookie, removed: boolean): void {
    this.#changed.emit(cookie, removed);
    this.#saveSoon();
  }

  /** Copies what embedded pages and their servers have set into the jar. */
  pull = (): Promise<void> => this.#inTurn(this.#copyFromBrowser);

  #copyFromBrowser = async (): Promise<void> => {
    const found = await this.#lead?.send('Network.getAllCookies').catch(() => null);
    if (!found) return;
    const old = new Map((await this.#all()).map(cookie => [keyOf(cookie), cookie]));
    for (const cookie of found.cookies.map(fromBrowser)) {
      const before = old.get(keyOf(cookie));
      old.delete(keyOf(cookie));
      if (same(before, cookie)) continue;
      await this.#jar.store.putCookie(toJar(cookie));
      this.#note(cookie, false);
    }
    for (const cookie of old.values()) {
      await this.#jar.store.removeCookie(cookie.domain, cookie.path, cookie.name);
      this.#note(cookie, true);
    }
  };

  /** Call this before the view loads anything. The browser may still have cookies that the last page set as it closed. */
  join = (view: PageConnection): Promise<void> =>
    this.#inTurn(async () => {
      if (!this.#lead) {
        if (!this.#synced) await view.send('Network.clearBrowserCookies');
        const missed = this.#synced ? [...this.#missed.values()] : (await this.#all()).map(cookie => ({ cookie, gone: false }));
        await Promise.all(missed.map(({ cookie, gone }) => apply(view, cookie, gone)));
        this.#missed.clear();
        this.#synced = true;
      }
      this.#views.add(view);
      await this.#copyFromBrowser();
    });

  leave(view: PageConnection): void {
    this.#views.delete(view);
  }

  async cookies(url?: string): Promise<Cookie[]> {
    await this.pull();
    return url ? (await this.#jar.getCookies(url)).map(fromJar) : this.#all();
  }

  async setCookie(url: string, cookie: Partial<Cookie> & { name: string; value: string }): Promise<void> {
    const { hostname, protocol } = new URL(url);
    const defaults = {
      domain: hostname,
      hostOnly: cookie.domain === undefined,
      path: '/',
      secure: protocol === 'https:',
      httpOnly: false,
    };
    const full: Cookie = { ...defaults, ...cookie };
    const clearings = this.#clearings;
    await this.#inTurn(async () => {
      if (clearings !== this.#clearings) return; // the user has signed out meanwhile, which this cookie might undo
      await this.#jar.store.putCookie(toJar(full));
      await this.#copyToBrowser(full, false);
      this.#note(full, false);
    });
  }

  async fetch(url: string, init: RequestInit = {}): Promise<Response> {
    const headers = new Headers(init.headers);
    headers.set('User-Agent', this.userAgent);
    let { method = 'GET', body = null } = init;
    // The response to a request from before a sign-out must not sign the user in again.
    const clearings = this.#clearings;
    for (let hops = 0; hops <= 20; hops++) {
      await this.pull();
      const cookie = await this.#jar.getCookieString(url);
      if (cookie) headers.set('Cookie', cookie);
      else headers.delete('Cookie');
      const response = await fetch(url, { ...init, method, body, headers, redirect: 'manual' });
      const lines = response.headers.getSetCookie();
      if (lines.length) await this.#inTurn(async () => clearings === this.#clearings && this.#receive(lines, url));
      const next = response.headers.get('location');
      if (init.redirect === 'manual' || !next || ![301, 302, 303, 307, 308].includes(response.status)) return response;
      await response.body?.cancel();
      const target = new URL(next, url);
      if (target.origin !== new URL(url).origin) headers.delete('Authorization');
      if (response.status === 303 || (response.status < 303 && method === 'POST')) {
        [method, body] = [method === 'HEAD' ? method : 'GET', null];
        for (const name of ['Content-Type', 'Content-Length']) headers.delete(name);
      }
      url = target.href;
    }
    throw new Error('Too many redirects');
  }

  async #receive(lines: string[], url: string): Promise<void> {
    for (const line of lines) {
      const stored = await this.#jar.setCookie(line, url, { ignoreError: true });
      if (!stored) continue;
      const cookie = fromJar(stored);
      const gone = cookie.expires !== undefined && cookie.expires * 1000 <= Date.now();
      if (gone) await this.#jar.store.removeCookie(cookie.domain, cookie.path, cookie.name);
      await this.#copyToBrowser(cookie, gone);
      this.#note(cookie, gone);
    }
  }

  save = (response: Response, name?: string) => this.downloader.save(response, name, download => this.#downloads.emit(download));
  pageDownload = (guid: string, name: string, ask: Parameters<Downloads['fromPage']>[3]) =>
    this.downloader.fromPage(guid, name, download => this.#downloads.emit(download), ask);

  async clear(): Promise<void> {
    await this.#inTurn(async () => {
      await this.#lead?.send('Network.clearBrowserCookies').catch(() => {});
      this.#clearings++;
      this.#views.clear(); // pages that are still open keep the old store
      this.#missed.clear();
      this.#synced = false;
      await this.#jar.removeAllCookies();
      // If the disk is full, the new file cannot be written, and the old one would sign the user in again at the next start.
      if (this.file) await rm(this.file, { force: true });
      const old = this.store;
      this.store = `${this.partition}.${Date.now().toString(36)}`;
      this.retire(old); // this writes a file and may fail, so the new name is set first
    });
    await this.#save();
  }

  #saveSoon(ms = SAVE_AFTER_MS): void {
    if (!this.file) return;
    this.#saving ??= setTimeout(() => {
      this.#save().catch(e => console.warn('[session] could not save cookies', e));
    }, ms);
  }

  async #save(): Promise<void> {
    if (this.#saving) clearTimeout(this.#saving);
    this.#saving = null;
    if (!this.file) return;
    const all = await this.#jar.serialize();
    const cookies = all.cookies.filter(cookie => fromJar(JarCookie.fromJSON(cookie)!).expires !== undefined);
    try {
      writeWhole(this.file, JSON.stringify({ ...all, cookies, store: this.store }));
    } catch (e) {
      this.#saveSoon(SAVE_AGAIN_MS);
      throw e;
    }
  }

  flush = async (): Promise<void> => {
    await this.pull();
    if (this.#saving) await this.#save();
  };
}

export class ChromiumCookieStores implements CookieStores {
  #stores = new Map<string, ChromiumCookieStore>();
  constructor(
    private readonly folder: string,
    private readonly downloads: Downloads,
    private readonly browserAgent: string,
  ) {}

  async start(): Promise<void> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    await removeHalfWritten(this.folder);
  }

  get = (partition: string): ChromiumCookieStore => {
    let store = this.#stores.get(partition);
    const file = partition.startsWith('persist:') ? join(this.folder, `${encodeURIComponent(partition.slice(8))}.json`) : null;
    const retire = (store: string) => file && retireStore(this.folder, store);
    if (!store)
      this.#stores.set(partition, (store = new ChromiumCookieStore(partition, file, this.downloads, this.browserAgent, retire)));
    return store;
  };

  async flush(): Promise<void> {
    await Promise.all([...this.#stores.values()].map(store => store.flush()));
  }
}
