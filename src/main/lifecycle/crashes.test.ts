/*
 * Checks when a crashed page is reloaded, using a fake app whose signal the test emits and a clock
 * that it moves by hand.
 */
import { expect, test } from 'vitest';
import type { App, AppWindow } from '../../platform/platform.js';
import { Signal } from '../../system/signal.js';
import { installCrashHandlers } from './crashes.js';

test('a crashed workbench is loaded again, but not if it has crashed a moment before', () => {
  let time = Date.now();
  let reloads = 0;
  const workbench = { reload: () => void reloads++ } as unknown as AppWindow;
  const pageGone = new Signal<Parameters<Parameters<App['onPageGone']>[0]>>();
  const app = { onPageGone: pageGone.on, onChildGone: () => {}, onUnresponsive: () => {} } as unknown as App;
  installCrashHandlers({ app, writeMainLog: () => {}, isUp: () => true, getWorkbench: () => workbench, now: () => time });
  const reloadsAfter = (
    ms: number,
    { reason = 'crashed', window = workbench }: { reason?: string; window?: AppWindow | null } = {},
  ) => {
    time += ms;
    pageGone.emit({ window, reason, url: '/index.html', exitCode: 1 });
    return reloads;
  };

  expect(reloadsAfter(0)).toBe(1);
  expect(reloadsAfter(29_000)).toBe(1);
  // Now 31 s after the reload: the crash at 29 s was ignored and did not restart the 30 s
  // interval.
  expect(reloadsAfter(2000)).toBe(2);
  // The interval is over, so only the reason prevents a reload here, and only the missing window
  // in the next call.
  expect(reloadsAfter(60_000, { reason: 'killed' })).toBe(2);
  expect(reloadsAfter(0, { window: null })).toBe(2);
});
