// Message boxes and file choosers: those of the desktop, or a window of ours where it has none.
import type { AppWindow, Dialogs } from '../platform.js';
import type { PathQuestion } from './desktop.js';
import { desktop } from './this-desktop.js';
import type { DialogWindows } from './dialog-windows.js';

/** `showAgain` leaves a box alone that opened this recently: it is still in front. A double click on a window's X asks twice. */
const JUST_SHOWN_MS = 1000;

export function createDialogs(dialogWindows: DialogWindows): Dialogs {
  const open = new Set<{ parent: AppWindow | undefined; since: number; hidden: AbortController }>();
  const choose = async (question: PathQuestion, parent: AppWindow | undefined) => {
    await parent?.focus();
    return (await desktop.choosePaths(question, parent !== undefined)) ?? dialogWindows.choosePaths(question, parent);
  };

  async function message(options: Parameters<Dialogs['message']>[0]): Promise<number> {
    const { parent, cancelId = options.buttons.length - 1, defaultId = cancelId, detail = '', ...rest } = options;
    const shown = { parent, since: performance.now(), hidden: new AbortController() };
    open.add(shown);
    try {
      if (parent && !parent.closed) await parent.focus();
      const said = typeof detail === 'string' ? detail : await detail();
      const box = { title: 'Quorvel', ...rest, detail: said, cancelId, defaultId };
      const pressed = await desktop.message(box, parent !== undefined, shown.hidden);
      const answer = pressed ?? (await dialogWindows.message(box, parent, shown.hidden));
      if (!shown.hidden.signal.aborted) return answer;
    } finally {
      open.delete(shown);
    }
    return message(options);
  }

  return {
    message,
    showAgain(of) {
      for (const { parent, since, hidden } of open) {
        if ((!of || parent === of) && performance.now() - since > JUST_SHOWN_MS) hidden.abort();
      }
    },
    openFolder: async ({ parent, title = 'Choose a folder', ...rest } = {}) =>
      (await choose({ what: 'folder', title, ...rest }, parent))[0] ?? null,
    saveFile: async ({ parent, name }) => (await choose({ what: 'save', title: 'Save', name }, parent))[0] ?? null,
  };
}
