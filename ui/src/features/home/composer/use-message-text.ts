import { useEffect, useLayoutEffect, useState, type RefObject, type SyntheticEvent } from 'react';
import { messageDraft } from '../../../stores/chat/thread-drafts.js';
import { draftOf, useDraft, writeDraft } from '../../../stores/drafts.js';

const storedText = (chatId: string | null | undefined) => (draftOf(messageDraft(chatId))?.value as string | undefined) ?? '';

/** By the key of its draft, the box that shows it. */
const shownBoxes = new Map<string, (text: string) => void>();

/** Whoever types elsewhere keeps the focus, as a dictation can take a minute to arrive. */
function isTypingElsewhere(box: HTMLTextAreaElement | null): boolean {
  const at = document.activeElement;
  return at !== box && Boolean(at?.matches('input, textarea, [contenteditable]'));
}

/** Adds a text to the next message of a thread, such as a dictation, whether its box is shown or not. */
export function insertIntoMessage(chatId: string | null | undefined, text: string): void {
  const inserted = text.trim();
  if (!inserted) return;
  const before = storedText(chatId);
  const whole = before.trim() ? `${before.trimEnd()} ${inserted}` : inserted;
  const show = shownBoxes.get(messageDraft(chatId));
  if (show) show(whole);
  else writeDraft(messageDraft(chatId), whole, '');
}

/** Changes the text as if it was typed, so that the browser can undo it. False where it cannot. */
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

/** The next message of a thread, in the composer's box, and the caret in it. */
export function useMessageText(box: RefObject<HTMLTextAreaElement | null>, chatId: string | undefined) {
  const key = messageDraft(chatId);
  const [text, setText] = useDraft(key, '');
  const [caret, setCaret] = useState(0);
  /** Set when the text did not come from the keyboard: the box then gets the focus and this caret. */
  const [placed, setPlaced] = useState<{ caret: number }>();

  // A box that appears with a text has its caret before the first letter, and whoever comes back goes on at the end.
  useLayoutEffect(() => {
    const end = box.current?.value.length ?? 0;
    box.current?.setSelectionRange(end, end);
  }, [box]);

  useLayoutEffect(() => {
    if (!placed) return;
    box.current?.setSelectionRange(placed.caret, placed.caret);
    box.current?.focus();
  }, [placed, box]);

  /** The caret goes to the end unless it is given. */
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
      // React also reports the selection right after a key's handler, when the box still shows the text that was just replaced.
      if (value === storedText(chatId)) setCaret(selectionStart);
    },
    replace,
    /** Leaves the focus where it is. */
    clear() {
      setText('');
      setCaret(0);
    },
  };
}

export type MessageText = ReturnType<typeof useMessageText>;
