// Starts the demo app and gives playwright its pages: those of the windows and those shown inside them.
import { spawn, type ChildProcess } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright-core';
import { WebSocket, WebSocketServer } from 'ws';
import type { AddressInfo } from 'node:net';
import { sleep } from '../src/system/signal.js';

export async function until<T>(what: string, f: () => T | Promise<T>, ms = 10_000): Promise<NonNullable<T>> {
  for (const end = Date.now() + ms; Date.now() < end; await sleep(20)) {
    const found = await f();
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}`);
}

/**
 * Playwright looks only at targets that call themselves "page"; ours are "app" and "webview".
 * It would also take over the downloads, and hold back the windows that embedded pages open.
 */
async function relay(browserUrl: string): Promise<WebSocketServer> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await new Promise(r => server.once('listening', r));
  server.on('connection', client => {
    const browser = new WebSocket(browserUrl, { perMessageDeflate: false, maxPayload: 2 ** 30 });
    const opened = new Promise(r => browser.once('open', r));
    client.on('message', async m => {
      const kept = String(m).replace('"Browser.setDownloadBehavior"', '"Browser.getVersion"');
      await opened;
      browser.send(kept.replace('"waitForDebuggerOnStart":true', '"waitForDebuggerOnStart":false'));
    });
    browser.on('message', m => client.send(String(m).replace(/"type":"(app|webview)"/g, '"type":"page"')));
    client.on('close', () => browser.close());
    browser.on('close', () => client.close());
  });
  return server;
}

export class TestApp {
  output = '';
  #connections: Browser[] = [];
  #relay: WebSocketServer | null = null;
  process!: ChildProcess;
  private constructor(readonly folder: string) {}

  /** Programs of the desktop are replaced: each writes down its arguments and prints what `answer` has set. */
  static async start(): Promise<TestApp> {
    const folder = await mkdtemp(join(tmpdir(), 'quorvel-test-'));
    await mkdir(join(folder, 'bin'));
    for (const program of ['zenity', 'notify-send', 'xdg-open']) {
      const path = join(folder, 'bin', program);
      await writeFile(
        path,
        `#!/bin/sh\nprintf '%s\\n' "$*" >> '${folder}/${program}.log'\ncat '${folder}/${program}.answer' 2>/dev/null || exit 1\n`,
      );
      await chmod(path, 0o755);
    }
    const app = new TestApp(folder);
    await app.restart();
    return app;
  }

  #launch(args: string[]) {
    return spawn(
      process.execPath,
      ['build/demo/main.js', `--data=${join(this.folder, 'data')}`, ...(process.env['DISPLAY'] ? [] : ['--headless']), ...args],
      {
        env: {
          ...process.env,
          PATH: join(this.folder, 'bin') + delimiter + process.env['PATH'],
          QV_BROWSER_ARGS: '--remote-debugging-port=0',
        },
      },
    );
  }

  /** Starts the app, once more with the same data when it has ended. */
  async restart(...args: string[]): Promise<void> {
    const portFile = join(this.folder, 'data/browser/DevToolsActivePort');
    await this.forgetPages();
    this.#relay?.close();
    await rm(portFile, { force: true });
    const child = (this.process = this.#launch(args));
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => {
        this.output += text;
      });
    const [port, path] = (await until('the browser', () => readFile(portFile, 'utf8').catch(() => null))).split('\n');
    this.#relay = await relay(`ws://127.0.0.1:${port}${path}`);
  }

  /** What a second launch prints before it ends. */
  async launchAgain(...args: string[]): Promise<string> {
    const child = this.#launch(args);
    const printed = await child.stdout.setEncoding('utf8').toArray();
    return printed.join('');
  }

  answer(program: string, text: string): Promise<void> {
    return writeFile(join(this.folder, `${program}.answer`), text);
  }
  async asked(program: string): Promise<string> {
    return readFile(join(this.folder, `${program}.log`), 'utf8').catch(() => '');
  }

  /** The page at an address: "/index.html" names a window, "http://…" the inside of a view. */
  async page(address: string): Promise<Page> {
    return until(address, async () => {
      const pages = this.#connections.flatMap(b => b.contexts()).flatMap(c => c.pages());
      const found = pages.find(p =>
        address.startsWith('/') ? new URL(p.url()).pathname === address : p.url().startsWith(address),
      );
      if (found) return found;
      // Only a new connection sees the views that have come since; pages of the old ones stay usable.
      const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${(this.#relay!.address() as AddressInfo).port}`);
      for (const c of browser.contexts()) c.on('dialog', () => {}); // or playwright answers them before the app can
      this.#connections.push(browser);
      return null;
    });
  }

  /** Forgets all pages: playwright gives a crashed one up for good, though it comes back. */
  async forgetPages(): Promise<void> {
    for (const b of this.#connections.splice(0)) await b.close();
  }

  async stop(): Promise<void> {
    await this.forgetPages();
    this.#relay?.close();
    if (this.process.exitCode === null) {
      const ended = new Promise(r => this.process.once('exit', r));
      this.process.kill();
      await ended;
    }
    await until('the files to be free', () =>
      rm(this.folder, { recursive: true, force: true }).then(
        () => true,
        () => false,
      ),
    );
  }
}
