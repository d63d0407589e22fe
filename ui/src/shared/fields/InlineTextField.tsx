import { use, useEffect, useEffectEvent, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { cx } from '../../kit/cx.js';
import { FieldProblem } from '../../kit/field.js';
import { focusIfLost } from '../../kit/focus-return.js';
import { focusBelow, OpenEditors, useOpenEditor } from '../../kit/open-editors.js';
import { Spinner } from '../../kit/spinner.js';
import { holdInToast, saveEntered } from './save-with-toast.js';

export interface InlineTextFieldProps {
  value: string | null | undefined;
  /** What the closed field shows in place of the value. */
  display?: ReactNode;
  placeholder?: string;
  /** What is wrong with a text, in words for the user. */
  validate?: (text: string) => string | null | undefined;
  /** Called with the text exactly as typed. */
  onSave: (text: string) => Promise<unknown>;
  ariaLabel: string;
  /** Tooltip of the closed field. */
  title?: string | undefined;
  /** A long text is wrapped and not cut. */
  wrap?: boolean;
  className?: string | undefined;
  inputClassName?: string | undefined;
}

/** The text that the user is editing. */
interface Edit {
  text: string;
  /** The value when the field was opened; an agent may have saved another one since. Null once the server has refused the new text. */
  before: string | null;
  /** Why the text cannot be saved; empty when a toast has said so. */
  problem: string | null;
}

const focusAll = (input: HTMLInputElement | null) => {
  input?.focus();
  input?.select();
};

/**
 * One line of text that turns into an input when clicked. It takes its font from the text around it. The input closes as soon as
 * the text is entered, and the new text is shown while it is saved, so that the user never waits for the server.
 */
export function InlineTextField({
  value,
  display,
  placeholder = '-',
  validate,
  onSave,
  ariaLabel,
  title,
  wrap = false,
  className,
  inputClassName,
}: InlineTextFieldProps) {
  const saved = value ?? '';
  const [edit, setEdit] = useState<Edit | null>(null);
  const [hadFocus, setHadFocus] = useState(false);
  /** The newest text that the server has not answered yet. */
  const [sent, setSent] = useState<string | null>(null);
  /** The same, but known before the next render, as a field may be left and removed within one event. */
  const newest = useRef<{ text: string; isOvertyped?: boolean } | null>(null);
  useOpenEditor((edit !== null && edit.problem === null) || sent !== null);
  const isInTable = use(OpenEditors) !== null;
  const shown = sent ?? saved;

  async function send(text: string): Promise<void> {
    const own: typeof newest.current = { text };
    const isNewest = () => newest.current === own;
    newest.current = own;
    setSent(text);
    const isSaved = await saveEntered(() => onSave(text), { text, isShown: () => isNewest() && !own.isOvertyped });
    if (!isNewest()) return;
    newest.current = null;
    setSent(null);
    if (!isSaved) setEdit(now => (now ? { ...now, before: null } : { text, before: null, problem: '' }));
  }

  /** Saves the edited text if it has changed. Returns why it cannot be saved. */
  function enter({ text, before }: Edit): string | null {
    if (text === before || text === (newest.current?.text ?? saved)) return null;
    const problem = validate?.(text) || null;
    if (!problem) void send(text);
    return problem;
  }

  // Closing the tab removes the input without a blur event.
  const enterWhenRemoved = useEffectEvent(() => {
    const problem = edit && enter(edit);
    if (problem) holdInToast(problem, edit.text);
    newest.current = null; // the field is gone, so it cannot show an error any more
  });
  useEffect(() => () => enterWhenRemoved(), []);

  const open = () => setEdit({ text: shown, before: shown, problem: null });
  const onClosedKeyDown = (event: KeyboardEvent) => {
    const isShortcut = event.ctrlKey || event.altKey || event.metaKey;
    // What the user types after Enter must not open other screens, nor this field again and replace the new text.
    const isTypedOn = !isInTable && event.key.length === 1 && (sent !== null || (hadFocus && event.key === ' '));
    if (!isShortcut && (isTypedOn || (event.key === 'Enter' && sent !== null))) return event.preventDefault();
    // The input gets this key, which replaces the text. Outside of tables, letters are shortcuts, and a digit may begin a
    // sentence, so there a digit opens only a field without letters.
    const isTyped = isInTable ? /^\S$/u.test(event.key) : /^\d$/.test(event.key) && !/\p{L}/u.test(shown);
    if (!isTyped || isShortcut) return;
    event.stopPropagation();
    open();
  };

  if (!edit)
    return (
      <button
        type="button"
        aria-label={`Edit ${ariaLabel}`}
        aria-description={shown || placeholder}
        aria-busy={sent !== null || undefined}
        title={title}
        dir="auto"
        ref={hadFocus ? focusIfLost : undefined}
        onClick={open}
        onKeyDown={onClosedKeyDown}
        onBlur={() => setHadFocus(false)}
        className={cx(
          'field-width relative min-h-7 min-w-0 border border-transparent pr-6.5 pl-2 text-left transition-colors hover:rounded-md hover:bg-hover focus-visible:rounded-md',
          sent === null ? 'mark-pencil hover:mark focus-visible:mark' : 'text-muted-foreground',
          !wrap && 'truncate',
          !display && !shown && 'text-muted-foreground',
          className,
        )}
      >
        {sent === null ? display || saved || placeholder : sent || placeholder}
        {sent !== null && <Spinner className="absolute top-1.5 right-2 mt-px" />}
      </button>
    );

  const close = (input: HTMLInputElement) => {
    setHadFocus(document.activeElement === input); // the closed field gets it back
    setEdit(null);
  };
  const leave = (input: HTMLInputElement) => {
    const problem = enter(edit);
    if (problem) setEdit(now => now && { ...now, problem });
    else close(input);
    return !problem;
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    // The row or dialog around the field may handle the same key.
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Escape') close(event.currentTarget);
    else if (leave(event.currentTarget)) focusBelow(event.currentTarget);
  };
  return (
    <span className={cx('field-width relative flex min-w-0 [anchor-name:--field] [anchor-scope:--field]', className)}>
      {/* Keeps the height of the field: if it changed when the field closes, a click elsewhere would miss its target. */}
      {wrap && <span className="invisible min-h-7 w-full border pr-6.5 pl-2 wrap-anywhere whitespace-pre-wrap">{edit.text}</span>}
      <input
        // A refused text reopens the field by itself, so it takes the focus only if the user has not moved on.
        ref={edit.before === null ? focusIfLost : focusAll}
        dir="auto"
        value={edit.text}
        aria-invalid={Boolean(edit.problem) || undefined}
        aria-label={ariaLabel}
        placeholder={placeholder === '-' ? undefined : placeholder}
        onChange={({ target }) => {
          setEdit(now => now && { ...now, text: target.value, problem: null });
          if (newest.current) newest.current.isOvertyped = true;
        }}
        onKeyDown={onKeyDown}
        onBlur={event => {
          // When another window comes to the front, the input stays the active element, and the user may come back to it.
          if (document.activeElement !== event.target) leave(event.currentTarget);
        }}
        className={cx(
          wrap ? 'absolute inset-0' : 'h-7',
          'w-full min-w-0 rounded-md border bg-raised px-2 focus-visible:outline-1 focus-visible:outline-offset-0',
          edit.problem ? 'border-destructive outline-destructive' : 'border-faint focus-visible:border-ring',
          inputClassName,
        )}
      />
      {edit.problem && <FieldProblem>{edit.problem}</FieldProblem>}
    </span>
  );
}
