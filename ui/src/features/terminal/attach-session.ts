// Ties a widget to a session of the registry: output one way, keys and sizes the other.
import type { TerminalRequest } from '#contract/terminal.js';
import {
  ensureTerminalSession,
  onTerminalOutput,
  resizeTerminalSession,
  writeTerminalBytes,
  writeTerminalSession,
  type TerminalSession,
} from '../../stores/terminal-sessions.js';
import type { Widget } from './widget.js';

const exitLine = (exitCode: number) => `\r\n\x1b[90m[process exited with code ${exitCode}]\x1b[0m\r\n`;
/** It begins below the pane's status, which would cover it in a narrow pane. */
const failureLines = (message: string) => `\r\n\r\n\x1b[31m${message}\x1b[0m\r\n`;
/** What the widget answers to a program begins with Escape. So do some keys, and a paste between its marks, which is none. */
// oxlint-disable-next-line no-control-regex
const KEY_OR_ANSWER = /^\x1b(?!\[200~)/;

export interface Attachment {
  sessionKey: string;
  /** Used when the session has to be started. */
  request: TerminalRequest;
  /** The session has answered; it may have failed to start, or have ended before. */
  onAttached: (session: TerminalSession) => void;
  onExit: (exitCode: number) => void;
}

/** Answers the function that detaches the widget. The session and its process stay. */
export function attachSession({ terminal, fit }: Widget, { sessionKey, request, onAttached, onExit }: Attachment): () => void {
  let detached = false;
  /** The widget answers the old queries in a replay, and the program would take those answers for typing. */
  let replaying = false;
  /** What a pressed key sends. The widget names it right before it sends it. */
  let pressedKey = '';
  let stopOutput = () => {};

  const tellSize = () => resizeTerminalSession(sessionKey, terminal.cols, terminal.rows);
  const subscriptions = [
    terminal.onKey(({ key }) => {
      pressedKey = key;
    }),
    terminal.onData(data => {
      const isAnswer = KEY_OR_ANSWER.test(data) && data !== pressedKey;
      pressedKey = '';
      if (!replaying || !isAnswer) writeTerminalSession(sessionKey, data);
    }),
    terminal.onBinary(bytes => writeTerminalBytes(sessionKey, bytes)),
    terminal.onResize(() => replaying || tellSize()),
  ];
  const observer = new ResizeObserver(() => replaying || fit());
  observer.observe(terminal.element!.parentElement!);

  /** At the size that the text was written for, so that its cursor movements fit. The widget wraps it anew afterwards. */
  function replay({ buffer, size }: TerminalSession): void {
    const kept = buffer.replay();
    if (!kept) return tellSize();
    replaying = true;
    if (size) terminal.resize(size.cols, size.rows);
    terminal.write(kept, () => {
      if (detached) return;
      fit();
      replaying = false;
      tellSize();
    });
  }

  function follow(session: TerminalSession): void {
    replay(session);
    if (session.exitCode !== null) terminal.write(exitLine(session.exitCode));
    stopOutput = onTerminalOutput(sessionKey, event => {
      if ('data' in event) return terminal.write(event.data, event.parsed);
      terminal.write(exitLine(event.exitCode));
      onExit(event.exitCode);
    });
  }

  void ensureTerminalSession(sessionKey, { ...request, cols: terminal.cols, rows: terminal.rows }).then(session => {
    if (detached) return;
    if (session.error === null) follow(session);
    else terminal.write(failureLines(session.error));
    onAttached(session);
  });

  return () => {
    detached = true;
    observer.disconnect();
    stopOutput();
    for (const subscription of subscriptions) subscription.dispose();
  };
}
