// What a message between the page and the main process costs, compared to one of the browser's own debugging protocol.
import type { ChromiumWindow } from '../../src/platform/chromium/window.js';
import { TestPlatform } from '../test-platform.js';
import { quantile, type BenchRow } from './row.js';

declare const bench: { ask(): Promise<unknown>; onPiece(f: (piece: string) => void): () => void };

const CALLS = 10_000;
const PIECES = 1600;
const PIECE = 64 * 1024;

export async function benchMessages(): Promise<BenchRow[]> {
  const app = await TestPlatform.start();
  try {
    await app.run(async p => {
      p.channels.handle('bench:ask', () => 'answer');
      const members = {
        ask: { kind: 'invoke', channel: 'bench:ask', args: [] },
        onPiece: { kind: 'subscribe', channel: 'bench:piece' },
      } as const;
      await p.windows.open({ page: '/index.html', bridge: { name: 'bench', members } });
    });
    const page = await app.page('/index.html');
    const calls = await page.evaluate(async times => {
      const taken: number[] = [];
      for (let i = 0; i < times; i++) {
        const from = performance.now();
        await bench.ask();
        taken.push(performance.now() - from);
      }
      return taken;
    }, CALLS);
    const bareCalls = await app.run(async (p, _, times) => {
      const { page } = p.windows.all()[0] as ChromiumWindow;
      const taken: number[] = [];
      for (let i = 0; i < times; i++) {
        const from = performance.now();
        await page.send('Runtime.evaluate', { expression: '0' });
        taken.push(performance.now() - from);
      }
      return taken;
    }, CALLS);

    await page.evaluate(() => {
      const seen = { characters: 0 };
      bench.onPiece(piece => (seen.characters += piece.length));
      Object.assign(window, { seen });
    });
    const perSecond = await app.run(
      async (p, _, pieces, size) => {
        const window = p.windows.all()[0] as ChromiumWindow;
        const text = 'A line of plain text.\n'.repeat(size).slice(0, size);
        const expression = `void ${JSON.stringify(text)}`;
        const rate = async (send: () => Promise<unknown>) => {
          const from = performance.now();
          await Promise.all(Array.from({ length: pieces }, send));
          return (pieces * size) / 1e6 / ((performance.now() - from) / 1000);
        };
        return {
          app: await rate(() => window.push('bench:piece', text)),
          bare: await rate(() => window.page.send('Runtime.evaluate', { expression })),
        };
      },
      PIECES,
      PIECE,
    );
    const seen = await page.evaluate(() => (window as unknown as { seen: { characters: number } }).seen.characters);
    if (seen !== PIECES * PIECE) throw new Error(`The page saw ${seen} characters of ${PIECES * PIECE}.`);

    return [
      {
        name: 'A call from page to main process, median',
        unit: 'ms',
        app: quantile(calls),
        bare: quantile(bareCalls),
        limit: { more: 1 },
      },
      {
        name: '99 of 100 such calls',
        unit: 'ms',
        app: quantile(calls, 0.99),
        bare: quantile(bareCalls, 0.99),
        limit: { more: 3 },
      },
      { name: 'Text pushed to the page, 64 KiB at a time', unit: 'MB/s', ...perSecond, limit: { leastTimes: 0.6 } },
    ];
  } finally {
    await app.stop();
  }
}
