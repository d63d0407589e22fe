// Message boxes and file choosers, by the program that GNOME and most other Linux desktops bring along.
import type { Dialogs } from '../platform.js';
import { run } from '../../system/run.js';

async function zenity(...args: string[]): Promise<{ code: number; out: string }> {
  const answer = await run('zenity', args);
  if (!answer) throw new Error('The program "zenity" is missing; it shows the dialogs.');
  return answer;
}

/** zenity reads "&", "<" and "\" in its text as markup. */
const plain = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/\\/g, '\\\\');

export const dialogs: Dialogs = {
  async message({ kind, message, detail, buttons, cancelId = buttons.length - 1 }) {
    const args = [
      `--${kind === 'error' ? 'error' : 'info'}`,
      '--title=Quorvel',
      '--width=420',
      `--text=${plain(detail ? `${message}\n\n${detail}` : message)}`,
    ];
    if (buttons.length === 1) return (await zenity(...args, `--ok-label=${buttons[0]}`)).code === 0 ? 0 : cancelId;
    const { out } = await zenity(
      '--question',
      ...args.slice(1),
      '--switch',
      ...buttons.toReversed().map(b => `--extra-button=${b}`),
    );
    const pressed = buttons.indexOf(out);
    return pressed < 0 ? cancelId : pressed;
  },

  async openFolder({ title = 'Choose a folder', start } = {}) {
    const { code, out } = await zenity(
      '--file-selection',
      '--directory',
      `--title=${title}`,
      ...(start ? [`--filename=${start}/`] : []),
    );
    return code === 0 ? out : null;
  },

  async openFiles({ title = 'Open', start } = {}) {
    const { code, out } = await zenity(
      '--file-selection',
      '--multiple',
      '--separator=\n',
      `--title=${title}`,
      ...(start ? [`--filename=${start}/`] : []),
    );
    return code === 0 ? out.split('\n') : [];
  },

  async saveFile({ name }) {
    const { code, out } = await zenity('--file-selection', '--save', '--confirm-overwrite', '--title=Save', `--filename=${name}`);
    return code === 0 ? out : null;
  },
};
