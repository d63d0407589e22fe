import { useEffect, useLayoutEffect, useState, type RefObject, type SyntheticEvent } from 'react';
import { messageDraft } from '../../../stores/chat/thread-drafts.js';
import { draftOf, useDraft, writeDraft } from '../../../stores/drafts.js';

const storedText = (chatId: string | null | undefined) => (draftOf(messageDraft(chatId))?.value as string | undefined) ?? '';

/** The message box that shows each draft, by the draft's key. */
const shownBoxes = new Map<string, (text: string) => void>();

/** A dictation may arrive a minute later, and must not take the focus from a user who is typing elsewhere. */
function isTypingElsewhere(box: HTMLTextAreaElement | null): boolean {
  const at = document.activeElement;
  return at !== box && Boolean(at?.matches('input, textarea, [contenteditable]'));
}

/** Adds a text, such as a dictation, to the next message of a thread, even if its box is not shown. */
export function insertIntoMessage(chatId: string | null | undefined, text: string): void {
  const inserted = text.trim();
  if (!inserted) return;
  const before = storedText(chatId);
  const whole = before.trim() ? `${before.trimEnd()} ${inserted}` : inserted;
  const show = shownBoxes.get(messageDraft(chatId));
  if (show) show(whole);
  else writeDraft(messageDraft(chatId), whole, '');
}

/** Changes the text as if it were typed, so that the browser can undo the change. False if that is not possible. */
function typeInto(box: HTMLTextAreaElement | null, text: string): boolean {
  if (!box || !document.execCommand) return false;
  const { value } = box;
  let start = 0;
  while (start < value.length && value[start] === text[start]) start++;
  let end = 0;
  while (end < value.length - start && end < text.length - start && value.at(-1 - end) === text.at(-1 - end)) end++;
  box.focus();
  box.setSelectionRange(start, value.length - end);
  const typed = text.slice(start, text.length - end);
  return typed ? document.execCommand('insertText', false, typed) : document.execCommand('delete');
}

/** The next message of a thread in the composer's box, and the position of the cursor. */
export function useMessageText(box: RefObject<HTMLTextAreaElement | null>, chatId: string | undefined) {
  const key = messageDraft(chatId);
  const [text, setText] = useDraft(key, '');
  const [caret, setCaret] = useState(0);
  /** Set if the text was not typed. The box then gets the focus, with the cursor at this position. */
  const [placed, setPlaced] = useState<{ caret: number }>();

  // When a box with a text appears, the browser puts the cursor at its start. A user who comes back continues at the end.
  useLayoutEffect(() => {
    const end = box.current?.value.length ?? 0;
    box.current?.setSelectionRange(end, end);
  }, [box]);

  useLayoutEffect(() => {
    if (!placed) return;
    box.current?.setSelectionRange(placed.caret, placed.caret);
    box.current?.focus();
  }, [placed, box]);

  /** Without a position, the cursor goes to the end. */
  function replace(next: string, at = next.length): void {
    if (next !== text && !typeInto(box.current, next)) setText(next);
    setCaret(at);
    setPlaced({ caret: at });
  }
  useEffect(() => {
    shownBoxes.set(key, next => (isTypingElsewhere(box.current) ? setText(next) : replace(next)));
    return () => void shownBoxes.delete(key);
  });

  return {
    text,
    caret,
    onChange({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) {
      setText(currentTarget.value);
      setCaret(currentTarget.selectionStart);
    },
    onSelect({ currentTarget: { value, selectionStart } }: SyntheticEvent<HTMLTextAreaElement>) {
      // React also reports the selection right after a key press, while the box still shows the replaced text.
      if (value === storedText(chatId)) setCaret(selectionStart);
    },
    replace,
    /** Does not move the focus. */
    clear() {
      setText('');
      setCaret(0);
    },
  };
}

export type MessageText = ReturnType<typeof useMessageText>;
