// Carries a terminal's output to the page no faster than the page parses it, so that a flood neither queues up there
// nor keeps Ctrl+C waiting.

/** A keystroke's echo leaves at once; further pushes join one that is under way only when this much has gathered. */
const PUSH_CHARS = 64 * 1024;
const MAX_PUSHES = 4;
/** What the page may hold unparsed. Ctrl+C shows its effect once this much has scrolled by. */
const MAX_UNPARSED_CHARS = 256 * 1024;

export interface OutputFlowOptions {
  /** Settles when the page has taken the text in, which is before it has parsed it. Pushes keep their order. */
  send: (text: string) => Promise<void>;
  source: { pause(): void; resume(): void };
}

export function createOutputFlow({ send, source }: OutputFlowOptions) {
  let waiting = '';
  let pushes = 0;
  let unparsed = 0;

  function sendWaiting(): void {
    if (!waiting) return;
    const text = waiting;
    waiting = '';
    pushes++;
    unparsed += text.length;
    source.resume();
    void send(text).finally(() => {
      pushes--;
      advance();
    });
  }

  function advance(): void {
    const due = pushes === 0 || (pushes < MAX_PUSHES && waiting.length >= PUSH_CHARS);
    if (due && unparsed < MAX_UNPARSED_CHARS) sendWaiting();
    else if (waiting.length >= PUSH_CHARS) source.pause();
  }

  return {
    add(text: string): void {
      waiting += text;
      advance();
    },
    /** The page has parsed this many characters more. */
    acknowledge(chars: number): void {
      unparsed = Math.max(unparsed - chars, 0);
      advance();
    },
    /** For the end of the program: sends the rest however far the page lags. */
    flush: sendWaiting,
  };
}

export type OutputFlow = ReturnType<typeof createOutputFlow>;
