/*
 * Drives the updater without a network, a desktop or real time. Fixture plays all of these and
 * records what the updater does: the states it presents in shown, its message boxes in boxes, and
 * installing, relaunching and quitting in log. A test sets what the feed offers, starts a check,
 * and ends the download itself through arrive. The updater goes on working in promises that the
 * test does not hold, so settled has to be awaited before the results are compared.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { UpdateState } from '../../contract/update.js';
import { Signal } from '../../system/signal.js';
import { answerBox, createUpdater } from './updater.js';
import type { UpdateSource } from './source.js';

const MINUTE = 60_000;
/**
 * Node runs the waiting promise callbacks before the next setImmediate callback, so chains of
 * already settled promises are finished by then.
 */
const settled = () => new Promise(r => setImmediate(r));

/** A simulated update server, desktop and clock. */
class Fixture {
  offered: string | Error = '1.0.0';
  checks = 0;
  /** Ends the current download. */
  arrive: (e?: Error) => void = () => {};
  progress: (percent: number) => void = () => {};
  installFails: Error | null = null;
  workbench = true;
  shown: UpdateState[] = [];
  boxes: string[] = [];
  /** The button that the user presses; undefined stands for Enter. */
  press: number | undefined = 1;
  log: string[] = [];
  timers: { ms: number; f: () => void }[] = [];
  wake = new Signal();
  willQuit = new Signal<[], void | Promise<void>>();

  source: UpdateSource = {
    newest: async () => {
      this.checks++;
      if (this.offered instanceof Error) throw this.offered;
      return { version: this.offered, system: '', file: '', size: 1, sha512: '', notes: '<li>New</li>' };
    },
    // The promise stays open until the test calls arrive, with an error if the download is to
    // fail.
    download: (_, onProgress) => {
      this.progress = onProgress;
      return new Promise((resolve, reject) => {
        this.arrive = e => (e ? reject(e) : resolve());
      });
    },
    install: async () => {
      if (this.installFails) throw this.installFails;
      this.log.push('installed');
    },
  };

  /**
   * Class fields are set in their order, and create reads wake, willQuit and source at once, so
   * this line has to stay below them.
   */
  updater = this.create(this.source);
  create(source: UpdateSource | null) {
    return createUpdater({
      app: {
        onWake: this.wake.on,
        onWillQuit: this.willQuit.on,
        // Emits willQuit too, so if the updater installed a second time while quitting, the log
        // would show it.
        quit: async () => {
          this.log.push('quit');
          await Promise.all(this.willQuit.emit());
        },
      },
      dialogs: { message: async ({ message, defaultId = 1 }) => (this.boxes.push(message), this.press ?? defaultId) },
      version: '1.0.0',
      source,
      // push returns the new length, which is at least 1. So the result is true exactly when a
      // workbench is open, and only then is the state recorded.
      present: state => this.workbench && this.shown.push(state) > 0,
      relaunch: () => this.log.push('relaunched'),
      // Nothing fires by itself; a test runs a timer through pass. The returned function cancels
      // the timer by taking it off the list.
      after: (ms, f) => {
        const timer = { ms, f };
        this.timers.push(timer);
        return () => void (this.timers = this.timers.filter(t => t !== timer));
      },
    });
  }
  /** Runs the timer with this number of minutes. */
  pass(minutes: number): void {
    const timer = this.timers.find(t => t.ms === minutes * MINUTE)!;
    // The timer leaves the list when it fires, so a timer of 60 minutes that is found after
    // pass(60) is a new one.
    this.timers = this.timers.filter(t => t !== timer);
    timer.f();
  }
}

let f: Fixture;
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  f = new Fixture();
});

test('an update is found, downloaded once, and installed when the app ends', async () => {
  f.offered = '1.1.0';
  expect(await Promise.all([f.updater.checkNow(), f.updater.checkNow()])).toEqual([
    { result: 'updating', version: '1.1.0' },
    { result: 'updating', version: '1.1.0' },
  ]);
  // These are shown as 0, 50 and 50. A percentage equal to the last one is not presented again, so
  // with the initial 0 only two downloading states remain.
  for (const percent of [0.2, 49.6, 50.4]) f.progress(percent);
  expect(await f.updater.checkNow()).toEqual({ result: 'updating', version: '1.1.0' });
  expect(f.checks).toBe(1);
  f.arrive();
  await settled();
  expect(f.shown.map(s => `${s.status} ${s.percent}`)).toEqual(['downloading 0', 'downloading 50', 'ready 100']);
  expect(f.updater.updateState()).toEqual({ status: 'ready', version: '1.1.0', percent: 100, notes: '- New', error: null });
  expect(f.boxes).toEqual([]);
  expect(f.log).toEqual([]);
  // Up to here the update was only ready; the end of the app is what installs it.
  await Promise.all(f.willQuit.emit());
  expect(f.log).toEqual(['installed']);
});

test('without a workbench, a finished download asks; "Restart now", which Enter presses, installs before the app ends', async () => {
  f.workbench = false;
  // The box then answers with its own default button, so this also tests which button that is.
  f.press = undefined;
  f.offered = '1.1.0';
  await f.updater.checkNow();
  f.arrive();
  await settled();
  expect(f.boxes).toEqual(['Quorvel 1.1.0 is ready to install.']);
  expect(f.log).toEqual(['installed', 'relaunched', 'quit']);
});

test('if an update cannot be installed, the user is told, and the app continues', async () => {
  f.offered = '1.1.0';
  f.installFails = new Error('The disk is full.');
  await f.updater.installNow(); // no update is ready
  await f.updater.checkNow();
  f.arrive();
  await settled();
  await f.updater.installNow();
  // The log stays empty: after a failed install the app is neither relaunched nor quit.
  expect(f.shown.at(-1)).toMatchObject({ status: 'error', error: 'The disk is full.', reveal: true });
  expect(f.log).toEqual([]);
});

test('checks come at the start, every hour and on waking; a failed one again after 5 minutes', async () => {
  f.offered = new Error('No network.');
  f.updater.startAutoUpdates();
  // The second call must change nothing: there is still one check, and one timer of each length.
  f.updater.startAutoUpdates();
  await settled();
  expect(f.checks).toBe(1);
  expect(f.timers.map(t => t.ms / MINUTE).sort((a, b) => a - b)).toEqual([5, 60]);
  f.pass(5);
  await settled();
  expect(f.checks).toBe(2);
  expect(f.updater.updateState().status).toBe('idle');
  f.offered = '1.0.0';
  f.wake.emit();
  await settled();
  expect(f.timers.map(t => t.ms / MINUTE)).toEqual([60]); // a successful check cancels the second try
  f.pass(60);
  await settled();
  // The start, the second try, the waking and the hour make four.
  expect(f.checks).toBe(4);
  expect(f.timers.map(t => t.ms / MINUTE)).toEqual([60]);
});

test('a failed download is an error until the next check tries again', async () => {
  f.offered = '1.1.0';
  await f.updater.checkNow();
  f.arrive(new Error('It broke off.'));
  await settled();
  expect(f.updater.updateState()).toMatchObject({ status: 'error', error: 'It broke off.' });
  // The feed still offers 1.1.0, so this check begins a new download and clears the old error.
  await f.updater.checkNow();
  expect(f.updater.updateState()).toMatchObject({ status: 'downloading', error: null, percent: 0 });
});

test('a build without a feed never asks for one', async () => {
  const updater = f.create(null);
  updater.startAutoUpdates();
  expect(await updater.checkNow()).toEqual({ result: 'dev', version: '1.0.0' });
  expect([f.checks, f.timers]).toEqual([0, []]);
  await updater.checkForUpdatesInteractive();
  expect(f.boxes).toEqual(['Updates are only available in installed builds.']);
});

/** [what the feed offers, the state before, whether a workbench is open] and what the user sees. */
test.each<[string | Error, 'idle' | 'downloading' | 'ready', boolean, string[], boolean]>([
  ['1.0.0', 'idle', true, ["You're up to date (version 1.0.0)."], false],
  ['0.9.0', 'idle', true, ["You're up to date (version 1.0.0)."], false],
  [new Error('No network.'), 'idle', true, ['Could not check for updates.'], false],
  ['1.1.0', 'idle', true, [], true],
  ['1.1.0', 'idle', false, ['Downloading Quorvel 1.1.0.'], false],
  ['1.1.0', 'downloading', true, [], true],
  ['1.1.0', 'downloading', false, [], false],
  ['1.1.0', 'ready', true, [], true],
  ['1.1.0', 'ready', false, ['Quorvel 1.1.0 is ready to install.'], false],
])('the menu finds %s while %s, workbench open: %s', async (offered, before, workbench, boxes, revealed) => {
  f.offered = offered;
  // This check starts the download. In the "downloading" rows it is never ended, and in the
  // "ready" rows arrive completes it.
  if (before !== 'idle') await f.updater.checkNow();
  if (before === 'ready') f.arrive();
  await settled();
  // Changed only now: had the workbench been closed earlier, the finished download would have
  // opened a box of its own, and boxes would hold one too many.
  f.workbench = workbench;
  // Drops the states from the preparation, so that only those caused by the menu are examined.
  f.shown = [];
  await f.updater.checkForUpdatesInteractive();
  expect(f.boxes).toEqual(boxes);
  expect(f.shown.some(s => s.reveal)).toBe(revealed);
  // reveal belongs to a single presentation. If it stayed in the state, a page asking later would
  // get it again.
  expect(f.updater.updateState().reveal).toBeUndefined();
  expect(f.timers).toEqual([]); // the user has got an answer, so there is no automatic second try
});

test('the message box contains the reason for a failed check', () => {
  // Called directly, because the fixture records only the message of a box and not its detail.
  expect(answerBox({ result: 'error', version: '1.0.0', error: 'No network.' })).toMatchObject({
    kind: 'error',
    detail: 'No network.',
  });
});
