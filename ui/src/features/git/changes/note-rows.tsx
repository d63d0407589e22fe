// The rows below a line of the diff: its review notes, and the editor for a new one.
import type { KeyboardEvent } from 'react';
import { MessageSquareText, X } from 'lucide-react';
import { lengthProblem } from '#contract/text.js';
import { Button } from '../../../kit/button.js';
import { IconButton } from '../../../kit/icon-button.js';
import { TextArea } from '../../../kit/text-area.js';
import { REVIEW_NOTE_MAX_CHARS } from './review-notes.js';

/**
 * Shared by the rows in the diff and the list in the panel. The caller decides what is removed.
 */
export const RemoveNoteButton = ({ onRemove }: { onRemove: () => void }) => (
  <IconButton size="xs" label="Remove note" icon={<X />} onClick={onRemove} />
);

export const NoteRow = ({ text, onRemove }: { text: string; onRemove: () => void }) => (
  <div className="flex items-start gap-2 px-3 py-1.5">
    <MessageSquareText className="mt-[3px] text-primary" />
    <p dir="auto" className="min-w-0 flex-1 wrap-anywhere whitespace-pre-wrap select-text">
      {text}
    </p>
    <RemoveNoteButton onRemove={onRemove} />
  </div>
);

/**
 * The editor holds no text of its own: `text` comes from the caller, and each keystroke goes back
 * through `onChange`.
 */
interface ReviewNoteEditorProps {
  text: string;
  onChange: (text: string) => void;
  /** Missing when the maximum number of notes is reached. */
  onSave: (() => void) | undefined;
  onCancel: () => void;
  /**
   * Read when the text area mounts, as `autoFocus` has no effect later.
   */
  takesFocus: boolean;
}

export function ReviewNoteEditor({ text, onChange, onSave, onCancel, takesFocus }: ReviewNoteEditorProps) {
  const problem = lengthProblem('the note', text, REVIEW_NOTE_MAX_CHARS);
  // One value decides for both the button and the shortcut. It is undefined for a blank text, a
  // text with a length problem or a missing `onSave`: three spaces trim to nothing, so the button
  // is disabled and Ctrl+Enter does nothing.
  const save = text.trim() && !problem ? onSave : undefined;
  function onKeyDown(event: KeyboardEvent) {
    // While an input method is composing, Enter and Escape belong to it and must neither save nor
    // cancel the note.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') onCancel();
    else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) save?.();
  }
  // The key handler is on the wrapper, so the keys also work while one of the two buttons has the
  // focus.
  return (
    <div data-takes-escape onKeyDown={onKeyDown} className="flex max-w-2xl flex-col gap-1.5 px-3 py-2">
      <TextArea
        autoFocus={takesFocus}
        dir="auto"
        rows={2}
        className="w-full"
        aria-label="Review note"
        placeholder="What should change on this line?"
        problem={problem}
        value={text}
        onChange={event => onChange(event.target.value)}
      />
      <div className="flex gap-1.5">
        <Button size="sm" kind="primary" disabled={!save} onClick={save}>
          Add note
        </Button>
        <Button size="sm" kind="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
