import { mkdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { openLinksWith, quoteExecArg } from '../../system/link-handler.js';
import { launch, run } from '../../system/run.js';
import { writeWhole } from '../../system/write-file.js';
import { notify, showProgress, watchSleep } from './bus-linux.js';
import type { Desktop, Launcher } from './desktop.js';
import { roomFor } from './window-buttons.js';

/** The longest wait for a detail that a window or a dialog can do without. */
const LOOK_UP_MS = 2000;

const LINE_CHARS = 70;

/** zenity makes a dialog as wide as its longest line. */
function wrapped(text: string): string {
  const lines: string[] = [];
  for (let rest of text.split('\n')) {
    while (rest.length > LINE_CHARS) {
      const space = rest.lastIndexOf(' ', LINE_CHARS);
      const end = space > 0 ? space : LINE_CHARS; // a path can be longer than a line
      lines.push(rest.slice(0, end));
      rest = rest.slice(end).trimStart();
    }
    lines.push(rest);
  }
  return lines.join('\n');
}

/** zenity reads "&", "<" and "\" in its text as markup. */
const plain = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/\\/g, '\\\\');

/** zenity lies over the window that this variable names. Only X11 has such numbers, and only xprop tells them. */
async function activeWindow(): Promise<Record<string, string>> {
  const { stdout } = await run('xprop', ['-root', '_NET_ACTIVE_WINDOW'], { timeLimit: LOOK_UP_MS });
  const id = Number(/0x[0-9a-f]+/.exec(stdout)?.[0] ?? 0);
  return id ? { WINDOWID: String(id) } : {};
}

/**
 * Null when zenity is not installed, cannot show the dialog or crashes. The exit code is 0 or 1 when the user has pressed a
 * button.
 */
async function zenity(args: string[], overActiveWindow: boolean, { signal } = new AbortController()) {
  // If the user's language is not installed, zenity would print "?" for most letters of a path.
  const env = { CHARSET: 'UTF-8', ...(overActiveWindow && (await activeWindow())) };
  const { code, stdout } = await run('zenity', args, { signal, env });
  return code === null || code > 1 ? null : { pressedOk: code === 0, printed: stdout.replace(/\n$/, '') };
}

/** The open dialog for a folder. A click on the app may have hidden it, so the next one takes its place. */
let folderDialog = new AbortController();

/** Its name depends on the user's language. Without a folder, zenity would open the one in which the app was started. */
async function downloadsFolder(): Promise<string> {
  const { stdout } = await run('xdg-user-dir', ['DOWNLOAD'], { timeLimit: LOOK_UP_MS });
  return stdout.trim() || homedir();
}

/** The browser places the buttons as GTK does. Its program for that may be missing; on GNOME, GTK follows the second setting. */
const BUTTON_LAYOUTS = [
  ['gtk-query-settings', 'gtk-decoration-layout'],
  ['gsettings', 'get', 'org.gnome.desktop.wm.preferences', 'button-layout'],
];

/** The desktop finds a window's entry by this window class, and with it the icon and the group in the taskbar. */
export const WM_CLASS = 'quorvel';

/** Where the user's programs keep their data. */
export const dataHome = () => process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share');

/** A normal start writes nothing. */
async function writeIfChanged(file: string, content: Buffer): Promise<void> {
  const present = await readFile(file).catch(() => null);
  if (present?.equals(content)) return;
  await mkdir(dirname(file), { recursive: true });
  writeWhole(file, content, 0o644);
}

async function writeEntry(name: string, { command, icon }: Launcher, argument: string, more: string[]): Promise<void> {
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Quorvel',
    'Comment=Quorvel project management',
    `Exec=${command.map(quoteExecArg).join(' ')}${argument}`,
    `Icon=${icon}`,
    'Terminal=false',
    ...more,
    '',
  ];
  const text = lines.join('\n').replaceAll('\\', '\\\\'); // desktops read two backslashes as one, and may refuse a single one
  await writeIfChanged(join(dataHome(), `applications/${name}.desktop`), Buffer.from(text));
}

/** Returns "de_DE" for "de_DE.UTF-8". A system without a language writes dates as Americans do. */
export function dateLocaleOf(env: NodeJS.ProcessEnv): string {
  const name = env['LC_ALL'] || env['LC_TIME'] || env['LANG'] || 'C';
  const [locale = ''] = name.split(/[.@]/);
  return ['C', 'POSIX'].includes(locale) ? 'en_US' : locale;
}

export const linux: Desktop = {
  // The program fails soon if nothing opens such addresses. Otherwise it may run for as long as the browser that it has started.
  openExternal: url => launch('xdg-open', [url], { watched: 2000 }),

  async message({ title, kind, message, detail, buttons, defaultId, cancelId }, overActiveWindow, hidden) {
    const text = plain(wrapped(detail ? `${message}\n\n${detail}` : message));
    const others = buttons.filter((_, i) => i !== defaultId).map(b => `--extra-button=${b}`);
    const answer = await zenity(
      [`--${kind}`, `--title=${title}`, '--no-wrap', `--text=${text}`, `--ok-label=${buttons[defaultId]}`, ...others],
      overActiveWindow,
      hidden,
    );
    if (!answer) return null;
    const named = buttons.indexOf(answer.printed); // zenity prints the label only of an extra button
    if (named >= 0) return named;
    return answer.pressedOk ? defaultId : cancelId;
  },

  async choosePaths({ what, title, start, name }, overActiveWindow) {
    const kind = { folder: ['--directory'], save: ['--save', '--confirm-overwrite'] };
    const dialog = new AbortController();
    if (what === 'folder') {
      folderDialog.abort();
      folderDialog = dialog;
    }
    const folder = start ?? (what === 'save' ? await downloadsFolder() : '');
    const answer = await zenity(
      ['--file-selection', ...kind[what], `--title=${title}`, ...(folder ? [`--filename=${folder}/${name ?? ''}`] : [])],
      overActiveWindow,
      dialog,
    );
    if (dialog.signal.aborted) return [];
    return answer && (answer.pressedOk ? answer.printed.split('\n') : []);
  },

  /** Never fails. Without this, the app runs, but links do not open it. */
  async registerScheme(scheme, command, icon) {
    try {
      const copy = join(dataHome(), 'icons/quorvel.png'); // the next version of a packaged build deletes the icon of this one
      const shown = await writeIfChanged(copy, await readFile(icon)).then(
        () => copy,
        () => icon,
      );
      await writeEntry('quorvel', { command, icon: shown }, ' %U', [
        'Categories=Office;',
        `MimeType=x-scheme-handler/${scheme};`,
        `StartupWMClass=${WM_CLASS}`,
      ]);
      await openLinksWith('quorvel.desktop', scheme);
    } catch (e) {
      console.warn('[linux] could not register the AppImage desktop entry', (e as Error).message);
    }
  },

  /** Wayland ignores the window class and uses the entry that the browser writes for each app. Ours takes its place. */
  async nameWindows(appId, launcher) {
    if (process.env['WAYLAND_DISPLAY']) await writeEntry(`chrome-${appId}-Default`, launcher, '', ['NoDisplay=true']);
  },

  notify,
  watchSleep,
  showProgress,
  dateLocale: () => dateLocaleOf(process.env),

  async windowButtons() {
    // The second one is installed on other desktops too, where nothing follows it.
    const isGnome = process.env['XDG_CURRENT_DESKTOP']?.includes('GNOME');
    for (const [program, ...args] of BUTTON_LAYOUTS.slice(0, isGnome ? 2 : 1)) {
      const { stdout } = await run(program!, args, { timeLimit: LOOK_UP_MS });
      const layout = /["'](.*:.*)["']/.exec(stdout)?.[1];
      if (layout !== undefined) return roomFor(layout);
    }
    return roomFor(':minimize,maximize,close');
  },
};
