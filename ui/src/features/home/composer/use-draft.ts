import { useEffect, useLayoutEffect, useState, type RefObject, type SyntheticEvent } from 'react';
import { MAX_PROMPT_CHARS } from '#contract/chat.js';
import { useComposerInserts } from './composer-inserts.js';

interface Draft {
  text: string;
  caret: number;
  /** The text did not come from the keyboard, so the box has to get the focus and that caret. */
  placed?: true;
}

function placed(whole: string, caret = whole.length): Draft {
  const text = whole.slice(0, MAX_PROMPT_CHARS);
  return { text, caret: Math.min(caret, text.length), placed: true };
}

/** The text in the composer's box and the caret in it. It takes in whatever is inserted from elsewhere. */
export function useDraft(box: RefObject<HTMLTextAreaElement | null>) {
  const [draft, setDraft] = useState<Draft>({ text: '', caret: 0 });

  useLayoutEffect(() => {
    if (!draft.placed) return;
    box.current?.setSelectionRange(draft.caret, draft.caret);
    box.current?.focus();
  }, [draft, box]);

  useEffect(() => {
    function takeInserts() {
      const inserted = useComposerInserts.getState().take().join(' ');
      if (inserted) setDraft(({ text }) => placed(text.trim() ? `${text.trimEnd()} ${inserted}` : inserted));
    }
    takeInserts();
    return useComposerInserts.subscribe(takeInserts);
  }, []);

  return {
    text: draft.text,
    caret: draft.caret,
    onChange: ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) =>
      setDraft({ text: currentTarget.value, caret: currentTarget.selectionStart }),
    onSelect({ currentTarget: { value: text, selectionStart: caret } }: SyntheticEvent<HTMLTextAreaElement>) {
      // React also reports the selection right after a key's handler, when the box still shows the text that was just replaced.
      setDraft(before => (before.text === text && before.caret !== caret ? { text, caret } : before));
    },
    /** The caret goes to the end unless it is given. */
    replace: (text: string, caret?: number) => setDraft(placed(text, caret)),
    /** Leaves the focus where it is. */
    clear: () => setDraft({ text: '', caret: 0 }),
  };
}

export type ComposerDraft = ReturnType<typeof useDraft>;
