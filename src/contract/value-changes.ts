// What the page keeps from one start to the next, and the form in which a change of it travels and is stored.

/** A text; or the JSON text of each item of a long list, so that a change of one item does not touch megabytes of others. */
export type StoredValue = string | readonly string[];

/** New text, or a part of the old one: from the first position to before the second. */
type Piece = string | [from: number, to: number];

interface TextEdit {
  /** The length of the old text. Made from any other, the new one would be nonsense. */
  of: number;
  pieces: Piece[];
}

interface ListEdit {
  /** The length of all old items together. */
  of: number;
  /** New items, the positions of old ones that stay as they are, and edits of old ones. */
  items: (string | number | [position: number, edit: TextEdit])[];
}

/** Null removes the value. */
export type ValueChange = StoredValue | TextEdit | ListEdit | null;
export type ValueChanges = Record<string, ValueChange>;

/** A shorter text travels whole. */
const LONG_TEXT_CHARS = 1000;
/** A stretch of this length says where the old text goes on behind a change. */
const ANCHOR_CHARS = 64;
/** Texts that need more have little in common, and to look for it would take longer than it saves. */
const MAX_PIECES = 20;

const lengthOf = (items: readonly string[]) => items.reduce((length, item) => length + item.length, 0);

/** The number of characters that are the same from here on. It compares long stretches, which the engine does fastest. */
function countSame(old: string, from: number, text: string, at: number): number {
  let same = 0;
  let end = Math.min(old.length - from, text.length - at);
  while (same < end) {
    const middle = Math.ceil((same + end) / 2);
    if (old.slice(from + same, from + middle) === text.slice(at + same, at + middle)) same = middle;
    else end = middle - 1;
  }
  return same;
}

/** Where both texts go on in the same way. It looks at growing distances, to get past a long new part soon. */
function findNext(old: string, from: number, text: string, at: number): { from: number; at: number } {
  for (let skipped = 0; at + skipped + ANCHOR_CHARS <= text.length; skipped = skipped * 2 || ANCHOR_CHARS) {
    const found = old.indexOf(text.slice(at + skipped, at + skipped + ANCHOR_CHARS), from);
    if (found >= 0) return { from: found, at: at + skipped };
  }
  return { from: old.length, at: text.length };
}

function editOf(old: string, text: string): TextEdit {
  const pieces: Piece[] = [];
  let from = 0;
  let at = 0;
  while (at < text.length) {
    const same = countSame(old, from, text, at);
    if (same > 0) pieces.push([from, from + same]);
    from += same;
    at += same;
    const next = pieces.length < MAX_PIECES ? findNext(old, from, text, at) : { from, at: text.length };
    if (next.at > at) pieces.push(text.slice(at, next.at));
    ({ from, at } = next);
  }
  return { of: old.length, pieces };
}

function listEditOf(old: readonly string[], items: readonly string[]): ListEdit {
  const replaced = old.filter(item => !items.includes(item));
  const edits = items.map((item): ListEdit['items'][number] => {
    const position = old.indexOf(item);
    if (position >= 0) return position;
    const before = replaced.shift();
    return before === undefined ? item : [old.indexOf(before), editOf(before, item)];
  });
  return { of: lengthOf(old), items: edits };
}

/** The change that makes the new value from the old one. */
export function changeOf(old: StoredValue | undefined, value: StoredValue | undefined): ValueChange {
  if (value === undefined) return null;
  if (typeof value === 'object') return typeof old === 'object' ? listEditOf(old, value) : value;
  return typeof old === 'string' && value.length >= LONG_TEXT_CHARS ? editOf(old, value) : value;
}

function editedText(old: string | undefined, { of, pieces }: TextEdit): string | undefined {
  if (old?.length !== of) return undefined;
  return pieces.map(piece => (typeof piece === 'string' ? piece : old.slice(...piece))).join('');
}

function editedList(old: readonly string[], { of, items }: ListEdit): string[] | undefined {
  if (lengthOf(old) !== of) return undefined;
  const edited = items.map(item => {
    if (typeof item === 'string') return item;
    return typeof item === 'number' ? old[item] : editedText(old[item[0]], item[1]);
  });
  return edited.every(item => item !== undefined) ? edited : undefined;
}

/** The new value; undefined when the change was made from another one than this. */
export function changedValue(old: StoredValue | undefined, change: NonNullable<ValueChange>): StoredValue | undefined {
  if (typeof change === 'string' || Array.isArray(change)) return change as StoredValue;
  if ('items' in change) return typeof old === 'object' ? editedList(old, change) : undefined;
  return typeof old === 'string' ? editedText(old, change as TextEdit) : undefined;
}
