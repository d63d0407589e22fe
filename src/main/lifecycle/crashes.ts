// Crashes are written down; the workbench's page comes back by itself.
import type { App, AppWindow } from '../../platform/platform.js';
import { describeError, type WriteMainLog } from './main-log.js';

const CRASH_RELOAD_MIN_INTERVAL_MS = 30_000;
/** A page that ended in these ways did not crash. */
const BENIGN_EXIT_REASONS = ['clean-exit', 'killed'];

export function installCrashHandlers(o: {
  app: App;
  writeMainLog: WriteMainLog;
  getWorkbench: () => AppWindow | null;
  now?: () => number;
}): void {
  const { app, writeMainLog, now = Date.now } = o;
  let lastCrashReloadAt = 0;
  process.on('uncaughtException', e => {
    console.error('[main] uncaught exception', e);
    writeMainLog('uncaughtException', describeError(e));
  });
  process.on('unhandledRejection', e => {
    console.error('[main] unhandled rejection', e);
    writeMainLog('unhandledRejection', describeError(e));
  });
  app.onChildGone(({ type, reason, exitCode }) => writeMainLog('child-process-gone', `${type} ${reason} exitCode=${exitCode}`));
  app.onUnresponsive(url => writeMainLog('unresponsive', url));
  app.onPageGone(({ window, url, reason, exitCode }) => {
    writeMainLog('render-process-gone', `${reason} exitCode=${exitCode} url=${url}`);
    if (!window || window !== o.getWorkbench() || BENIGN_EXIT_REASONS.includes(reason)) return;
    if (now() - lastCrashReloadAt < CRASH_RELOAD_MIN_INTERVAL_MS) return; // it crashes while it loads
    lastCrashReloadAt = now();
    void window.reload();
  });
}
