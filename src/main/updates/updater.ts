// Keeps installed builds up to date: looks for a newer one, downloads it, and installs it when the app ends.
import type { UpdateCheck, UpdateState } from '../../contract/update.js';
import type { App, Dialogs, Off } from '../../platform/platform.js';
import { isUpdate, plainNotes, type Release } from './feed.js';
import type { UpdateSource } from './source.js';

const UPDATE_CHECK_INTERVAL_MS = 60 * 60_000;
const UPDATE_RETRY_MS = 5 * 60_000;
const RESTART_BUTTON = 0;

type Box = Omit<Parameters<Dialogs['message']>[0], 'parent'>;

const readyBox = (version: string): Box => ({
  title: 'Update ready',
  kind: 'info',
  message: `Quorvel ${version} is ready to install.`,
  detail: 'Restart the app to finish updating, or it will update the next time you quit.',
  buttons: ['Restart now', 'Later'],
  defaultId: RESTART_BUTTON,
});

/** The result of the user's check for updates, if there is no workbench to show it. */
export function answerBox({ result, version, error = '' }: UpdateCheck): Box {
  const buttons = ['OK'];
  if (result === 'dev') return { kind: 'info', message: 'Updates are only available in installed builds.', buttons };
  if (result === 'current') return { kind: 'info', message: `You're up to date (version ${version}).`, buttons };
  if (result === 'error') return { kind: 'error', message: 'Could not check for updates.', detail: error, buttons };
  const detail = 'You will be asked to restart when it is ready.';
  return { kind: 'info', message: `Downloading Quorvel ${version}.`, detail, buttons };
}

function startTimer(ms: number, f: () => void): Off {
  const timer = setTimeout(f, ms).unref();
  return () => clearTimeout(timer);
}

export type Updater = ReturnType<typeof createUpdater>;

export function createUpdater(options: {
  app: Pick<App, 'onWake' | 'onWillQuit' | 'quit'>;
  dialogs: Pick<Dialogs, 'message'>;
  version: string;
  /** Null if this build cannot update itself. */
  source: UpdateSource | null;
  /** Shows a state in the workbench. False if there is none. */
  present: (state: UpdateState) => boolean;
  /** Starts the app again once this process has ended. */
  relaunch: () => void;
  after?: (ms: number, f: () => void) => Off;
}) {
  const { app, dialogs, source, present, after = startTimer } = options;
  const installed = options.version;
  let state: UpdateState = { status: 'idle', version: null, percent: 0, notes: '', error: null };
  let started = false;
  let looking: Promise<Release | null> | null = null;
  let cancelRetry: Off = () => {};
  let installing: Promise<void> | null = null;

  const underWay = () => state.status === 'downloading' || state.status === 'ready';

  function change(patch: Partial<UpdateState>): void {
    state = { ...state, ...patch };
    if (!present(state) && state.status === 'ready') void offerRestart();
  }

  async function offerRestart(): Promise<void> {
    if ((await dialogs.message(readyBox(state.version!))) === RESTART_BUTTON) await installNow();
  }

  async function download(from: UpdateSource, release: Release): Promise<void> {
    const { version, notes } = release;
    change({ status: 'downloading', version, percent: 0, notes: plainNotes(notes), error: null });
    try {
      await from.download(release, exact => {
        const percent = Math.round(exact);
        if (percent !== state.percent) change({ percent });
      });
      change({ status: 'ready', percent: 100 });
    } catch (e) {
      console.error('[updater]', e);
      change({ status: 'error', error: (e as Error).message });
    }
  }

  async function look(from: UpdateSource): Promise<Release | null> {
    const release = await from.newest();
    if (!isUpdate(release.version, installed)) return null;
    void download(from, release);
    return release;
  }

  async function check(): Promise<UpdateCheck> {
    if (!source) return { result: 'dev', version: installed };
    if (underWay()) return { result: 'updating', version: state.version! };
    try {
      looking ??= look(source).finally(() => {
        looking = null;
      });
      const release = await looking;
      return release ? { result: 'updating', version: release.version } : { result: 'current', version: installed };
    } catch (e) {
      const error = (e as Error).message;
      console.error('[updater]', error); // one line is enough, as this happens every hour without a network
      return { result: 'error', version: installed, error };
    }
  }

  async function checkNow(): Promise<UpdateCheck> {
    cancelRetry();
    const answer = await check();
    if (answer.result === 'error') {
      cancelRetry();
      cancelRetry = after(UPDATE_RETRY_MS, () => void checkNow());
    }
    return answer;
  }

  /** Does nothing unless an update is ready. The user has chosen to restart, so running work ends without another question. */
  async function installNow(): Promise<void> {
    if (!source || state.status !== 'ready' || installing) return;
    installing = source.install();
    try {
      await installing;
    } catch (e) {
      console.error('[updater]', e);
      installing = null;
      const error = (e as Error).message;
      state = { ...state, status: 'error', error };
      if (present({ ...state, reveal: true })) return;
      const message = `Quorvel ${state.version} could not be installed.`;
      return void (await dialogs.message({ kind: 'error', message, detail: error, buttons: ['OK'] }));
    }
    options.relaunch();
    await app.quit({ force: true });
  }

  app.onWillQuit(async () => {
    if (!source || state.status !== 'ready') return;
    installing ??= source.install();
    await installing.catch(e => console.error('[updater]', e));
  });

  return {
    checkNow,
    installNow,
    updateState: () => state,

    startAutoUpdates(): void {
      if (started || !source) return;
      started = true;
      const hourly = () => {
        void checkNow();
        after(UPDATE_CHECK_INTERVAL_MS, hourly);
      };
      hourly();
      app.onWake(() => void checkNow());
    },

    /** Looks for updates at the user's request, and always shows a result. */
    async checkForUpdatesInteractive(): Promise<void> {
      const before = underWay();
      const answer = await check();
      if (answer.result === 'updating' && present({ ...state, reveal: true })) return;
      if (!before) await dialogs.message(answerBox(answer));
      else if (state.status === 'ready') await offerRestart();
    },
  };
}
