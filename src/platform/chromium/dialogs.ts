// Message boxes and file choosers: the desktop's own, and a window of ours where it has none.
import type { AppWindow, Dialogs } from '../platform.js';
import type { PathQuestion } from './desktop.js';
import { desktop } from './this-desktop.js';
import type { DialogWindows } from './dialog-windows.js';

export function createDialogs(dialogWindows: DialogWindows): Dialogs {
  const choose = async (o: PathQuestion, parent: AppWindow | undefined) => {
    await parent?.focus();
    return (await desktop.choosePaths(o, parent !== undefined)) ?? dialogWindows.choosePaths(o, parent);
  };
  return {
    async message({ parent, cancelId, defaultId, ...o }) {
      const dismissed = cancelId ?? o.buttons.length - 1;
      const box = { title: 'Quorvel', ...o, cancelId: dismissed, defaultId: defaultId ?? dismissed };
      await parent?.focus();
      return (await desktop.message(box, parent !== undefined)) ?? dialogWindows.message(box, parent);
    },
    openFolder: async ({ parent, title = 'Choose a folder', ...o } = {}) =>
      (await choose({ what: 'folder', title, ...o }, parent))[0] ?? null,
    saveFile: async ({ parent, name }) => (await choose({ what: 'save', title: 'Save', name }, parent))[0] ?? null,
  };
}
