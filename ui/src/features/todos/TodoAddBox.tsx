/*
 * A one-line form for entering a new to-do. The text and the entries still on their way to `onAdd`
 * live in `useEntries`, and this component decides when to add and what to show around the field.
 * Entries being sent show as a spinner in the field, and the other unsaved ones as rows below it.
 */
import { useState, type FormEvent, type KeyboardEvent, type RefObject } from 'react';
import { Plus } from 'lucide-react';
import { lengthProblem } from '#contract/text.js';
import { cx } from '../../kit/cx.js';
import { KeyHint } from '../../kit/key-hint.js';
import { Spinner } from '../../kit/spinner.js';
import { TextField } from '../../kit/text-field.js';
import { Tooltip } from '../../kit/tooltip.js';
import { UnsavedEntries, UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useEntries } from '../../shared/fields/use-entries.js';
import { TODO_MAX_LENGTH } from './todos.js';

/** From this length on the box shows how many characters are left. */
const TODO_COUNTER_FROM = 50;

export interface TodoAddBoxProps {
  /**
   * Owned by the parent, which can then focus the field from outside, while `clear` works on the
   * event's own element.
   */
  input: RefObject<HTMLInputElement | null>;
  onAdd: (text: string) => Promise<unknown>;
}

export function TodoAddBox({ input, onAdd }: TodoAddBoxProps) {
  const { value: text, setValue: setText, add, isUnsure, unsaved } = useEntries('new to-do qd', '', onAdd);
  const [focused, setFocused] = useState(false);
  // Counts the text as typed, spaces included. 460 of 500 characters leave 40, which shows the
  // counter, and text over the limit makes this negative.
  const left = TODO_MAX_LENGTH - text.length;

  function submit(event: FormEvent) {
    // Comes first, so that the browser does not submit the form and reload the page even when the
    // text is blank and nothing is added.
    event.preventDefault();
    if (text.trim()) add();
  }
  const clear = (event: KeyboardEvent<HTMLInputElement>) => {
    // During composition, Escape belongs to the input method. With an empty box there is nothing
    // to clear, so the key goes on to whatever handles it further up.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing || !text) return;
    event.stopPropagation();
    event.preventDefault();
    // The delete command removes the selection, so all the text has to be selected first. The
    // input event that follows updates `text` through `onChange`.
    event.currentTarget.select();
    document.execCommand('delete'); // as if it were typed, so that Ctrl+Z brings the text back
  };
  return (
    <form onSubmit={submit}>
      <TextField
        ref={input}
        size="lg"
        icon={unsaved.some(entry => entry.isSending) ? <Spinner /> : <Plus />}
        aria-label="New to-do"
        placeholder="Add a to-do"
        problem={lengthProblem('the to-do', text, TODO_MAX_LENGTH)}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={clear}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        trailing={
          <span className="flex flex-none items-center gap-3 text-sm">
            {left <= TODO_COUNTER_FROM && (
              <span className={cx('tabular-nums', left <= 0 ? 'text-destructive' : 'text-warning-text')}>{left} left</span>
            )}
            {text && (
              <span className="flex items-center gap-1.5">
                <KeyHint keys="Enter" /> to add
              </span>
            )}
            {!text && !focused && (
              <Tooltip label="Press N to add a to-do">
                <span>
                  <KeyHint keys="N" />
                </span>
              </Tooltip>
            )}
          </span>
        }
      />
      <UnsureNote shown={isUnsure} what="the to-do" />
      {/* Only what has failed: a row for each to-do that is being saved would move the list under the pointer. */}
      <UnsavedEntries entries={unsaved.filter(entry => !entry.isSending)} textOf={entry => entry} />
    </form>
  );
}
