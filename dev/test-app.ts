// Starts the built app for a test and gives playwright its pages: those of the windows and those shown inside them.
import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { startDisplay } from './display.js';
import { AppPages, OPEN_TO_PAGES, portFile, until } from './pages.js';
import { run } from '../src/system/run.js';

export { until };

/** The uncaught errors of the app's own pages. `e2e/no-uncaught.ts` fails the test if there are any. */
export const uncaught: string[] = [];
const noteUncaught = (error: Error) => void uncaught.push(error.stack ?? error.message);

/** Clicks a button that closes its window. The window may be gone before the browser has confirmed the click. */
export const clickAway = (button: Locator): Promise<void> =>
  button.click().catch((e: Error) => {
    if (!e.message.includes('has been closed')) throw e;
  });

/** Playwright's own `title` returns "" while the browser asks whether to leave the page. */
export const titleOf = (page: Page): Promise<string> => page.evaluate(() => document.title);

/**
 * Replaces the name of a function key by its number on the keyboard. xdotool looks a name up, and on newer systems it would find
 * F5 as Alt+F5.
 */
const withKeyNumber = (word: string): string =>
  word.replace(/(?<=^|\+)F(\d+)$/, (_, n: string) => String(Number(n) + (Number(n) > 10 ? 84 : 66)));

export interface TestOptions {
  /** The built program or a package. By default the file that QV_TEST_PACKAGE names, or else the app itself. */
  program?: string;
  args?: string[];
  env?: Record<string, string | undefined>;
  /** What is in the app's settings at its first start. */
  settings?: Record<string, unknown>;
  /** Programs of the desktop that are replaced. Each writes down its arguments, and prints what `answer` has set. */
  fakes?: string[];
}

export class TestApp {
  /** Everything that the app and its second launches have printed. */
  output = '';
  process!: ChildProcess;
  #pages: AppPages | null = null;

  protected constructor(
    /** Deleted when the test ends. The app's data is in "data". */
    readonly folder: string,
    private readonly options: TestOptions,
    private readonly display: Awaited<ReturnType<typeof startDisplay>>,
  ) {}

  static async start(options: TestOptions = {}): Promise<TestApp> {
    const app = await this.prepare(options);
    await app.restart();
    return app;
  }

  /** For tests that do something before the first start. */
  static async prepare(options: TestOptions = {}): Promise<TestApp> {
    const folder = await mkdtemp(join(process.env['QV_TEST_FULL_DISK'] ?? tmpdir(), 'quorvel-test-'));
    await mkdir(join(folder, 'bin'));
    for (const program of options.fakes ?? ['zenity', 'xdg-open', 'xdg-mime']) {
      const path = join(folder, 'bin', program);
      await writeFile(
        path,
        `#!/bin/sh\nprintf '%s\\n' "$*" >> '${folder}/${program}.log'\nexec cat '${folder}/${program}.answer' 2>/dev/null\n`,
      );
      await chmod(path, 0o755);
    }
    await symlink(process.execPath, join(folder, 'bin/node')); // node's own folder may also contain the user's agent tools
    await writeFile(join(folder, 'xdg-open.answer'), ''); // the others fail until `answer` is called
    const app = new this(folder, options, await startDisplay());
    if (options.settings) {
      await mkdir(app.dataDir);
      await writeFile(join(app.dataDir, 'settings.json'), JSON.stringify(options.settings));
    }
    return app;
  }

  get dataDir(): string {
    return join(this.folder, 'data');
  }

  get env(): NodeJS.ProcessEnv {
    return {
      // No other variable of the shell may reach the app, nor the agents and terminals that it starts.
      LANG: 'C.UTF-8',
      SHELL: '/bin/bash',
      TZ: process.env['TZ'], // "today" has to be the same day as on the stand-in servers
      QV_BROWSER: process.env['QV_BROWSER'],
      HOME: this.folder,
      XDG_CONFIG_HOME: join(this.folder, 'config'),
      XDG_DATA_HOME: join(this.folder, 'share'),
      PATH: [join(this.folder, 'bin'), '/usr/bin', '/bin'].join(delimiter),
      DISPLAY: this.display?.name,
      QV_BROWSER_ARGS: OPEN_TO_PAGES,
      ...this.options.env,
    };
  }

  /** Most tests should use `restart` or `launchAgain`. */
  launch(...args: string[]): ChildProcess {
    const program = this.options.program ?? process.env['QV_TEST_PACKAGE'] ?? 'build/app/main/index.js';
    const all = [
      `--user-data-dir=${this.dataDir}`,
      ...(this.display ? [] : ['--headless']),
      ...(this.options.args ?? []),
      ...args,
    ];
    const [command, before] = program.endsWith('.js') ? [process.execPath, [program]] : [program, []];
    const child = spawn(command, [...before, ...all], { env: this.env, stdio: ['ignore', 'pipe', 'pipe', 'ipc'] });
    for (const stream of [child.stdout!, child.stderr!])
      stream.setEncoding('utf8').on('data', (text: string) => {
        this.output += text;
      });
    return child;
  }

  /** Starts the app. If it has ended, it starts again with the same data. */
  async restart(...args: string[]): Promise<void> {
    await this.#pages?.close();
    await rm(portFile(this.dataDir), { force: true });
    this.process = this.launch(...args);
    this.#pages = await AppPages.connect(this.dataDir, this.process).catch((e: Error) => {
      throw new Error(`${e.message}\n${this.output}`, { cause: e });
    });
  }

  /** For a launch that is expected to end: a second one, or one that fails. */
  async launchAgain(...args: string[]): Promise<{ code: number | null; output: string }> {
    const before = this.output.length;
    const child = this.launch(...args);
    const code = await new Promise<number | null>(r => child.once('close', r));
    return { code, output: this.output.slice(before) };
  }

  /** The exit code, once the app has ended. */
  async ended(ms?: number): Promise<number | null> {
    const { process } = this;
    await until('the end of the app', () => process.exitCode !== null || process.signalCode !== null, ms);
    return process.exitCode;
  }

  /** Sets what a replaced program prints from now on. It fails until then. */
  answer(program: string, text: string): Promise<void> {
    return writeFile(join(this.folder, `${program}.answer`), text);
  }
  /** The arguments that a replaced program was called with, a line for each call. */
  async asked(program: string): Promise<string> {
    return readFile(join(this.folder, `${program}.log`), 'utf8').catch(() => '');
  }

  /** Sends real key presses and mouse clicks, in xdotool's words, such as "key", "ctrl+w". Playwright's never reach the browser. */
  async xdotool(...args: (string | number)[]): Promise<string> {
    const done = await run('xdotool', args.map(String).map(withKeyNumber), { env: { DISPLAY: this.display?.name } });
    if (!done.ok) throw new Error(done.stderr);
    return done.stdout;
  }

  /** Moves the real mouse to a point of the screen. A new view gets no clicks until it has been drawn, so this waits for that. */
  async pointAt(page: Page, x: number, y: number): Promise<void> {
    const watch = await page.evaluateHandle(() => {
      const mouse = { moved: false };
      addEventListener('mousemove', () => (mouse.moved = true), { once: true });
      return mouse;
    });
    await until('the mouse', async () => {
      await this.xdotool('mousemove', x + 1, y, 'mousemove', x, y);
      return watch.evaluate(({ moved }) => moved);
    });
  }

  /** The page at an address: "/index.html" names a window, "http://…" the inside of a view. */
  page = async (address: string): Promise<Page> => {
    const page = await this.#pages!.page(address);
    if (!address.startsWith('/')) return page;
    page.off('pageerror', noteUncaught).on('pageerror', noteUncaught);
    await page.waitForLoadState('domcontentloaded'); // a click on a button without its listener would be lost
    return page;
  };
  /** The paths of the pages that the open windows show. */
  windows = (): Promise<string[]> => this.#pages!.windows();
  /** Needed once a page has crashed. */
  forgetPages = async (): Promise<void> => this.#pages?.forget();

  /** Where agents find the local bridge: in the configuration file that the app writes for them. */
  async bridgeAddress(): Promise<{ url: string; headers: Record<string, string> }> {
    const config = await until('the bridge', () =>
      readFile(join(this.dataDir, 'mcp/quorvel-claude.json'), 'utf8').catch(() => null),
    );
    return (JSON.parse(config) as { mcpServers: { quorvel: { url: string; headers: Record<string, string> } } }).mcpServers
      .quorvel;
  }

  /** The command lines of the app and of everything that it has started and that still runs. */
  async processes(): Promise<string[]> {
    const ids = (await readdir('/proc')).filter(name => /^\d+$/.test(name));
    const found = await Promise.all(
      ids.map(async id => {
        const read = (file: string) => readFile(`/proc/${id}/${file}`, 'utf8').catch(() => '');
        const [command, variables] = await Promise.all([read('cmdline'), read('environ')]);
        // The browser's processes overwrite their environment, but their arguments name the profile.
        const isOurs = variables.split('\0').includes(`HOME=${this.folder}`) || command.includes(this.dataDir);
        return isOurs ? [command.replaceAll('\0', ' ')] : [];
      }),
    );
    return found.flat();
  }

  async stop(): Promise<void> {
    await this.#pages?.close();
    if (this.process && this.process.exitCode === null && this.process.signalCode === null) {
      this.process.kill();
      await this.ended();
    }
    this.display?.server.kill();
    await until('the files to be free', () =>
      rm(this.folder, { recursive: true, force: true }).then(
        () => !existsSync(this.folder),
        () => false,
      ),
    );
  }
}
