import type { IBufferRange, Terminal } from '@xterm/xterm';
import { toast } from '../../kit/toaster.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';
import { openExternal } from '../../shared/tabs/open-external.js';

const ADDRESS = /^(\w+:\/\/\S+|([\w-]+\.)+[a-z]{2,}(\/\S*)?)$/i;

/** Whether the text of a link names another host than its address. */
export function isDisguised(text: string, url: string): boolean {
  if (!ADDRESS.test(text)) return false;
  return URL.parse(text.includes('://') ? text : `https://${text}`)?.host !== URL.parse(url)?.host;
}

/** Without the modifier, a click selects text or goes to the program. */
const isOpening = (event: MouseEvent) => (IS_MAC ? event.metaKey : event.ctrlKey);

/** For an address that is written out in the text. */
export function openLink(event: MouseEvent, url: string): void {
  if (isOpening(event)) void openExternal(url);
}

/** For a link that a program has made, which can show any text for any address. */
export function openProgramLink(event: MouseEvent, url: string, { start, end }: IBufferRange, terminal: Terminal): void {
  const text = terminal.buffer.active.getLine(start.y - 1)?.translateToString(true, start.x - 1, end.x);
  if (!isOpening(event) || !isDisguised(text ?? '', url)) return openLink(event, url);
  toast.warning('This link leads elsewhere than it says.', {
    description: url,
    action: { label: 'Open', onClick: () => void openExternal(url) },
  });
}
