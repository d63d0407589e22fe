// An agent that has lost its way repeats itself without end. It would fill the page's memory and the stored chats.
import type { TurnEvent } from '../../contract/chat.js';

/** No reply comes near these. The page takes some seconds to show one that does. */
const MOST = {
  /** All events but the pieces of a text. */
  records: 10_000,
  textChars: 500_000,
  /** With their input and output. An hour of work can write megabytes of wiki pages, and many agents send each page three times. */
  callChars: 10_000_000,
  otherChars: 3_000_000,
};

/** Give the returned function each event of a turn: it answers whether they have become too many. */
export function createRunawayTest(): (event: TurnEvent) => boolean {
  const sent = { records: 0, textChars: 0, callChars: 0, otherChars: 0 };
  return event => {
    if (event.type === 'thinking' || event.type === 'usage') return false; // the page keeps only the last one
    if (event.type === 'text') sent.textChars += event.delta.length;
    else if (event.type === 'tool') sent.callChars += JSON.stringify(event).length;
    else sent.otherChars += JSON.stringify(event).length;
    if (event.type !== 'text' || event.whole) sent.records++;
    const isTooLong = sent.textChars > MOST.textChars || sent.callChars > MOST.callChars || sent.otherChars > MOST.otherChars;
    return isTooLong || sent.records > MOST.records;
  };
}
