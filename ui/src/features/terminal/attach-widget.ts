// Connects a widget to a terminal's program: it shows the program's output, and sends it keys and its size.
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

export interface Attachment {
  sessionKey: string;
  /** Used when the program has to be started. */
  request: TerminalRequest;
  /** The program is known. It may have failed to start, or have ended already. */
  onAttached: (program: TerminalSession) => void;
  onExit: (exitCode: number) => void;
}

/** Returns a function that detaches the widget. The program goes on. */
export function attachWidget({ terminal, fit }: Widget, { sessionKey, request, onAttached, onExit }: Attachment): () => void {
  let detached = false;
  /** During a replay the widget answers old queries again, and the program would take those answers for typing. */
  let replaying = false;
  let stopOutput = () => {};

  const tellSize = () => resizeTerminalSession(sessionKey, terminal.cols, terminal.rows);
  const subscriptions = [
    terminal.onData(data => replaying || writeTerminalSession(sessionKey, data)),
    terminal.onBinary(bytes => writeTerminalBytes(sessionKey, bytes)),
    terminal.onResize(() => replaying || tellSize()),
  ];
  const observer = new ResizeObserver(() => replaying || fit());
  observer.observe(terminal.element!.parentElement!);

  /** Replays each text at the size for which it was written, so that its cursor movements fit. The widget then wraps it again. */
  function replay({ buffer }: TerminalSession): void {
    replaying = true;
    for (const { text, size } of buffer.replay()) {
      if (size) terminal.resize(size.cols, size.rows);
      // After an input, the widget parses the next write at once. Otherwise keys could come first and be lost, and a pasted text
      // could run, as the widget would not know yet that the program supports pasting.
      terminal.input('');
      terminal.write(text);
    }
    fit();
    replaying = false;
    tellSize();
  }

  function follow(program: TerminalSession): void {
    replay(program);
    if (program.exitCode !== null) terminal.write(exitLine(program.exitCode));
    stopOutput = onTerminalOutput(sessionKey, event => {
      if ('data' in event) return terminal.write(event.data, event.parsed);
      terminal.write(exitLine(event.exitCode));
      onExit(event.exitCode);
    });
  }

  void ensureTerminalSession(sessionKey, { ...request, cols: terminal.cols, rows: terminal.rows }).then(program => {
    if (detached) return;
    if (program.error === null) follow(program);
    else terminal.write(failureLines(program.error));
    onAttached(program);
  });

  return () => {
    detached = true;
    observer.disconnect();
    stopOutput();
    for (const subscription of subscriptions) subscription.dispose();
  };
}
