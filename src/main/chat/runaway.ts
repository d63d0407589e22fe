// An agent that has lost its way repeats itself without end. It would fill the page's memory and the stored chats.
import type { TurnEvent } from '../../contract/chat.js';

/** No reply comes near these. The page takes some seconds to show one that does. */
const MOST = {
  /** All events but the pieces of a text. */
  records: 10_000,
  textChars: 500_000,
  /** Of the calls, with their input and output. */
  otherChars: 3_000_000,
};

/** Give the returned function each event of a turn: it answers whether they have become too many. */
export function createRunawayTest(): (event: TurnEvent) => boolean {
  const sent = { records: 0, textChars: 0, otherChars: 0 };
  return event => {
    if (event.type === 'thinking' || event.type === 'usage') return false; // the page keeps only the last one
    if (event.type === 'text') sent.textChars += event.delta.length;
    else sent.otherChars += JSON.stringify(event).length;
    if (event.type !== 'text' || event.whole) sent.records++;
    return sent.records > MOST.records || sent.textChars > MOST.textChars || sent.otherChars > MOST.otherChars;
  };
}
