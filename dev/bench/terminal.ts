// A terminal tab, compared to its parts alone: the widget without a program, and the pseudo-terminal without the app.
import { readFile, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Terminal } from '@xterm/headless';
import type { Page } from 'playwright-core';
import { TestApp } from '../test-app.js';
import type { Qv } from '../../src/contract/channels.js';
import { loadPseudoTerminals } from '../../src/system/pseudo-terminal.js';
import { sleep } from '../../src/system/signal.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { quantile, type BenchRow } from './row.js';

declare const qv: Qv;

const FLOOD_LINE = `\x1b[32m ok \x1b[0m src/shop/cart.test.ts \x1b[2m${'adds an item to the cart '.repeat(2)}\x1b[0m\n`;
const FLOOD_LINES = 360_000;
const FLOOD_MB = (FLOOD_LINE.length * FLOOD_LINES) / 1e6;
const FLOODS = 3;
const INTERRUPTS = 5;
const KEYS = 100;
/** Faster than anybody types. */
const KEY_PAUSE_MS = 50;

async function repeat(times: number, measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let i = 0; i < times; i++) values.push(await measure());
  return quantile(values);
}

/** Milliseconds from a key to the picture in which the shell's prompt is back. */
async function timeToPrompt(page: Page, key: string): Promise<number> {
  const watch = await page.evaluateHandle(() => ({
    done: new Promise<number>(resolve => {
      const onKey = ({ timeStamp }: KeyboardEvent) => {
        const look = () => {
          const screen = document.querySelector('.xterm-rows')!.textContent.trim();
          if (screen.endsWith('ready>')) resolve(performance.now() - timeStamp);
          else requestAnimationFrame(look);
        };
        look();
      };
      addEventListener('keydown', onKey, { capture: true, once: true });
    }),
  }));
  await page.keyboard.press(key);
  return watch.evaluate(({ done }) => done);
}

async function typeCommand(page: Page, command: string): Promise<void> {
  await page.keyboard.type(command);
  await page.locator('.xterm-rows', { hasText: `ready> ${command}` }).waitFor();
}

/** Seconds that a widget of the same size takes for the flood when nothing else is in its way. */
async function timeBareWidget(page: Page): Promise<number> {
  return page.evaluate(
    async ([line, lines]) => {
      const { Terminal: Widget } = window as unknown as {
        Terminal: new (options: object) => Terminal & { open(box: Element): void };
      };
      const box = document.body.appendChild(document.createElement('div'));
      box.style.cssText = 'position:fixed;inset:0;contain:strict;background:black';
      const { fontFamily } = getComputedStyle(document.querySelector('.xterm-rows')!);
      const widget = new Widget({
        cols: 100,
        rows: document.querySelector('.xterm-rows')!.children.length,
        scrollback: 5000,
        fontFamily,
        fontSize: 13,
      });
      box.className = 'terminal-box';
      widget.open(box);
      const piece = line.replace('\n', '\r\n').repeat(1000);
      const from = performance.now();
      for (let written = 0; written < lines; written += 1000) widget.write(piece);
      await new Promise<void>(resolve => widget.write('', resolve));
      const taken = (performance.now() - from) / 1000;
      widget.dispose();
      box.remove();
      return taken;
    },
    [FLOOD_LINE, FLOOD_LINES] as const,
  );
}

async function timeInterrupt(page: Page): Promise<number> {
  await typeCommand(page, 'yes');
  await page.keyboard.press('Enter');
  await sleep(1000); // by now, everything that can queue up has done so
  return timeToPrompt(page, 'Control+c');
}

/** From the key to its parsed echo: the widget parses the answer to a key at once, before this listener's turn. */
async function timeEcho(page: Page): Promise<number> {
  const watch = await page.evaluateHandle(() => ({
    done: new Promise<number>(resolve => {
      const onKey = ({ timeStamp }: KeyboardEvent) => {
        const stop = qv.terminal.onData(() => {
          stop();
          resolve(performance.now() - timeStamp);
        });
      };
      addEventListener('keydown', onKey, { capture: true, once: true });
    }),
  }));
  await sleep(KEY_PAUSE_MS);
  await page.keyboard.press('x');
  return watch.evaluate(({ done }) => done);
}

async function timeBareEcho(cwd: string): Promise<number> {
  const spawn = await loadPseudoTerminals();
  const pty = spawn({ file: '/bin/cat', args: [], cwd, env: {}, cols: 100, rows: 40 });
  const median = await repeat(KEYS, async () => {
    const from = performance.now();
    await new Promise<void>(resolve => {
      const stop = pty.onData(() => resolve(stop()));
      pty.write('x');
    });
    return performance.now() - from;
  });
  await pty.kill();
  return median;
}

export async function benchTerminal(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop' });
  const app = await TestApp.prepare();
  try {
    await writeFile(join(app.folder, '.profile'), "PS1='ready> '\n");
    await writeFile(join(app.folder, 'flood'), FLOOD_LINE.repeat(FLOOD_LINES));
    await prepareSignedIn(app.dataDir, server.url);
    await app.restart();
    const page = await app.page('/index.html');
    await page.getByRole('button', { name: 'New terminal' }).click();
    await page.locator('.xterm-rows', { hasText: 'ready>' }).waitFor();

    const flood = await repeat(FLOODS, async () => {
      await typeCommand(page, 'cat flood');
      return (await timeToPrompt(page, 'Enter')) / 1000;
    });
    // Read once: with each further copy of its classes, the browser runs the widget more slowly.
    await page.evaluate(await readFile(createRequire(import.meta.url).resolve('@xterm/xterm'), 'utf8'));
    const bareFlood = await repeat(FLOODS, () => timeBareWidget(page));
    const interrupt = await repeat(INTERRUPTS, () => timeInterrupt(page));
    const echo = await repeat(KEYS, () => timeEcho(page));
    return [
      {
        name: 'A flood of coloured lines in a terminal',
        unit: 'MB/s',
        app: FLOOD_MB / flood,
        bare: FLOOD_MB / bareFlood,
        limit: { leastTimes: 1 / 5 },
      },
      { name: 'Ctrl+C during a flood, until the prompt', unit: 'ms', app: interrupt, limit: { most: 300 } },
      {
        name: 'The echo of a key in a terminal',
        unit: 'ms',
        app: echo,
        bare: await timeBareEcho(app.folder),
        limit: { more: 5 },
      },
    ];
  } finally {
    await app.stop();
    await server.close();
  }
}
