// Asks the user before a quit, a new sign-in, or the closing or reloading of the workbench ends running work. Then stops it.
import { counted } from '../../contract/counted.js';
import type { RunningCounts } from '../../contract/update.js';
import type { App, AppWindow, Dialogs, Views } from '../../platform/platform.js';

const BUTTON_QUIT = 0;
const BUTTON_CANCEL = 1;

export interface RunningWork {
  /** Chat turns whose process is still running. */
  chats: number;
  /** The terminals in which a program is running. An idle shell does not count. */
  terminals: { id: number; name: string }[];
  /** Commits, pushes and uploads that are still running. */
  unfinished: number;
}

function describe({ chats, terminals, unfinished }: RunningWork): string {
  const names = terminals.map(terminal => terminal.name).join(', ');
  return [
    chats > 0 && `${counted(chats, 'Home chat turn')} still answering`,
    terminals.length > 0 && `${counted(terminals.length, 'terminal')} with a running process (${names})`,
    unfinished > 0 && `${counted(unfinished, 'commit, push or upload', 'commits, pushes or uploads')} not finished yet`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** What would end the work, as the question names it. */
interface Ending {
  message: string;
  doing: string;
  button: string;
  /** Only these also end commits, pushes and uploads. */
  endsApp?: true;
  /** What happens if the work continues. */
  otherwise?: string;
}
const QUIT: Ending = { message: 'Quit Quorvel?', doing: 'Quitting', button: 'Quit anyway', endsApp: true };
const CLOSE: Ending = { message: 'Close the window?', doing: 'Closing the window', button: 'Close anyway', endsApp: true };
const RELOAD: Ending = { message: 'Reload the window?', doing: 'Reloading the window', button: 'Reload anyway' };
const SIGN_IN: Ending = {
  message: 'Your session ended. Sign in again now?',
  doing: 'The sign-in',
  button: 'Sign in now',
  otherwise:
    '\n\nAfter "Cancel" it goes on, but nothing can be loaded or saved. You are asked again later. "Sign out" leads to the sign-in sooner, and stops it, too.',
};

export type QuitGuard = ReturnType<typeof installQuitGuard>;

/** A forced quit, as for an update that the user has chosen to install, stops the work without asking. */
export function installQuitGuard(options: {
  app: Pick<App, 'onBeforeQuit' | 'onWillQuit' | 'quit'>;
  dialogs: Pick<Dialogs, 'message' | 'showAgain'>;
  getWindow: () => AppWindow | null;
  views: Pick<Views, 'all'>;
  runningChatCount: () => number;
  busyTerminals: () => Promise<RunningWork['terminals']>;
  unfinishedWork: () => number;
  /** What these two functions have stopped no longer counts as running, even if it takes a while to end. */
  stopAllChats: () => void;
  killAllTerminals: () => void;
}) {
  const { app } = options;
  /** The user has agreed to quit, and is not asked again. */
  let leaving = false;
  let asking: Ending | null = null;
  /** The user wanted to quit while the question about the window was open. */
  let pendingQuit = false;

  const runningWork = async (): Promise<RunningWork> => ({
    chats: options.runningChatCount(),
    terminals: await options.busyTerminals(),
    unfinished: options.unfinishedWork(),
  });
  function stopWork(): void {
    options.killAllTerminals();
    options.stopAllChats();
  }

  /** Asks the user about pages of the server with unsaved text. */
  async function mayLeavePages(): Promise<boolean> {
    for (const view of options.views.all()) {
      if (!(await view.mayClose())) return false;
    }
    return true;
  }

  /** Returns what has to be stopped, or null if the user wants the work to continue. */
  async function agreed(
    { message, doing, button, endsApp, otherwise = '' }: Ending,
    parent: AppWindow | null,
  ): Promise<'nothing' | 'work' | null> {
    if (!(await mayLeavePages())) return null;
    /** Called each time the question is shown, which may be hours later. */
    const whatStops = async () => {
      const work = await runningWork();
      if (!endsApp || !parent) work.unfinished = 0; // without a window, the user agreed when it was closed
      return describe(work);
    };
    if (!(await whatStops())) return 'nothing';
    const pressed = await options.dialogs.message({
      kind: 'warning',
      message,
      detail: async () => `${doing} will stop:\n${(await whatStops()) || 'nothing any more'}${otherwise}`,
      buttons: [button, 'Cancel'],
      cancelId: BUTTON_CANCEL,
      ...(parent && { parent }),
    });
    return pressed === BUTTON_QUIT ? 'work' : null;
  }

  app.onBeforeQuit(async () => {
    if (leaving) return true;
    if (asking) {
      pendingQuit = asking !== QUIT;
      options.dialogs.showAgain();
      return false;
    }
    asking = QUIT;
    try {
      leaving = (await agreed(QUIT, options.getWindow())) !== null;
    } catch (e) {
      console.warn('[quit-guard] confirm dialog failed', e);
    } finally {
      asking = null;
    }
    return leaving;
  });

  app.onWillQuit(() => {
    leaving = true; // the windows that close now must not ask again
    stopWork();
  });

  /** Stops the work before it returns true. */
  async function mayEnd(window: AppWindow, ending: Ending): Promise<boolean> {
    if (leaving) return true;
    if (asking) {
      options.dialogs.showAgain();
      return false;
    }
    asking = ending;
    let stopped: Awaited<ReturnType<typeof agreed>> = null;
    try {
      stopped = await agreed(ending, window);
    } catch (e) {
      console.warn('[quit-guard] confirm dialog failed', e);
    } finally {
      asking = null;
    }
    const quit = pendingQuit;
    pendingQuit = false;
    if (stopped === null || window.closed) return false;
    if (stopped === 'work') stopWork();
    if (quit) {
      leaving = ending.endsApp === true; // the question has already named everything that will end
      void app.quit();
    }
    return true;
  }

  return {
    stopWork,
    mayLeavePages,
    async runningCounts(): Promise<RunningCounts> {
      const work = await runningWork();
      return { ...work, terminals: work.terminals.length };
    },
    /** Whether the workbench window may close. */
    mayClose: (window: AppWindow) => mayEnd(window, CLOSE),
    /** Whether its page may be reloaded. The message of the question can be replaced. */
    mayReload: (window: AppWindow, message = RELOAD.message) => mayEnd(window, { ...RELOAD, message }),
    /** Whether it may be replaced by the sign-in window, after the server has ended the session. */
    maySignInAgain: (window: AppWindow) => mayEnd(window, SIGN_IN),
    isAsking: () => asking !== null,
    isAskingToSignIn: () => asking === SIGN_IN,
  };
}
