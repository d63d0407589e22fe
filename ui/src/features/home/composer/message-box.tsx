// The common look of the composer's box and that of the side chat.
import { ArrowUp, Square } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { COMPOSER_MARK } from '../chat-choices.js';

export const messageBox =
  'relative rounded-xl border border-faint bg-raised transition-colors has-[>textarea:focus]:border-muted-foreground';
/** The length is checked only when the message is sent. A field with a limit would silently cut a pasted text. */
export const messageText = 'block field-sizing-content max-h-[min(18rem,30vh)] w-full resize-none px-3 pt-2.5 outline-none';

/** For an action whose button disappears together with the focus. After it, the user usually writes. */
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
