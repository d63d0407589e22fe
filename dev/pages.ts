// Gives playwright the pages of a running app: those of its windows and those shown inside them.
import type { ChildProcess } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright-core';
import { WebSocket, WebSocketServer } from 'ws';
import { sleep } from '../src/system/signal.js';

/** Pass it in QV_BROWSER_ARGS when the app starts. */
export const OPEN_TO_PAGES = '--remote-debugging-port=0';
/** Written by the browser. The file of an earlier run must be deleted before the next start. */
export const portFile = (dataDir: string) => join(dataDir, 'browser/DevToolsActivePort');

export async function until<T>(what: string, f: () => T | Promise<T>, ms = 45_000): Promise<NonNullable<T>> {
  for (const end = Date.now() + ms; Date.now() < end; await sleep(20)) {
    const found = await f();
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}`);
}

/**
 * Playwright looks only at targets that call themselves "page"; ours are "app" and "webview".
 * It would also take over the downloads, and tell each page that it has the focus.
 */
async function relay(browserUrl: string): Promise<WebSocketServer> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await new Promise(r => server.once('listening', r));
  server.on('connection', client => {
    const browser = new WebSocket(browserUrl, { perMessageDeflate: false, maxPayload: 2 ** 30 });
    const opened = new Promise(r => browser.once('open', r));
    const OWN = 1e9; // ids of the relay's own requests
    let auto: number | null = null;
    client.on('message', async m => {
      const kept = String(m)
        .replace('"Browser.setDownloadBehavior"', '"Browser.getVersion"')
        .replace(/("Emulation.setFocusEmulationEnabled","params":\{"enabled":)true/, '$1false');
      const { id, method, sessionId } = JSON.parse(kept) as { id: number; method: string; sessionId?: string };
      await opened;
      if (method !== 'Target.setAutoAttach' || sessionId) return browser.send(kept);
      // Attaching to each new target freezes a page whose window.open is refused, so we attach to those that exist now.
      auto = id;
      browser.send(JSON.stringify({ id: OWN, method: 'Target.getTargets' }));
    });
    browser.on('message', m => {
      const text = String(m).replace(/"type":"(app|webview)"/g, '"type":"page"');
      if (!/"id":1\d{9}\b/.test(text)) return client.send(text);
      const { id, result } = JSON.parse(text) as { id: number; result: { targetInfos: { targetId: string; type: string }[] } };
      if (id !== OWN) return;
      const pages = result.targetInfos.filter(t => t.type === 'page');
      for (const [i, { targetId }] of pages.entries())
        browser.send(JSON.stringify({ id: OWN + 1 + i, method: 'Target.attachToTarget', params: { targetId, flatten: true } }));
      client.send(JSON.stringify({ id: auto, result: {} }));
    });
    client.on('close', () => browser.close());
    browser.on('close', () => client.close());
    browser.on('error', () => client.close());
  });
  return server;
}

export class AppPages {
  #connections: Browser[] = [];
  private constructor(
    private readonly port: string,
    private readonly relay: WebSocketServer,
  ) {}

  /** Fails at once when the app ends before its browser has started. */
  static async connect(dataDir: string, app: ChildProcess): Promise<AppPages> {
    const found = await until('the browser', async () => {
      const end = app.exitCode ?? app.signalCode;
      if (end !== null) throw new Error(`The app has ended with ${end}.`);
      return /^\d+\n.+/.exec(await readFile(portFile(dataDir), 'utf8').catch(() => ''))?.[0];
    });
    const [port = '', path = ''] = found.split('\n');
    return new AppPages(port, await relay(`ws://127.0.0.1:${port}${path}`));
  }

  /** The page at an address: "/index.html" names a window, "http://…" the inside of a view. */
  async page(address: string): Promise<Page> {
    const isWanted = (url: string) =>
      address.startsWith('/') ? URL.canParse(url) && new URL(url).pathname === address : url.startsWith(address);
    return until(address, async () => {
      const pages = this.#connections.flatMap(b => b.contexts()).flatMap(c => c.pages());
      const found = pages.find(page => isWanted(page.url()));
      if (found) return found;
      // Every connection gets all events of the pages and slows them down, so none is made before the page exists.
      if (!(await this.#addresses()).some(isWanted)) return null;
      // Only a new connection finds the views that were opened since. Pages of the old connections stay usable.
      const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${(this.relay.address() as AddressInfo).port}`);
      for (const context of browser.contexts()) {
        context.on('dialog', () => {}); // otherwise playwright would close them before the app can
        context.setDefaultTimeout(60_000);
      }
      this.#connections.push(browser);
      return null;
    });
  }

  /** The addresses of all that the browser shows. */
  async #addresses(): Promise<string[]> {
    const targets = (await (await fetch(`http://127.0.0.1:${this.port}/json/list`)).json()) as { url: string }[];
    return targets.map(({ url }) => url);
  }

  /** The paths of the pages that the open windows show. */
  async windows(): Promise<string[]> {
    return (await this.#addresses()).filter(url => url.startsWith('isolated-app:')).map(url => new URL(url).pathname);
  }

  /** Forgets all pages. Playwright does not use a page again that has crashed, even after the app has restored it. */
  async forget(): Promise<void> {
    for (const b of this.#connections.splice(0)) await b.close().catch(() => {});
  }

  async close(): Promise<void> {
    await this.forget();
    this.relay.close();
  }
}
