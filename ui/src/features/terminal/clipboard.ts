import type { Terminal } from '@xterm/xterm';
import { toast } from '../../kit/toaster.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';

export async function copySelection(terminal: Terminal): Promise<void> {
  if (!terminal.hasSelection()) return;
  await navigator.clipboard.writeText(terminal.getSelection()).catch(() => toast.error('Could not copy to the clipboard.'));
}

/** Control characters except tab and line break. They could end the paste early, and the rest of the text would run as a command. */
const CONTROLS = /(?![\t\r\n])\p{Cc}/gu;

/** Everything that is pasted into a terminal goes through here. */
export const paste = (terminal: Terminal, text: string): void => terminal.paste(text.replace(CONTROLS, ''));

/** Takes over what the browser pastes, by a key, a menu or the middle mouse button. */
export function cleanPastes(terminal: Terminal): void {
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
