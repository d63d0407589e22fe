// Logs crashes, and reloads the workbench's page after one.
import type { App, AppWindow } from '../../platform/platform.js';
import { describeError, type WriteMainLog } from './main-log.js';

const CRASH_RELOAD_MIN_INTERVAL_MS = 30_000;
/** Pages that ended for these reasons did not crash. */
const BENIGN_EXIT_REASONS = ['clean-exit', 'killed'];

export function installCrashHandlers({
  app,
  writeMainLog,
  isUp,
  getWorkbench,
  now = () => performance.now(),
}: {
  app: App;
  writeMainLog: WriteMainLog;
  /** The first window has opened. */
  isUp: () => boolean;
  getWorkbench: () => AppWindow | null;
  now?: () => number;
}): void {
  let lastCrashReloadAt = -Infinity;
  // If the output is closed, printing an exception would raise another one, without end.
  process.stderr.on('error', () => {});
  process.on('uncaughtException', e => {
    console.error('[main] uncaught exception', e);
    writeMainLog('uncaughtException', describeError(e));
    if (!isUp()) process.exit(1); // without a window, this process would only keep the app from being started again
  });
  process.on('unhandledRejection', e => {
    console.error('[main] unhandled rejection', e);
    writeMainLog('unhandledRejection', describeError(e));
  });
  app.onChildGone(({ type, reason, exitCode }) => writeMainLog('child-process-gone', `${type} ${reason} exitCode=${exitCode}`));
  app.onUnresponsive(url => writeMainLog('unresponsive', url));
  app.onPageGone(({ window, url, reason, exitCode }) => {
    writeMainLog('render-process-gone', `${reason} exitCode=${exitCode} url=${url}`);
    if (!window || window !== getWorkbench() || BENIGN_EXIT_REASONS.includes(reason)) return;
    if (now() - lastCrashReloadAt < CRASH_RELOAD_MIN_INTERVAL_MS) return; // a page that crashes while it loads would reload for ever
    lastCrashReloadAt = now();
    void window.reload();
  });
}
