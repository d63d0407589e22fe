import type { Terminal } from '@xterm/xterm';
import { toast } from '../../kit/toaster.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';

export async function copySelection(terminal: Terminal): Promise<void> {
  if (!terminal.hasSelection()) return;
  await navigator.clipboard.writeText(terminal.getSelection()).catch(() => toast.error('Could not copy to the clipboard.'));
}

export async function pasteClipboard(terminal: Terminal): Promise<void> {
  try {
    terminal.paste(await navigator.clipboard.readText());
  } catch {
    toast.error(`Could not read the clipboard. Use ${IS_MAC ? 'Cmd+V' : 'Ctrl+Shift+V'} instead.`);
  }
  terminal.focus();
}
