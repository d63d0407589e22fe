// The look that the composer and the side chat's box share.
import { ArrowUp, Square } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { COMPOSER_MARK } from '../chat-choices.js';

export const messageBox =
  'relative rounded-xl border border-faint bg-raised transition-colors has-[>textarea:focus]:border-muted-foreground';
/** Its length is only tested on sending: a field that takes no more would cut a paste without a word. */
export const messageText = 'block field-sizing-content max-h-[min(18rem,30vh)] w-full resize-none px-3 pt-2.5 outline-none';

/** For an action whose button disappears with it, and the keyboard focus with that: what one does next is write. */
export const focusMessageBox = (inSideChat = false) =>
  document
    .querySelector<HTMLElement>(inSideChat ? '[aria-label="Side chat"] textarea' : `[${COMPOSER_MARK}]`)
    ?.focus({ preventScroll: true });

export const SendButton = ({ label, disabled, onClick }: { label: string; disabled: boolean; onClick: () => void }) => (
  <Button
    kind="primary"
    aria-label={label}
    title={label}
    icon={<ArrowUp />}
    disabled={disabled}
    onClick={onClick}
    className="w-7 px-0!"
  />
);

export const StopButton = ({ onClick }: { onClick: () => void }) => (
  <Button
    aria-label="Stop"
    title="Stop"
    icon={<Square className="size-3 fill-current" />}
    onClick={onClick}
    className="w-7 px-0!"
  />
);
