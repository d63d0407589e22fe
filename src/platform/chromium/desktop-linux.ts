import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { MessageBus } from 'dbus-native';
import { launch, run } from '../../system/run.js';
import type { Desktop } from './desktop.js';

/** zenity reads "&", "<" and "\" in its text as markup. */
const plain = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/\\/g, '\\\\');

/** zenity lies over the window that this variable names. Only X11 has such numbers, and only xprop tells them. */
async function activeWindow(): Promise<Record<string, string>> {
  const { out } = await run('xprop', ['-root', '_NET_ACTIVE_WINDOW'], { timeLimit: 1000 });
  const id = Number(/0x[0-9a-f]+/.exec(out)?.[0] ?? 0);
  return id ? { WINDOWID: String(id) } : {};
}

/** Null when it is not installed or cannot show the dialog: 0 and 1 are the only answers of a user. */
async function zenity(args: string[], overActiveWindow: boolean) {
  const { code, out, stopped } = await run('zenity', args, { env: overActiveWindow ? await activeWindow() : {} });
  return stopped || (code ?? 0) > 1 ? null : { pressedOk: code === 0, out: out.replace(/\n$/, '') };
}

/** An argument in the command line of a desktop entry. Some openers cannot start a program whose name is quoted. */
export function desktopArgument(arg: string): string {
  const text = arg.replace(/%/g, '%%');
  const quoted = /^[\w@%+=:,./-]+$/.test(text) ? text : `"${text.replace(/["`$\\]/g, '\\$&')}"`;
  return quoted.replace(/\\/g, '\\\\'); // once more, as in every value of such a file
}

/** Null where there is no such bus. Loaded when first needed, since few starts do. */
async function bus(kind: 'systemBus' | 'sessionBus', onLost: () => void = () => {}): Promise<MessageBus | null> {
  try {
    const { default: dbus } = await import('dbus-native');
    const found = dbus[kind]();
    found.connection.on('error', onLost);
    found.connection.on('end', onLost);
    (found.connection.stream as unknown as { unref?(): void }).unref?.();
    await found.getId();
    return found;
  } catch {
    return null;
  }
}
let session: Promise<MessageBus | null> | null = null;

export const linux: Desktop = {
  openExternal: url => launch('xdg-open', [url]),

  async message({ kind, message, detail, buttons, defaultId = 0, cancelId = buttons.length - 1 }, overActiveWindow) {
    const ok = defaultId === cancelId ? buttons.findIndex((_, i) => i !== cancelId) : defaultId;
    const args = ['--title=Quorvel', '--width=420', `--text=${plain(detail ? `${message}\n\n${detail}` : message)}`];
    const answer = await zenity(
      buttons.length === 1
        ? [`--${kind === 'error' ? 'error' : 'info'}`, ...args, `--ok-label=${buttons[0]}`]
        : [
            '--question',
            ...args,
            `--ok-label=${buttons[ok]}`,
            `--cancel-label=${buttons[cancelId]}`,
            ...(defaultId === cancelId ? ['--default-cancel'] : []),
            ...buttons.filter((_, i) => i !== ok && i !== cancelId).map(b => `--extra-button=${b}`),
          ],
      overActiveWindow,
    );
    if (!answer) return null;
    const named = buttons.indexOf(answer.out); // only extra buttons are
    return named >= 0 ? named : answer.pressedOk ? Math.max(ok, 0) : cancelId;
  },

  async choosePaths({ what, title, start, name }, overActiveWindow) {
    const kind = { folder: ['--directory'], files: ['--multiple', '--separator=\n'], save: ['--save', '--confirm-overwrite'] };
    const at = name ?? (start && `${start}/`);
    const answer = await zenity(
      ['--file-selection', ...kind[what], `--title=${title}`, ...(at ? [`--filename=${at}`] : [])],
      overActiveWindow,
    );
    return answer && (answer.pressedOk ? answer.out.split('\n') : []);
  },

  async notify({ title, body, onClick }) {
    const args = ['--app-name=Quorvel', '--icon=quorvel'];
    // It waits for the click; who comes back later than this no longer means this notice.
    const shown = await run('notify-send', [...args, '--action=default=Open', '--', title, body], { timeLimit: 600_000 });
    if (shown.out.trim() === 'default') onClick?.();
    if (shown.ok || shown.stopped === 'time') return true;
    return shown.stopped !== 'missing' && (await run('notify-send', [...args, '--', title, body])).ok; // before 0.8, no clicks
  },

  async registerScheme(scheme, command) {
    const folder = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'applications');
    await mkdir(folder, { recursive: true });
    await writeFile(
      join(folder, 'quorvel.desktop'),
      [
        '[Desktop Entry]',
        'Type=Application',
        'Name=Quorvel',
        `Exec=${command.map(desktopArgument).join(' ')} %u`,
        `MimeType=x-scheme-handler/${scheme};`,
        '',
      ].join('\n'),
    );
    await run('xdg-mime', ['default', 'quorvel.desktop', `x-scheme-handler/${scheme}`], { timeLimit: 10_000 });
  },

  async watchSleep(woke) {
    const system = await bus('systemBus');
    if (!system) return false;
    system.connection.on('message', m => {
      if (m.member === 'PrepareForSleep' && m.body?.[0] === false) woke();
    });
    return system.addMatch("type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'").then(
      () => true,
      () => false,
    );
  },

  /** Understood by KDE's taskbar and the docks of Ubuntu; they forget it when the connection ends. */
  showProgress(done) {
    session ??= bus('sessionBus', () => {
      session = null;
    });
    void session.then(b =>
      b?.sendSignal('/', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
        'application://quorvel.desktop',
        [
          ['progress', ['d', done ?? 0]],
          ['progress-visible', ['b', done !== null]],
        ],
      ]),
    );
  },
};
