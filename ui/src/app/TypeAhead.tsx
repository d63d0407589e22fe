import { useRef, useState, type FocusEvent, type ReactNode } from 'react';
import { writeTerminalSession } from '../stores/terminal-sessions.js';

interface TypeAheadProps {
  tabId: string;
  /** The terminal, once it has loaded. */
  children: ReactNode;
}

/**
 * The first terminal takes a second to load. Until then this field has the keyboard, and the program gets what was typed into it
 * when the terminal takes over.
 */
export function TypeAhead({ tabId, children }: TypeAheadProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [isOver, setOver] = useState(false);

  function handOver({ target, relatedTarget }: FocusEvent): void {
    if (isOver || !target.closest('.xterm')) return;
    // Whoever has been elsewhere meanwhile no longer expects that what they began here is sent.
    if (relatedTarget === field.current) writeTerminalSession(tabId, field.current!.value.replaceAll('\n', '\r'));
    setOver(true);
  }

  return (
    <div className="contents" onFocus={handOver}>
      {!isOver && (
        <textarea
          ref={field}
          aria-label="Terminal"
          data-first-focus
          tabIndex={-1}
          className="pointer-events-none absolute opacity-0"
        />
      )}
      {children}
    </div>
  );
}
