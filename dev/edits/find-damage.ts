// Says what an edit has damaged in a page: all that the agent has not touched has to be there as it was.
import { parseFragment, serialize } from 'parse5';
import { indentOf, readLines, type Line } from './lines.js';
import { isInLine, isWord, piecesOf, readPage, type Around, type PageLine, type Piece } from './read-page.js';

type Which = (around: Around) => boolean;

/** What an agent sees as Markdown. It can be written in another way. */
const SEEN = /^<(?:(?:strong|b|em|i|s|del|code|u|sub|sup|kbd|mark)\b[^>]*|a [^>]*)>$/;
const TAG = /<(\/?[a-z][^\s<>/]*)(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;
const BOX = /<input|checked|checklist/;
const TICK = /<input[^>]* checked|checked="true"|="checked"|--checked/;

const hasWords = (text: string, words: string) => ` ${piecesOf(text).join(' ')} `.includes(` ${piecesOf(words).join(' ')} `);
const isMention: Which = ({ tag }) => /^<span (?:contenteditable|class="ql-mention|[^>]*(?:"mention"|data-user=))/.test(tag);

/** A browser closes, moves or leaves out what is wrong, so that other tags come out. */
function isWellFormed(html: string): boolean {
  const [written, parsed] = [html, serialize(parseFragment(html))].map(text =>
    Array.from(text.matchAll(TAG), ([, name]) => name!.toLowerCase()).join(),
  );
  return written === parsed;
}

/** Without ticks that agents see. */
const formOf = ({ text, path }: Piece, which: Which = () => true) =>
  [...path.filter(which).map(({ tag }) => tag), text]
    .join('')
    .replace(/ (?:data-)?checked="\w*"|(?<=data-list=")(?:un)?checked/g, '');

function difference(was: Piece[], now: Piece[], which?: Which): string | undefined {
  for (let at = 0; at < Math.max(was.length, now.length); at++) {
    const [old, other] = [was[at], now[at]].map(piece => (piece ? formOf(piece, which) : 'nothing'));
    if (old !== other) return `${old} is now ${other}`;
  }
  return undefined;
}

/** The numbers that are in order however one looks at it. If two lines change places, either of them can have moved. */
function inPlace(order: number[]): Set<number> {
  const longestTo = (numbers: number[]) => {
    const lengths: number[] = [];
    for (const number of numbers) lengths.push(1 + Math.max(0, ...lengths.filter((_, at) => numbers[at]! < number)));
    return lengths;
  };
  const before = longestTo(order);
  const after = longestTo(order.toReversed().map(number => -number)).toReversed();
  const most = Math.max(...before);
  const ranks = before.map((length, at) => (most + 1 === length + after[at]! ? length : 0));
  return new Set(order.filter((_, at) => ranks[at]! > 0 && ranks.filter(rank => rank === ranks[at]).length === 1));
}

function countSame(was: Piece[], now: Piece[]): number {
  const other = was.findIndex(({ text }, at) => text !== now[at]?.text);
  return other < 0 ? was.length : other;
}

/** Looks at a line in which words have changed. The others keep their form, and new ones have that of the words on both sides. */
function damageInLine(before: PageLine, after: PageLine, isFromEnd = false): string | undefined {
  const [was, now] = [before, after].map(({ pieces }) => {
    const visible = pieces.filter(({ text }) => text !== '\u00a0');
    return isFromEnd ? visible.toReversed() : visible;
  }) as [Piece[], Piece[]];
  const start = countSame(was, now);
  const end = countSame(was.slice(start).toReversed(), now.slice(start).toReversed());

  const text = now.map(piece => piece.text).join(' ');
  // A mention of which a word has changed is none any more.
  const stays: Which = around =>
    !SEEN.test(around.tag) && (!isMention(around) || (around.words.length > 1 && hasWords(text, around.words)));
  const [oldEnd, newEnd] = [was.length - end, now.length - end];
  const other = difference(was.toSpliced(start, oldEnd - start), now.toSpliced(start, newEnd - start), stays);
  // If the new words are like those beside them, they can also stand before these.
  if (other) return isFromEnd ? other : damageInLine(before, after, true) && other;

  const next = was[oldEnd]?.path ?? [];
  const onBothSides = (was[start - 1]?.path ?? []).filter(around => next.includes(around));
  for (const piece of now.slice(start, newEnd)) {
    const isOutside = onBothSides.some(around => stays(around) && !piece.path.some(({ tag }) => tag === around.tag));
    if (isOutside) return `${formOf(piece)} is new between ${onBothSides.map(({ tag }) => tag).join('')}`;
  }
  return undefined;
}

/** Editors tick an item with a box before its words, an attribute, or a class of the item or its list. */
function tickOf({ pieces }: PageLine): 'ticked' | 'open' | undefined {
  const path = pieces.at(-1)!.path;
  const item = path.findLastIndex(({ name }) => name === 'li');
  const marks = item < 0 ? '' : [path[item - 1]?.tag, path[item]!.tag, ...pieces.map(({ text }) => text)].join('');
  if (TICK.test(marks)) return 'ticked';
  return BOX.test(marks) ? 'open' : undefined;
}

/** Outside code and at its end, blank lines mean nothing, nor do the numbers of lists and blanks at the end of a line. A new item can get a tick box. */
const readingOf = (lines: Line[]) =>
  lines
    .filter(
      ({ old, kind }, at) =>
        old !== undefined || /fence|rule|begin|end/.test(kind) || (kind === 'code' && lines[at + 1]?.kind !== 'fence'),
    )
    .map(({ text }) =>
      text
        .trimEnd()
        .replace(/^(\s*)[-*] /, '$1- ')
        .replace(/^(\s*)\d+[.)] /, '$11. ')
        .replace(/^(\s*(?:[-*]|\d+[.)]) )\[ \] /, '$1')
        .replace(/(?<=\|) +/g, ' '),
    );

const picturesIn = (markdown: string) => Array.from(markdown.matchAll(/!\[[^\]]*\]\(([^)]*)\)/g), ([, address]) => address!);

interface Edit {
  stored: string;
  /** What the agent has read. */
  readAs: string;
  written: Line[];
  result: string;
  /** What the new page reads as. */
  read: string;
}
/** Returns the first thing that is wrong. */
export function findDamage({ stored, readAs, written, result, read }: Edit): string | undefined {
  if (!isWellFormed(result)) return 'The HTML is not well-formed.';
  const [before, after] = [readPage(stored), readPage(result)];
  if (after.faults.length > before.faults.length) return `Empty elements, or items in no list: ${after.faults.join(' ')}`;

  const texts = readLines(written.map(({ text }) => text).join('\n'));
  // If another name is written for a person, it is no mention any more.
  const asNames = (line: string) =>
    line.replace(/\[(@[^\]]*)\]\(#qv-person-[^)]*\)/g, (mention, name: string) => (readAs.includes(mention) ? mention : name));
  const [wanted, got] = [readingOf(texts).map(asNames), readingOf(readLines(read))];
  const misread = [...wanted, undefined].findIndex((line, at) => line !== got[at]);
  if (misread >= 0) return `It reads otherwise: "${got[misread]}" in place of "${wanted[misread]}"`;

  // An agent sees pictures, so it can leave them out.
  const seen = picturesIn(readAs);
  const left = picturesIn(texts.map(({ text }) => text).join('\n')).map(picture => before.things[seen.indexOf(picture)]);
  const [had, has] = [left.map(String), after.things].map(things => things.toSorted().join('\n'));
  if (had !== has) return `Other pictures or embedded things:\n${had}\nare now\n${has}`;
  for (const around of after.elements.filter(isMention)) {
    const isSame = before.elements.some(({ tag, words }) => tag === around.tag && words === around.words);
    if (!isSame) return `A mention is on other words: ${around.tag}${around.words}`;
  }
  const tags = after.elements.map(({ tag }) => tag);
  const lost = before.elements.find(
    around =>
      isMention(around) &&
      around.words.length > 1 &&
      got.some(line => hasWords(line, around.words)) &&
      !tags.includes(around.tag),
  );
  if (lost) return `A mention is only a name: ${lost.words}`;

  const lines = written.filter((_, at) => texts[at]!.old !== undefined);
  if (lines.length !== after.lines.length) return `Lines too many or too few: ${after.lines.length} in place of ${lines.length}`;
  /** A block of code counts as one line. */
  const placeOf = (at: number): number | undefined => {
    const [above, { kind, old }] = [lines[at - 1], lines[at]!];
    const isSameBlock = kind === 'code' && above?.kind === 'code' && old !== undefined && above.old === old - 1;
    return isSameBlock ? placeOf(at - 1) : old;
  };
  const inOrder = inPlace([...new Set(lines.flatMap((_, at) => placeOf(at) ?? []))]);
  const stayed = new Set(
    lines.flatMap(({ old, isElsewhere }, at) => (!isElsewhere && inOrder.has(placeOf(at) ?? -1) ? old! : [])),
  );
  for (const [at, line] of lines.entries()) {
    const { old, isChanged, isElsewhere, text } = line;
    const above = lines[at - 1];
    const now = after.lines[at]!;
    if (old === undefined) {
      const isNextItem =
        above && line.kind === 'item' && written[written.indexOf(line) - 1] === above && indentOf(line) === indentOf(above);
      const hasNoBox = isNextItem && tickOf(after.lines[at - 1]!) && !tickOf(now);
      if (hasNoBox || (line.kind === 'item' && tickOf(now) === 'ticked'))
        return `A new item has a tick, or no box as the one above it: ${text}`;
      continue;
    }
    const was = before.lines[old];
    if (!was) return 'The page has fewer lines than were read.';
    const tick = tickOf(was) && /^\s*\S+ \[([ x])\] /.exec(text)?.[1];
    const asWritten = tick === 'x' ? 'ticked' : 'open';
    const wanted = tick ? asWritten : tickOf(was);
    if (!isChanged && !isElsewhere && wanted !== tickOf(now)) return `An item has another tick: ${text}`;
    const isNew = !was.pieces.some(({ text }) => /[\p{L}\p{N}]/u.test(text) && now.pieces.some(piece => piece.text === text));
    const [wasInHead, isInHead] = [was, now].map(({ pieces }) => pieces[0]!.path.some(({ name }) => name === 'thead'));
    if (isInHead && !wasInHead && written[written.indexOf(line) + 1]?.kind !== 'rule')
      return `A row is in the head of its table: ${text}`;
    // If all words are new and other lines have come, gone or moved, nobody can say which one this was.
    if (isNew && stayed.size < Math.max(lines.length, before.lines.length)) continue;
    if (!stayed.has(old)) {
      const [old, other] = [was, now].map(({ pieces }) => pieces.filter(isWord)) as [Piece[], Piece[]];
      const damage = isChanged ? undefined : difference(old, other, around => isInLine(around) && !around.tag.includes('label'));
      if (damage) return `A moved line has another form: ${damage}`;
      continue;
    }
    const damage = isChanged ? damageInLine(was, now) : difference(was.pieces, now.pieces);
    if (damage) return `${isChanged ? 'A corrected' : 'An untouched'} line has another form: ${damage}`;
    const isBelowSame = !isChanged && above?.old === old - 1 && !above.isChanged && stayed.has(old - 1);
    const lost = isBelowSame && difference(was.gap, now.gap);
    if (lost) return `Something between untouched lines has changed: ${lost}`;
  }
  return undefined;
}
