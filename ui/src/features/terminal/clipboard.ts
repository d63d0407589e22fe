import type { Terminal } from '@xterm/xterm';
import { toast } from '../../kit/toaster.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';

export async function copySelection(terminal: Terminal): Promise<void> {
  if (!terminal.hasSelection()) return;
  await navigator.clipboard.writeText(terminal.getSelection()).catch(() => toast.error('Could not copy to the clipboard.'));
}

/** Control characters except tab and line break. They could end the paste early, and the rest of the text would run as a command. */
const CONTROLS = /(?![\t\r\n])\p{Cc}/gu;

/**
 * What may be pasted before the program has written anything. Until then, a shell has not said that it supports pasting, and each
 * line would run as a command.
 */
export function pastedBeforeStart(text: string): string {
  const line = text.replace(CONTROLS, '').replace(/[\r\n]+$/, '');
  if (!/[\r\n]/.test(line)) return line;
  toast.error('The terminal is still starting. Paste again in a moment.');
  return '';
}

const started = new WeakSet<Terminal>();

/** Everything that is pasted into a terminal goes through here. */
export const paste = (terminal: Terminal, text: string): void =>
  terminal.paste(started.has(terminal) ? text.replace(CONTROLS, '') : pastedBeforeStart(text));

/** Takes over what the browser pastes, by a key, a menu or the middle mouse button. */
export function cleanPastes(terminal: Terminal): void {
  terminal.onWriteParsed(() => started.add(terminal));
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
