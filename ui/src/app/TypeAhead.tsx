import { useRef, useState, type ClipboardEvent, type FocusEvent, type ReactNode } from 'react';
import { pastedBeforeStart } from '../features/terminal/clipboard.js';
import { writeTerminalSession } from '../stores/terminal-sessions.js';

interface TypeAheadProps {
  /** The key of a tab, or of a session in the details pane. */
  sessionKey: string;
  /** The terminal, once it has loaded. */
  children: ReactNode;
}

/** The first terminal takes a second to load. Until then, this field has the keyboard focus, and the program then gets what was typed. */
export function TypeAhead({ sessionKey, children }: TypeAheadProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [isOver, setOver] = useState(false);

  function handOver({ target, currentTarget, relatedTarget }: FocusEvent): void {
    if (isOver) return;
    const terminal = currentTarget.querySelector<HTMLElement>('.xterm textarea');
    // If the user has left the field meanwhile, its text is not sent.
    if (target === terminal && relatedTarget === field.current)
      writeTerminalSession(sessionKey, field.current!.value.replaceAll('\n', '\r'));
    if (target.closest('.xterm')) return setOver(true);
    if (target !== field.current || !terminal) return;
    field.current.value = ''; // the terminal has loaded while the user was elsewhere
    terminal.focus();
  }

  function paste(event: ClipboardEvent<HTMLTextAreaElement>): void {
    event.preventDefault();
    const { selectionStart, selectionEnd } = event.currentTarget;
    const text = pastedBeforeStart(event.clipboardData.getData('text/plain'));
    event.currentTarget.setRangeText(text, selectionStart, selectionEnd, 'end');
  }

  return (
    <div className="contents" onFocus={handOver}>
      {!isOver && (
        <textarea
          ref={field}
          aria-label="Terminal"
          data-first-focus
          tabIndex={-1}
          onPaste={paste}
          className="pointer-events-none absolute opacity-0"
        />
      )}
      {children}
    </div>
  );
}
