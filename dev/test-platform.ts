// The platform without the app, controlled by a test: functions are sent as text and run in the main process.
import type { Platform } from '../src/platform/platform.js';
import { TestApp, until, type TestOptions } from './test-app.js';

export class TestPlatform extends TestApp {
  #last = 0;

  static override async start(o?: TestOptions): Promise<TestPlatform> {
    return (await super.start(o)) as TestPlatform;
  }
  static override async prepare(o?: TestOptions): Promise<TestPlatform> {
    return (await super.prepare({ program: 'build/dev/platform-app.js', ...o })) as TestPlatform;
  }

  override async restart(...args: string[]): Promise<void> {
    const before = this.output.length;
    await super.restart(...args);
    await until('the start', () => this.output.slice(before).includes('started'));
  }

  /** `log` is a list that is kept as long as the process runs. */
  run<T, A extends unknown[]>(f: (platform: Platform, log: unknown[], ...args: A) => T, ...args: A): Promise<Awaited<T>> {
    const n = ++this.#last;
    const { process } = this;
    return new Promise((resolve, reject) => {
      const onResult = (m: { n: number; value?: unknown; error?: string }) => {
        if (m.n !== n) return;
        process.off('message', onResult as () => void);
        if (m.error === undefined) resolve(m.value as Awaited<T>);
        else reject(new Error(m.error));
      };
      process.on('message', onResult as () => void);
      process.send({ n, source: f.toString(), args }, e => e && reject(e));
    });
  }
}
