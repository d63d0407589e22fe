// Starts the platform without the app, and runs in its main process what a test sends (see test-platform.ts).
import { fileURLToPath } from 'node:url';
import { createApp } from '../src/platform/chromium/index.js';
import type { Platform } from '../src/platform/platform.js';

const option = (name: string) => process.argv.find(a => a.startsWith(`--${name}=`))?.slice(name.length + 3);
const app = createApp({
  name: 'Quorvel Test',
  launcher: { command: ['/bin/true'], icon: '/icons/quorvel.png' },
  ui: option('ui') ?? fileURLToPath(new URL('../../dev/platform-ui', import.meta.url)),
  headless: process.argv.includes('--headless'),
  dataDir: option('user-data-dir')!,
});
const log: unknown[] = [];
let platform: Platform | null;

process.on('message', async ({ n, source, args }: { n: number; source: string; args: unknown[] }) => {
  try {
    const f = (0, eval)(`(${source})`) as (...a: unknown[]) => unknown; // oxlint-disable-line no-eval
    process.send!({ n, value: await f(platform, log, ...args) });
  } catch (e) {
    process.send!({ n, error: String(e) });
  }
});

process.on('disconnect', () => void app.quit({ force: true }));
app.onSecondInstance(argv => void log.push({ second: argv }));
app.onWillQuit(() => console.log('will quit'));
try {
  platform = await app.start();
  if (!platform) {
    console.log('has our arguments');
    process.exit(0);
  }
} catch (e) {
  console.error((e as Error).message);
  process.exit(1);
}
console.log('started');
