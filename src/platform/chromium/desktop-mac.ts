// Written from the documentation of the programs it calls; not yet run.
import { launch, run } from '../../system/run.js';
import type { Desktop } from './desktop.js';

/** Passes values as arguments, never as script. Null when the script fails, [] when the user cancels. */
async function script(lines: string[], args: string[], { signal } = new AbortController()): Promise<string[] | null> {
  const text = ['on run argv', ...lines, 'end run'].flatMap(line => ['-e', line]);
  const answer = await run('osascript', [...text, '--', ...args], { signal }); // after "--", a text such as "-e" is no option
  if (answer.ok) return answer.stdout.trimEnd().split('\n');
  return answer.stderr.includes('(-128)') ? [] : null;
}

const CHOOSE = {
  folder: ['return POSIX path of (choose folder with prompt (item 1 of argv) invisibles (item 3 of argv is "true"))'],
  save: ['return POSIX path of (choose file name with prompt (item 1 of argv) default name (item 2 of argv))'],
};

export const mac: Desktop = {
  openExternal: url => launch('open', [url]),

  async message({ message, detail = '', buttons, defaultId, cancelId }, _, hidden) {
    const box =
      'display alert (item 1 of argv) message (item 2 of argv) buttons (items 5 thru -1 of argv) default button (item 3 of argv as integer)';
    const pressed = await script(
      [`return button returned of (${box}${buttons.length > 1 ? ' cancel button (item 4 of argv as integer)' : ''})`],
      [message, detail, String(defaultId + 1), String(cancelId + 1), ...buttons],
      hidden,
    );
    return pressed && (pressed.length ? buttons.indexOf(pressed[0]!) : cancelId);
  },

  choosePaths: ({ what, title, name = '', showHidden = false }) => script(CHOOSE[what], [title, name, String(showHidden)]),

  notify: async () => false,
  /** Only an app bundle can register for links, in its Info.plist. */
  registerScheme: async () => {},
  nameWindows: async () => {},
  watchSleep: async () => false,
  showProgress: () => {},
  dateLocale: () => null,
  windowButtons: async () => ({ left: 52, right: 0 }),
};
