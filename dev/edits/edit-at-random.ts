// Edits Markdown as agents do: they correct, add, remove, move and sort, and leave all else as it is.
import type { Choose } from '../stories/random.js';
import { BLANK, depthsOf, indentOf, kindOf, partsAround, WORD, type Line } from './lines.js';

const IS_CHINESE = /\p{Script=Han}/u;
/** Pictures, addresses, tags and the marks of lines contain no words. */
const NO_WORDS = String.raw`!\[[^\]]*\]\([^)]*\)|\]\([^)]*\)|https?:\S+|<\/?\w+>|^\s*(?:#+|[-*]|\d+[.)])(?: |$)(?:\[[ x]\])?`;
const MARK_OR_WORD = new RegExp(`(${NO_WORDS})|${WORD.source}`, 'gu');

/** Where the text of an item begins. */
const widthOf = ({ text }: Line) => /^\s*(?:[-*]|\d+[.)]) /.exec(text)![0].length;

/** Gives an item another mark, and indents all that belongs to it as far as that needs. */
function withMark(part: Line[], indent: number, mark: string): Line[] {
  const width = widthOf(part[0]!);
  const deeper = indent + mark.indexOf(' ') + 1 - width;
  return part.map((line, nth) => {
    const moved = deeper > 0 ? ' '.repeat(deeper) + line.text : line.text.slice(-deeper);
    const text = nth === 0 ? ' '.repeat(indent) + mark + line.text.slice(width) : moved;
    return { ...line, isElsewhere: true, text: line.text && text };
  });
}

const NEW_CODE = ['x = a*b*c', 'if (a < b && c) { d() }', '# not a heading', '- not | an item', '    indented'];
const NEW_ADDRESS = 'https://new.example.com/?d=1&e=2';
const CELL_END = /(?<!\\)\|/;
/** What stands in bold, struck out, or in a link. */
const MARKED = /\*\*([^*]+)\*\*|~~([^~]+)~~|(?<!!)\[([^\]@]+)\]\([^)]*\)/g;
const TICK = /(?<=^\s*(?:[-*]|\d+[.)]) \[)[ x](?=\] )/;

/** Makes one change, and says which. Returns nothing if it is impossible. */
export function editAtRandom(lines: Line[], choose: Choose): string | undefined {
  const at = choose(lines.flatMap((line, index) => (line.old === undefined && line.kind !== 'begin' ? [] : [index])));
  if (at === undefined) return undefined;
  const line = lines[at]!;
  const { text, kind } = line;
  const isChinese = IS_CHINESE.test(text);
  const blank = isChinese ? '' : ' ';
  const newWord = () =>
    choose(isChinese ? ['新的', '发票', '测试'] : ['quick', 'R&D', 'größer', '1 < 2', '2.5', 'Ann’s', '"so"'])!;
  const newWords = () => newWord() + blank + choose([newWord(), `**${newWord()}**`, '`a | b`', `[c](${NEW_ADDRESS})`])!;
  const codeBlock = (): Line[] => [
    { kind: 'fence', text: '```' },
    { kind: 'code', text: choose(NEW_CODE)! },
    { kind: 'fence', text: '```' },
  ];

  /** Corrects, replaces, adds, removes or marks a word. */
  function withOtherWord(words: string): string {
    const found = choose([...words.matchAll(MARK_OR_WORD)].filter(([, mark]) => !mark));
    if (!found) return kind === 'row' ? ` ${newWord()} ` : `${words} ${newWord()}`;
    const [old] = found;
    const [before, after] = [words.slice(0, found.index), words.slice(found.index + old.length)];
    const ways = [newWord(), old + choose([blank, ''])! + newWord()];
    if (kind !== 'code' && !/[*`[@]/.test(before)) ways.push(`**${old}**`);
    const isBetweenWords = /^(?:\p{Script=Han}{2}| {2}[\p{L}\p{N}])/u.test(before.slice(-1) + after.slice(0, 2));
    // If one of two equal words is removed, nobody can say which.
    if (isBetweenWords && !before.trimEnd().endsWith(old) && !after.trimStart().startsWith(old)) ways.push('');
    const now = choose(ways)!;
    return before + now + (now ? after : after.replace(/^ /, ''));
  }
  function correct(): string {
    const cells = kind === 'row' ? text.split(CELL_END) : [text];
    const inside = kind === 'row' ? [...cells.keys()].slice(1, -1) : [0];
    for (const cell of new Set([choose(inside)!, choose(inside)!])) cells[cell] = withOtherWord(cells[cell]!);
    return cells.join('|') + (kind === 'code' || kind === 'row' ? '' : choose(['', '', ` ${newWords()}`])!);
  }
  const translate = () => text.replace(MARK_OR_WORD, (_, mark?: string) => mark ?? newWord());
  function swapWords(): string {
    const words = [...text.matchAll(MARK_OR_WORD)].filter(([, mark]) => !mark);
    const two = [choose(words), choose(words)];
    return text.replace(MARK_OR_WORD, (word, _, place) => two[1 - two.findIndex(one => one?.index === place)]?.[0] ?? word);
  }
  function changeMark(): string {
    const [all = '', bold, struck, label] = choose(kind === 'code' ? [] : [...text.matchAll(MARKED)]) ?? [];
    return text.replace(all, () => choose([bold ?? struck ?? label ?? '', label ? `[${label}](${NEW_ADDRESS})` : all])!);
  }
  function changeLine(): string | undefined {
    const isTicked = TICK.exec(text)?.[0] === 'x';
    const edited = choose([
      correct,
      correct,
      translate,
      swapWords,
      changeMark,
      () => text.replace(TICK, isTicked ? ' ' : 'x'),
    ])!();
    const now = edited.replace(/(<\/summary>)(.*)$/, '$2$1');
    if (now === text) return undefined;
    lines[at!] = { ...line, text: now, ...(now.replace(TICK, '') !== text.replace(TICK, '') && { isChanged: true }) };
    return `"${text}" becomes "${now}"`;
  }

  const read = (...texts: string[]) => texts.map((text): Line => ({ text, kind: kindOf(text) }));
  /** The lines around a new section or tab. */
  const newAround = (isTab: boolean): [first: Line[], last: Line[]] => {
    const indent = ' '.repeat(indentOf(line));
    const [first, last] = isTab
      ? [[`<tab title="${newWord().replaceAll('"', '&quot;')}">`], '</tab>']
      : [['<details>', `<summary>${newWords()}</summary>`], '</details>'];
    return [read(...first.map(text => indent + text)), read(indent + last)];
  };
  function newPart(): Line[] {
    if (kind === 'begin') {
      const [first, last] = newAround(text.includes('<tab '));
      return [...first, ...read(' '.repeat(indentOf(line)) + newWords()), ...last];
    }
    const mark = /^\s*(?:#+|[-*]|\d+[.)])? ?/.exec(text)![0];
    if (kind === 'row') return read(text.replace(/(?<=(?<!\\)\|)(?:\\\||[^|])+(?=\|)/g, () => ` ${newWord()} `));
    if (kind === 'code') return [{ kind, text: ' '.repeat(indentOf(line)) + choose(NEW_CODE)! }];
    const item = read(mark + newWords());
    if (kind === 'item') return choose([item, item, [...item, ...read(`${' '.repeat(mark.length)}- ${newWords()}`)]])!;
    const list = read(`- ${newWords()}`, `- ${newWords()}`);
    if (kind === 'heading') return [...item, BLANK, ...read(newWords()), BLANK, ...list];
    const table = read('| a | b |', '| --- | --- |', `| ${newWords().replace(' | ', '')} | 2 |`);
    return choose([read(newWords()), read(newWords()), list, codeBlock(), table])!;
  }
  function changeParts(): string | undefined {
    // The first row of a table stays there, and what stands below the words of an item stays with them.
    if (lines[at! + 1]?.kind === 'rule' || (kind === 'text' && indentOf(line) > 0)) return undefined;
    const { from, length, parts, nth } = partsAround(lines, at!);
    const others = parts.toSpliced(nth, 1);
    const keyOf = ([first, next]: Line[]) =>
      next?.kind === 'title' ? next.text : first!.text.replace(/^\s*(?:[-*]|\d+[.)]) /, '');
    const isNumbered = /^\s*\d/.test(text);
    // Two lists in a row are one, unless they have other bullets.
    const bullet = lines.some(other => other.text.startsWith('- ')) ? '* ' : '- ';
    const hasTicks = parts.some(([first]) => TICK.test(first!.text));
    const ways: Record<string, () => Line[][]> = {
      'is followed by more': () => parts.toSpliced(nth + 1, 0, newPart()),
      ...((others.length > 0 || /item|row/.test(kind) || text.includes('<details')) && { 'is removed': () => others }),
      ...(others.length > 0 && {
        'is moved': () => others.toSpliced(choose([...parts.keys()].filter(index => index !== nth))!, 0, [...parts[nth]!]),
      }),
      ...(others.length > 0 &&
        /item|row|begin/.test(kind) && { 'is sorted': () => parts.toSorted((a, b) => (keyOf(a) < keyOf(b) ? -1 : 1)) }),
      ...(kind === 'item' &&
        !hasTicks && {
          'is in a list of the other kind': () => parts.map(part => withMark(part, indentOf(line), isNumbered ? bullet : '1. ')),
        }),
    };
    const way = choose(Object.keys(ways))!;
    const now = ways[way]!();
    const firstNumber = Number(/^\s*(\d+)\. /.exec(parts[0]![0]!.text)?.[1] ?? 1);
    for (const [index, part] of now.entries()) {
      if (kind === 'item')
        part[0] = { ...part[0]!, text: part[0]!.text.replace(/^(\s*)\d+(?=[.)] )/, `$1${firstNumber + index}`) };
    }
    // Paragraphs need blank lines around them, but those would end a table.
    const isApart = kind === 'text' || kind === 'heading';
    lines.splice(from, length, ...now.flatMap(part => (isApart && !parts.includes(part) ? [BLANK, ...part, BLANK] : part)));
    return `"${text}" ${way}`;
  }

  /** Puts an item below another one, or into it. */
  function moveItem(): string | undefined {
    const { parts, nth } = partsAround(lines, at!);
    const part = parts[nth]!;
    const isAlike = (other: Line) => other.kind === 'item' && TICK.test(other.text) === TICK.test(text);
    const target = choose(lines.filter(other => isAlike(other) && !part.includes(other)));
    if (!target) return undefined;
    lines.splice(at!, part.length);
    const around = partsAround(lines, lines.indexOf(target));
    const beside = around.parts[around.nth]!;
    const indent = choose([indentOf(target), widthOf(target)])!;
    const like = beside.findLast(other => other.kind === 'item' && indentOf(other) === indent) ?? line;
    const mark = /\S+ /.exec(like.text)![0];
    lines.splice(lines.indexOf(beside.at(-1)!) + 1, 0, ...withMark(part, indent, mark));
    return `"${text}" is now ${indent === indentOf(target) ? 'below' : 'in'} "${target.text}"`;
  }
  function addInside(): string {
    const more: Line[] = choose([[{ kind: 'text', text: newWords() }], codeBlock()])!;
    lines.splice(at! + 1, 0, ...more.map(other => ({ ...other, text: ' '.repeat(widthOf(line)) + other.text })));
    return `"${text}" contains more`;
  }
  function changeColumn(): string | undefined {
    const isTable = ({ kind }: Line) => kind === 'row' || kind === 'rule';
    const from = lines.findLastIndex((other, index) => index < at! && !isTable(other)) + 1;
    const end = lines.findIndex((other, index) => index > at! && !isTable(other));
    const rows = lines.slice(from, end < 0 ? undefined : end).map(row => row.text.split(CELL_END));
    const column = choose([...rows[0]!.keys()].slice(1, -1))!;
    const removed = rows[0]!.length > 4 ? choose([0, 1])! : 0;
    for (const [nth, cells] of rows.entries()) {
      const row = lines[from + nth]!;
      cells.splice(column, removed, ...(removed ? [] : [row.kind === 'rule' ? ' --- ' : ` ${newWord()} `]));
      lines[from + nth] = { ...row, text: cells.join('|'), isChanged: true };
    }
    return `Column ${column} of "${text}" is ${removed ? 'removed' : 'new'}`;
  }
  /** Moves a whole list or table. */
  function moveBlock(): string | undefined {
    const isWithin = (other: Line) => other.kind === 'blank' && indentOf(lines[lines.indexOf(other) + 1] ?? BLANK) > 0;
    const isInside = (other: Line) =>
      kind === 'row' ? /row|rule/.test(other.kind) : other.kind === 'item' || indentOf(other) > 0 || isWithin(other);
    const from = lines.findLastIndex((other, index) => index < at! && !isInside(other)) + 1;
    const end = lines.findIndex((other, index) => index > at! && !isInside(other));
    const block = lines.slice(from, end < 0 ? undefined : end);
    const next = choose(lines.filter(other => /text|heading/.test(other.kind) && indentOf(other) === 0 && other !== lines[end]));
    if (!next || indentOf(block[0]!) > 0) return undefined;
    lines.splice(from, block.length);
    const moved = block.map((other): Line => ({ ...other, isElsewhere: true }));
    lines.splice(lines.indexOf(next), 0, BLANK, ...moved, BLANK);
    return `All around "${text}" is now above "${next.text}"`;
  }
  function splitOrJoin(): string | undefined {
    const next = lines[at! + 1];
    if (next?.kind === 'text' && indentOf(next) === indentOf(line) && choose([true, false])) {
      lines.splice(at!, 2, { kind, text: `${text} ${next.text.trimStart()}` });
      return `"${text}" and "${next.text}" are one line`;
    }
    const place = choose(
      [...text.matchAll(/(\*.*\*|`.*`|~~.*~~|\[.*\))|(?<=\S) (?=\p{L})/gu)].filter(([, mark]) => !mark),
    )?.index;
    if (!place) return undefined;
    const indent = ' '.repeat(indentOf(line));
    lines.splice(at!, 1, { kind, text: text.slice(0, place) }, { kind, text: indent + text.slice(place + 1) });
    return `"${text}" is two lines`;
  }
  const elsewhere = (other: Line): Line => ({ ...other, isElsewhere: true });
  /** The lines of a section or of tabs, with the tags at both ends. */
  function linesAround(): Line[] {
    const depths = depthsOf(lines);
    const end = lines.findIndex((other, index) => index > at! && other.kind === 'end' && depths[index] === depths[at!]);
    return lines.slice(at, end + 1);
  }
  function changeTitle(): string | undefined {
    if (!text.includes('<tab ')) return undefined;
    lines[at!] = { kind, text: `${' '.repeat(indentOf(line))}<tab title="${newWord().replaceAll('"', '&quot;')}">` };
    return `"${text}" is now "${lines[at!]!.text.trim()}"`;
  }
  function moveSection(): string | undefined {
    const section = linesAround();
    const next = choose(
      lines.filter(other => /text|heading/.test(other.kind) && indentOf(other) === 0 && !section.includes(other)),
    );
    if (!next || text.includes('<tab ') || indentOf(line) > 0) return undefined;
    lines.splice(at!, section.length);
    lines.splice(lines.indexOf(next), 0, BLANK, ...section.map(elsewhere), BLANK);
    return `The section "${section[1]!.text}" is now above "${next.text}"`;
  }
  function removeTags(): string | undefined {
    if (text.includes('<tab ')) return undefined;
    const section = linesAround();
    const depths = depthsOf(section);
    const isTag = ({ kind }: Line, index: number) => /begin|end/.test(kind) && depths[index]! < (text.includes('<tabs') ? 2 : 1);
    const left = section.flatMap((other, index): Line | Line[] => {
      if (isTag(other, index)) return BLANK;
      if (other.kind !== 'title' || depths[index] !== 1) return elsewhere(other);
      return [elsewhere({ ...other, kind: 'text', text: other.text.replace(/<\/?summary>/g, '') }), BLANK];
    });
    lines.splice(at!, section.length, ...left);
    return `The tags of "${section[1]!.text}" are removed`;
  }
  function splitSection(): string | undefined {
    const [section, isTab] = [linesAround(), text.includes('<tab ')];
    const depths = depthsOf(section);
    const places = [...section.keys()].filter(
      index =>
        index > 2 && depths[index] === 1 && section[index - 1]!.kind === 'blank' && /text|heading/.test(section[index]!.kind),
    );
    const place = choose(places);
    if (text.includes('<tabs') || !place) return undefined;
    const [first, last] = newAround(isTab);
    lines.splice(at! + place, section.length - place, ...last, ...first, ...section.slice(place).map(elsewhere));
    return `The section "${section[1]!.text}" ends above "${section[place]!.text}"`;
  }
  /** Puts a line into a new section. */
  function hide(): string {
    const [first, last] = newAround(false);
    lines.splice(at!, 1, ...first, elsewhere(line), ...last);
    return `"${text}" is in a new section`;
  }
  if (kind === 'title') return changeLine();
  if (kind === 'begin') return choose([changeTitle, changeParts, changeParts, moveSection, removeTags, splitSection])!();

  const more = { item: [moveItem, addInside, moveBlock], row: [changeColumn, moveBlock], text: [splitOrJoin, hide] };
  return choose([changeLine, changeLine, changeParts, changeParts, ...(more[kind as 'item'] ?? [])])!();
}
