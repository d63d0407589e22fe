// One run of the collector for one server, with its own engine, timers, hook listener and token.
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { nextPause } from '../../contract/next-pause.js';
import type { Secrets } from '../../platform/platform.js';
import { writeWhole } from '../../system/write-file.js';
import type { ApiRequestFunction } from '../servers/api-bridge.js';
import { FLUSH_INTERVAL_MS, MAX_BACKOFF_MS, SCAN_INTERVAL_MS, STATE_FILE, TOKEN_FILE } from './constants.js';
import { createDeviceToken, deviceRequest } from './device-token.js';
import { createEngine, type EngineOptions } from './engine.js';
import { claudeHookSettings, hookRelayCommand } from './hook-events.js';
import { KEY_HEADER, startHookServer } from './hook-server.js';
import type { BatchOutcome, IngestBatch } from './upload.js';
import { warn } from './warn.js';

/**
 * The folder under `dataDir` that holds the two files for the agents' hooks: the settings and the
 * header with the listener's key.
 */
const HOOKS_DIR = 'agent-hooks';
const CLAUDE_SETTINGS_FILE = 'claude-settings.json';
const KEY_FILE = 'key-header';
/** The statuses with which the server refuses a batch for good. */
const INVALID_STATUSES = [400, 413, 422];
const INTERVALS = { scan: SCAN_INTERVAL_MS, flush: FLUSH_INTERVAL_MS };

export interface RunOptions extends Omit<EngineOptions, 'statePath' | 'send'> {
  serverOrigin: string;
  dataDir: string;
  secrets: Secrets;
  apiRequest: ApiRequestFunction;
  /** Whether the stored device token belongs to the signed-in user. */
  confirmOwner: () => Promise<boolean>;
  /** The milliseconds between two scans, and between two uploads while the server accepts them. */
  intervals?: typeof INTERVALS | undefined;
}

export type TrackingRun = ReturnType<typeof startTrackingRun>;

export function startTrackingRun({
  serverOrigin,
  dataDir,
  secrets,
  apiRequest,
  confirmOwner,
  intervals = INTERVALS,
  ...engineOptions
}: RunOptions) {
  const ending = new AbortController();
  const ended = ending.signal;
  const token = createDeviceToken({ serverOrigin, file: join(dataDir, TOKEN_FILE), secrets, apiRequest, confirmOwner, ended });
  const engine = createEngine({ ...engineOptions, statePath: join(dataDir, STATE_FILE), send: sendBatch });
  const settingsFile = join(dataDir, HOOKS_DIR, CLAUDE_SETTINGS_FILE);
  // Backslashes would be read as escapes by such a shell, so only this path, which goes into the
  // relay command, gets forward slashes. `settingsFile` keeps the platform's own form.
  const keyFile = join(dataDir, HOOKS_DIR, KEY_FILE).replaceAll('\\', '/'); // for the shells on Windows
  let listening = false;
  let scanning = false;
  let flushTimer: NodeJS.Timeout | undefined;

  // Turns the server's answer into the outcome that decides what becomes of the batch. A 401 drops
  // the token and still ends as `failed`, so the sessions stay due and a later attempt asks
  // `ensureToken` again.
  async function sendBatch(batch: IngestBatch): Promise<BatchOutcome> {
    const bearer = await token.ensureToken();
    // `stop()` may have been called while the token was awaited, so the signal is checked again
    // before anything is sent.
    if (!bearer || ended.aborted) return 'failed';
    const { ok, status } = await deviceRequest(serverOrigin, bearer, '/sessions/batch', batch);
    if (status === 401) token.discard();
    if (ok) return 'accepted';
    if (INVALID_STATUSES.includes(status)) return 'invalid';
    warn('the server refuses all sessions', `The answer has the status ${status}.`);
    return 'failed';
  }

  async function runScan(): Promise<void> {
    // The interval fires whether or not the last scan has ended. A tick that meets a running scan
    // is dropped, not queued.
    if (scanning) return;
    scanning = true;
    await engine.scan().catch(e => warn('scan failed', e));
    scanning = false;
  }

  // Each upload sets the timer for the next one, so two never overlap. After a failure the pause
  // doubles: a delay of 10,000 ms leads to 20,000, or to `MAX_BACKOFF_MS` if that is less. A flush
  // that throws counts as a failure too, because `warn` returns undefined.
  function scheduleFlush(delay: number): void {
    flushTimer = setTimeout(async () => {
      const begun = performance.now();
      const accepted = await engine.flush().catch(e => warn('flush failed', e));
      const pause = accepted ? intervals.flush : Math.min(2 * delay, MAX_BACKOFF_MS);
      // `clearTimeout` in `stop()` can't reach a flush that is already running. Without this
      // check, such a flush would start the timers again after the end.
      if (!ended.aborted) scheduleFlush(nextPause(pause, performance.now() - begun));
    }, delay);
  }

  async function listenForHooks(): Promise<void> {
    const server = await startHookServer((...hook) => void engine.applyHook(...hook).catch(e => warn('hook failed', e)));
    // If the run ended while the server was starting, the abort event has already fired, and a
    // listener added now would never be called.
    if (ended.aborted) return server.close();
    ended.addEventListener('abort', () => server.close());
    const settings = claudeHookSettings(hookRelayCommand(server.url, keyFile));
    mkdirSync(dirname(settingsFile), { recursive: true });
    writeWhole(keyFile, `${KEY_HEADER}: ${server.key}\n`);
    writeWhole(settingsFile, JSON.stringify(settings, null, 2));
    // Set only after both files are written, so that `claudeSettings` never names a file whose key
    // is not there yet.
    listening = true;
  }

  // Nothing here is awaited. If the listener can't start, the scans and uploads go on without it.
  listenForHooks().catch(e => warn('hook listener failed', e));
  void runScan();
  const scanTimer = setInterval(() => void runScan(), intervals.scan);
  scheduleFlush(intervals.flush);

  return {
    serverOrigin,
    engine,
    deviceToken: token.ensureToken,
    // The file is looked for at each call, since it may have been deleted after the listener
    // started.
    claudeSettings: () => (listening && existsSync(settingsFile) ? settingsFile : null),
    stop(): void {
      // The abort comes first: it closes the hook server and keeps a running flush from setting a
      // new timer.
      ending.abort();
      clearInterval(scanTimer);
      clearTimeout(flushTimer);
      try {
        engine.close();
      } catch (e) {
        warn('could not save state', e);
      }
    },
  };
}
