// Sends a terminal's output to the page only as fast as the page can parse it. So a lot of output does not pile up there, and
// Ctrl+C takes effect soon.

/** The echo of a key press is sent at once. While a push is running, more text is sent only when there is this much. */
const PUSH_CHARS = 64 * 1024;
const MAX_PUSHES = 4;
/** How much the page may still have to parse. This much output may still appear after Ctrl+C. */
const MAX_UNPARSED_CHARS = 256 * 1024;

export interface OutputFlowOptions {
  /** Resolves when the page has received the text, before it has parsed it. The order stays the same. */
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
    /** Call this when the page has parsed that many more characters. */
    acknowledge(chars: number): void {
      unparsed = Math.max(unparsed - chars, 0);
      advance();
    },
    /** Sends the rest when the program has ended, even if the page is behind. */
    flush: sendWaiting,
  };
}

export type OutputFlow = ReturnType<typeof createOutputFlow>;
