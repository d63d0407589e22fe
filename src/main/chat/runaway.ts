// An agent that has gone wrong may repeat itself without end, and fill the page's memory and the stored chats.
import type { TurnEvent } from '../../contract/chat.js';

/** Normal replies stay far below these limits. The page takes some seconds to show one that reaches them. */
const MOST = {
  /** All events except the pieces of a text. */
  records: 10_000,
  textChars: 500_000,
  /** With their input and output. An hour's work can write megabytes of wiki pages, which many agents send three times. */
  callChars: 10_000_000,
  otherChars: 3_000_000,
};

/** Call the returned function with each event of a turn. It returns true once there are too many. */
export function createRunawayTest(): (event: TurnEvent) => boolean {
  const sent = { records: 0, textChars: 0, callChars: 0, otherChars: 0 };
  return event => {
    if (event.type === 'thinking' || event.type === 'usage') return false; // the page keeps only the last of these
    if (event.type === 'text') sent.textChars += event.delta.length;
    else if (event.type === 'tool') sent.callChars += JSON.stringify(event).length;
    else sent.otherChars += JSON.stringify(event).length;
    if (event.type !== 'text' || event.whole) sent.records++;
    const isTooLong = sent.textChars > MOST.textChars || sent.callChars > MOST.callChars || sent.otherChars > MOST.otherChars;
    return isTooLong || sent.records > MOST.records;
  };
}
