import type { Terminal } from '@xterm/xterm';
import { toast } from '../../kit/toaster.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';

export async function copySelection(terminal: Terminal): Promise<void> {
  if (!terminal.hasSelection()) return;
  await navigator.clipboard.writeText(terminal.getSelection()).catch(() => toast.error('Could not copy to the clipboard.'));
}

/** Control characters except tab and line break. They could end the paste early, and the rest of the text would run as a command. */
const CONTROLS = /(?![\t\r\n])\p{Cc}/gu;

/** What may be pasted while a program is starting. A shell has not yet said that it supports pasting, and would run each line. */
export function pastedBeforeStart(text: string): string {
  const line = text.replace(CONTROLS, '').replace(/[\r\n]+$/, '');
  if (!/[\r\n]/.test(line)) return line;
  toast.error('The terminal is still starting. Paste again in a moment.');
  return '';
}

const started = new WeakSet<Terminal>();
/** Before its prompt, a shell may show a greeting, and the system what is typed. Some shells never say that they support pasting. */
const LONGEST_GREETING_MS = 3000;

function watchStart(terminal: Terminal): void {
  const start = () => void started.add(terminal);
  terminal.parser.registerCsiHandler({ prefix: '?', final: 'h' }, modes => {
    if (modes.includes(2004)) start();
    return false; // the library switches the mode on
  });
  const output = terminal.onWriteParsed(() => {
    output.dispose();
    setTimeout(start, LONGEST_GREETING_MS);
  });
}

/** Everything that is pasted into a terminal goes through here. */
export const paste = (terminal: Terminal, text: string): void =>
  terminal.paste(started.has(terminal) ? text.replace(CONTROLS, '') : pastedBeforeStart(text));

/** Takes over what the browser pastes, by a key, a menu or the middle mouse button. */
export function cleanPastes(terminal: Terminal): void {
  watchStart(terminal);
  const takePaste = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    paste(terminal, event.clipboardData?.getData('text/plain') ?? '');
  };
  terminal.element!.addEventListener('paste', takePaste, { capture: true });
}

export async function pasteClipboard(terminal: Terminal): Promise<void> {
  try {
    paste(terminal, await navigator.clipboard.readText());
  } catch {
    toast.error(`Could not read the clipboard. Use ${IS_MAC ? 'Cmd+V' : 'Ctrl+Shift+V'} instead.`);
  }
  terminal.focus();
}
