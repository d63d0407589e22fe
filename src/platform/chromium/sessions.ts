// Cookie stores shared by the main process and the embedded pages of one partition.
// While a view of the partition lives, the browser's store leads; else the jar here does.
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Cookie as JarCookie, CookieJar } from 'tough-cookie';
import type { Cookie, Download, Session, Sessions } from '../platform.js';
import { fromBrowser, fromJar, keyOf, same, toBrowser, toJar } from './cookies.js';
import type { Downloads } from './downloads.js';
import type { Session as Target } from './pipe.js';
import { Signal } from '../../system/signal.js';

export class ChromiumSession implements Session {
  userAgentSuffix = '';
  /** Pages' stored data must go before the next page loads. */
  stale = false;
  #jar = new CookieJar();
  #views = new Set<Target>();
  #changed = new Signal<[Cookie, boolean]>();
  #downloads = new Signal<[Download]>();
  #turn: Promise<unknown>;
  #saving: Promise<void> = Promise.resolve();
  onCookieChanged = this.#changed.on;
  onDownload = this.#downloads.on;

  constructor(
    readonly partition: string,
    private readonly file: string | null,
    private readonly downloader: Downloads,
    private readonly browserAgent: string,
  ) {
    this.#turn = file ? this.#read(file) : Promise.resolve();
  }

  async #read(file: string): Promise<void> {
    const text = await readFile(file, 'utf8').catch(() => null);
    if (text) this.#jar = await CookieJar.deserialize(text).catch(() => new CookieJar());
  }

  /** Any view sees the cookies of all. */
  get #lead(): Target | undefined {
    return [...this.#views][0];
  }

  get userAgent(): string {
    return `${this.browserAgent} ${this.userAgentSuffix}`.trim();
  }

  async #all(): Promise<Cookie[]> {
    return ((await this.#jar.serialize())?.cookies ?? []).map(c => fromJar(JarCookie.fromJSON(c)!));
  }

  /** Changes of the two stores, one after the other, or one would undo the other. */
  #inTurn<T>(f: () => Promise<T>): Promise<T> {
    const done = this.#turn.then(f);
    this.#turn = done.catch(() => {});
    return done;
  }

  /** A cookie that the browser does not accept is left out. */
  async #give(view: Target | undefined, cookies: Cookie[]): Promise<void> {
    await Promise.all(cookies.map(c => view?.send('Network.setCookie', toBrowser(c)).catch(() => {})));
  }

  #note(c: Cookie, removed: boolean): void {
    this.#changed.emit(c, removed);
    this.#save();
  }

  /** Takes over what embedded pages and their servers have set. */
  pull = (): Promise<void> =>
    this.#inTurn(async () => {
      const found = await this.#lead?.send('Network.getAllCookies').catch(() => null);
      if (!found) return;
      const old = new Map((await this.#all()).map(c => [keyOf(c), c]));
      for (const c of found.cookies.map(fromBrowser)) {
        const before = old.get(keyOf(c));
        old.delete(keyOf(c));
        if (same(before, c)) continue;
        await this.#jar.store.putCookie(toJar(c));
        this.#note(c, false);
      }
      for (const c of old.values()) {
        await this.#jar.store.removeCookie(c.domain, c.path, c.name);
        this.#note(c, true);
      }
    });

  /** Gives the first view the jar's cookies, before it loads anything. */
  join = (view: Target): Promise<void> =>
    this.#inTurn(async () => {
      if (!this.#lead) {
        await view.send('Network.clearBrowserCookies');
        await this.#give(view, await this.#all());
      }
      this.#views.add(view);
    });

  leave(view: Target): void {
    this.#views.delete(view);
  }

  async cookies(url?: string): Promise<Cookie[]> {
    await this.pull();
    return url ? (await this.#jar.getCookies(url)).map(fromJar) : this.#all();
  }

  async setCookie(url: string, c: Partial<Cookie> & { name: string; value: string }): Promise<void> {
    const { hostname, protocol } = new URL(url);
    const own = { domain: hostname, hostOnly: c.domain === undefined, path: '/', secure: protocol === 'https:', httpOnly: false };
    const full: Cookie = { ...own, ...c };
    await this.#inTurn(async () => {
      await this.#jar.store.putCookie(toJar(full));
      await this.#give(this.#lead, [full]);
      this.#note(full, false);
    });
  }

  async fetch(url: string, init: RequestInit = {}): Promise<Response> {
    const headers = new Headers(init.headers);
    headers.set('User-Agent', this.userAgent);
    let { method = 'GET', body = null } = init;
    for (let hops = 0; hops <= 20; hops++) {
      await this.pull();
      const cookie = await this.#jar.getCookieString(url);
      if (cookie) headers.set('Cookie', cookie);
      else headers.delete('Cookie');
      const response = await fetch(url, { ...init, method, body, headers, redirect: 'manual' });
      const lines = response.headers.getSetCookie();
      if (lines.length) await this.#inTurn(() => this.#receive(lines, url));
      const next = response.headers.get('location');
      if (init.redirect === 'manual' || !next || ![301, 302, 303, 307, 308].includes(response.status)) return response;
      await response.body?.cancel();
      const target = new URL(next, url);
      if (target.origin !== new URL(url).origin) headers.delete('Authorization');
      if (response.status === 303 || (response.status < 303 && method === 'POST'))
        [method, body] = [method === 'HEAD' ? method : 'GET', null];
      url = target.href;
    }
    throw new Error('Too many redirects');
  }

  async #receive(lines: string[], url: string): Promise<void> {
    for (const line of lines) {
      const stored = await this.#jar.setCookie(line, url, { ignoreError: true });
      if (!stored) continue;
      const c = fromJar(stored);
      const gone = c.expires !== undefined && c.expires * 1000 <= Date.now();
      if (gone) {
        await this.#jar.store.removeCookie(c.domain, c.path, c.name);
        await this.#lead?.send('Network.deleteCookies', { name: c.name, url }).catch(() => {});
      } else {
        await this.#give(this.#lead, [c]);
      }
      this.#note(c, gone);
    }
  }

  download = (url: string, name?: string) => this.downloader.fetch(this, url, name, d => this.#downloads.emit(d));
  pageDownload = (guid: string, url: string, name: string) =>
    this.downloader.fromPage(guid, url, name, d => this.#downloads.emit(d));

  async clear(): Promise<void> {
    await this.#inTurn(async () => {
      await this.#lead?.send('Network.clearBrowserCookies').catch(() => {});
      await this.#jar.removeAllCookies();
    });
    this.stale = true;
    this.#save();
    await this.#saving;
  }

  /** One write at a time; the file appears whole or not at all. */
  #save(): void {
    const file = this.file;
    if (!file) return;
    this.#saving = this.#saving
      .then(async () => {
        const all = await this.#jar.serialize();
        const lasting = all!.cookies.filter(c => fromJar(JarCookie.fromJSON(c)!).expires !== undefined);
        await writeFile(`${file}.new`, JSON.stringify({ ...all, cookies: lasting }), { mode: 0o600 });
        await rename(`${file}.new`, file);
      })
      .catch(e => console.warn('[session] could not save cookies', e));
  }

  flush = async (): Promise<void> => {
    await this.pull();
    await this.#saving;
  };
}

export class ChromiumSessions implements Sessions {
  #sessions = new Map<string, ChromiumSession>();
  constructor(
    private readonly folder: string,
    private readonly downloads: Downloads,
    private readonly browserAgent: string,
  ) {}

  async start(): Promise<void> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
  }

  get = (partition: string): ChromiumSession => {
    let s = this.#sessions.get(partition);
    const file = partition.startsWith('persist:') ? join(this.folder, `${encodeURIComponent(partition.slice(8))}.json`) : null;
    if (!s) this.#sessions.set(partition, (s = new ChromiumSession(partition, file, this.downloads, this.browserAgent)));
    return s;
  };

  async flush(): Promise<void> {
    await Promise.all([...this.#sessions.values()].map(s => s.flush()));
  }
}
