// Gives playwright the pages of a running app: those of its windows and those shown inside them.
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium, type Browser, type ConnectOverCDPTransport, type Page } from 'playwright-core';
import { WebSocket } from 'ws';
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

/** What playwright asks of the browser. */
interface Command {
  method: string;
  params?: object;
  /** Names the page that it is for. Without one, it is for the browser itself. */
  sessionId?: string;
}

/** Connects playwright to one page, and keeps it from changing what the page and the browser do. */
async function connectTo(targetId: string, browserUrl: string): Promise<Browser> {
  const socket = new WebSocket(browserUrl, {
    perMessageDeflate: false,
    maxPayload: 2 ** 30,
    allowSynchronousEvents: false, // playwright may hang when two messages arrive in one task
  });
  await once(socket, 'open');
  const transport: ConnectOverCDPTransport = {
    send(command: Command) {
      // Playwright asks for all pages, and for each that will open. This freezes a page whose window.open is refused.
      if (command.method === 'Target.setAutoAttach' && !command.sessionId)
        Object.assign(command, { method: 'Target.attachToTarget', params: { targetId, flatten: true } });
      // It also tells each page that it has the focus.
      if (command.method === 'Emulation.setFocusEmulationEnabled') command.params = { enabled: false };
      socket.send(JSON.stringify(command));
    },
    close: () => socket.close(),
  };
  socket.on('message', message => {
    // Playwright looks only at targets that call themselves "page"; ours are "app" and "webview".
    transport.onmessage?.(JSON.parse(String(message).replace(/"type":"(app|webview)"/, '"type":"page"')) as object);
  });
  socket.on('close', () => transport.onclose?.());
  const browser = await chromium.connectOverCDP(transport, { noDefaults: true });
  const context = browser.contexts()[0]!;
  context.on('dialog', () => {}); // otherwise playwright would close them before the app can
  context.setDefaultTimeout(60_000);
  return browser;
}

export class AppPages {
  #connections: Browser[] = [];
  private constructor(private readonly browserUrl: string) {}

  /** Fails at once when the app ends before its browser has started. */
  static async connect(dataDir: string, app: ChildProcess): Promise<AppPages> {
    const found = await until('the browser', async () => {
      const end = app.exitCode ?? app.signalCode;
      if (end !== null) throw new Error(`The app has ended with ${end}.`);
      return /^\d+\n.+/.exec(await readFile(portFile(dataDir), 'utf8').catch(() => ''))?.[0];
    });
    return new AppPages(`ws://127.0.0.1:${found.replace('\n', '')}`);
  }

  /** The page at an address: "/index.html" names a window, "http://…" the inside of a view. */
  async page(address: string): Promise<Page> {
    const isWanted = (url: string) =>
      address.startsWith('/') ? URL.canParse(url) && new URL(url).pathname === address : url.startsWith(address);
    return until(address, async () => {
      const pages = this.#connections.flatMap(b => b.contexts()).flatMap(c => c.pages());
      const known = pages.find(page => isWanted(page.url()));
      if (known) return known;
      const target = (await this.#targets()).find(({ url }) => isWanted(url));
      if (!target) return null;
      const browser = await connectTo(target.id, this.browserUrl).catch((e: Error) => {
        const hasClosed = e.message.includes('No target with given id');
        if (!hasClosed) throw e;
      });
      if (browser) this.#connections.push(browser);
      return null;
    });
  }

  /** The pages that the browser shows. */
  async #targets(): Promise<{ id: string; type: string; url: string }[]> {
    const answer = await fetch(`http://${new URL(this.browserUrl).host}/json/list`);
    const targets = (await answer.json()) as { id: string; type: string; url: string }[];
    return targets.filter(({ type }) => ['app', 'webview', 'page'].includes(type));
  }

  /** The paths of the pages that the open windows show. */
  async windows(): Promise<string[]> {
    const urls = (await this.#targets()).map(({ url }) => url);
    return urls.filter(url => url.startsWith('isolated-app:')).map(url => new URL(url).pathname);
  }

  /** Forgets all pages. Playwright does not use a page again that has crashed, even after the app has restored it. */
  async forget(): Promise<void> {
    for (const b of this.#connections.splice(0)) await b.close().catch(() => {});
  }

  close(): Promise<void> {
    return this.forget();
  }
}
