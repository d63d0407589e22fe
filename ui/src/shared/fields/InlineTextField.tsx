import { use, useEffect, useEffectEvent, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useNewest } from '../../api/answer.js';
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
  /** Gets the text exactly as typed. */
  onSave: (text: string) => Promise<unknown>;
  ariaLabel: string;
  /** Tooltip of the closed field. */
  title?: string | undefined;
  /** A long text takes several lines in place of being cut. */
  wrap?: boolean;
  className?: string | undefined;
  inputClassName?: string | undefined;
}

const focusAll = (input: HTMLInputElement | null) => {
  input?.focus();
  input?.select();
};

/** One line of text that turns into an input when clicked. It takes its font from the text around it. */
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
  /** Null while it is closed. */
  const [text, setText] = useState<string | null>(null);
  /** The value it was opened with; an agent may have saved another one since. */
  const [before, setBefore] = useState(saved);
  /** Why the text was refused; empty when a toast has said so. */
  const [problem, setProblem] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const [hadFocus, setHadFocus] = useState(false);
  /** Set before the state is: a field may be left and removed within one event. */
  const sending = useRef(false);
  const { join } = useNewest();
  useOpenEditor(text !== null && problem === null);
  const isInTable = use(OpenEditors) !== null;

  // Closing the tab removes the input without a blur event.
  const saveWhenRemoved = useEffectEvent(() => {
    if (text === null || text === saved || text === before || sending.current) return;
    const found = validate?.(text);
    if (found) holdInToast(found, text);
    else void saveEntered(() => onSave(text), { text });
  });
  useEffect(() => () => saveWhenRemoved(), []);

  const open = () => {
    sending.current = false;
    setText(saved);
    setBefore(saved);
  };
  /** The key then goes to the input, where it replaces the text. Outside of tables, letters are shortcuts. */
  const openToType = (event: KeyboardEvent) => {
    const isTyped = isInTable ? /^\S$/u.test(event.key) : /^\d$/.test(event.key);
    if (!isTyped || event.ctrlKey || event.altKey || event.metaKey) return;
    event.stopPropagation();
    open();
  };

  if (text === null)
    return (
      <button
        type="button"
        aria-label={`Edit ${ariaLabel}`}
        aria-description={saved || placeholder}
        title={title}
        dir="auto"
        ref={hadFocus ? focusIfLost : undefined}
        onClick={open}
        onKeyDown={openToType}
        className={cx(
          'field-width relative min-h-7 min-w-0 border border-transparent pr-6.5 pl-2 text-left transition-colors mark-pencil hover:rounded-md hover:bg-hover hover:mark focus-visible:rounded-md focus-visible:mark',
          !wrap && 'truncate',
          !display && !saved && 'text-muted-foreground',
          className,
        )}
      >
        {display || saved || placeholder}
      </button>
    );

  const close = (input: HTMLInputElement) => {
    setHadFocus(document.activeElement === input); // the closed field gets it back
    setProblem(null);
    setText(null);
  };
  const commit = async (input: HTMLInputElement) => {
    if (sending.current) return;
    if (text === saved || text === before) return close(input);
    const found = validate?.(text) || null;
    setProblem(found);
    if (found) return;
    sending.current = true;
    setSaving(true);
    const done = await saveEntered(() => onSave(text), { text, isShown: join() });
    setSaving(false);
    if (done) close(input);
    else {
      sending.current = false;
      setProblem('');
    }
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    // The row or dialog around it may have a use for the same key.
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Enter') {
      void commit(event.currentTarget);
      if (!validate?.(text)) focusBelow(event.currentTarget);
    } else if (!saving) close(event.currentTarget);
  };
  return (
    <span className={cx('field-width relative flex min-w-0 [anchor-name:--field] [anchor-scope:--field]', className)}>
      <input
        ref={focusAll}
        dir="auto"
        value={text}
        // The input is read-only, not disabled, so that it keeps the focus for another try after a failed save.
        readOnly={saving}
        aria-disabled={saving || undefined}
        aria-busy={saving || undefined}
        aria-invalid={Boolean(problem) || undefined}
        aria-label={ariaLabel}
        placeholder={placeholder === '-' ? undefined : placeholder}
        onChange={event => {
          setText(event.target.value);
          setProblem(null);
        }}
        onKeyDown={onKeyDown}
        onBlur={event => {
          // The input stays the active element when another window comes to the front, and the user may come back to it.
          if (document.activeElement !== event.target) void commit(event.currentTarget);
        }}
        className={cx(
          'h-7 w-full min-w-0 rounded-md border bg-raised px-2 focus-visible:outline-1 focus-visible:outline-offset-0 aria-busy:text-muted-foreground',
          problem ? 'border-destructive outline-destructive' : 'border-faint focus-visible:border-ring',
          inputClassName,
        )}
      />
      {saving && <Spinner className="absolute top-1.5 right-2 mt-px text-muted-foreground" />}
      {problem && <FieldProblem>{problem}</FieldProblem>}
    </span>
  );
}
