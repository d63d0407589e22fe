// How the app ends: when its user quits, when the desktop ends the session, or after the browser has died.
import { sleep, within, type Signal } from '../../system/signal.js';
import type { Browser } from './browser.js';
import { BROWSER_DIED } from './start-failure.js';

/** When a session ends, the desktop ends all programs at once. The browser may end before this process gets its signal. */
const SESSION_END_MS = 1500;
/** The time limit for listeners that stop child processes. */
const WILL_QUIT_MS = 10_000;
const BROWSER_CLOSE_MS = 5000;

export interface EndingOptions {
  willQuit: Signal<[], Promise<void>>;
  removeSignedOutStores: () => Promise<unknown>;
  /** Asks in a message box of the desktop, and returns the index of the pressed button. */
  askOrNotify: (message: string, buttons: string[]) => Promise<number | null>;
  startAgain: () => void;
}

export function createEnding({ willQuit, removeSignedOutStores, askOrNotify, startAgain }: EndingOptions) {
  let browser: Browser | undefined;
  let save = async (): Promise<unknown> => undefined;
  let hasBegun = false;
  /** The browser has died, and the user is being asked whether to start again. */
  let isAsking = false;
  /** This process was told to end by a signal, as at the end of the desktop's session. */
  let isTold = false;

  async function closeBrowser({ process: running, pipe }: Browser): Promise<void> {
    if (running.exitCode !== null || running.signalCode !== null) return;
    // A full disk must not keep the app from ending.
    const saved = save().catch(e => console.warn('[session] could not save cookies', e));
    await within(BROWSER_CLOSE_MS, saved, null);
    const gone = new Promise(resolve => running.once('exit', resolve));
    pipe.sendAndForget('Browser.close');
    await within(BROWSER_CLOSE_MS, gone, null);
    running.kill('SIGKILL');
  }

  /** The listeners stop the app's child processes, so they run however the app ends. */
  async function end(code: number, lastWords?: () => Promise<void>): Promise<void> {
    if (hasBegun) return;
    hasBegun = true;
    await within(WILL_QUIT_MS, Promise.allSettled(willQuit.emit()), null);
    if (browser) await closeBrowser(browser);
    await removeSignedOutStores();
    await lastWords?.();
    process.exit(code);
  }

  async function offerNewStart(): Promise<void> {
    isAsking = true;
    await sleep(SESSION_END_MS);
    if (isTold) return;
    const pressed = await askOrNotify(BROWSER_DIED, ['Start again', 'Quit']);
    if (pressed === 0) process.once('exit', startAgain);
  }

  return {
    end,
    hasBegun: () => hasBegun,

    /** Called when the user starts the app once more. True if this process is ending, so that the new one starts by itself. */
    yieldsToNewStart(): boolean {
      if (isAsking) setImmediate(() => process.exit(1));
      return hasBegun;
    },

    /** `first` saves what has to be saved before the browser closes. */
    saveFirst(first: () => Promise<unknown>): void {
      save = first;
    },

    /** From now on the app ends with its browser, and on a signal. */
    watch(started: Browser, onDied: (exitCode: number | null, signal: NodeJS.Signals | null) => void): void {
      browser = started;
      browser.process.once('exit', (exitCode, signal) => {
        if (!hasBegun) onDied(exitCode, signal);
        void end(1, exitCode === 0 ? undefined : offerNewStart); // the browser exits with 0 when it was told to close
      });
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
        process.on(signal, () => {
          isTold = true;
          if (isAsking) process.exit(0);
          void end(0);
        });
      }
    },
  };
}
