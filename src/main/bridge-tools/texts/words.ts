// The words of a line, each with the elements around it. Markdown writes some of these as marks, such as "**". Others, such as a
// colour, agents do not see.
import { createHash } from 'node:crypto';
import { defaultTreeAdapter, serializeOuter, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { escapeHtml } from '../../../contract/escape-html.js';

const { isElementNode, isTextNode } = defaultTreeAdapter;

/** What stands before and behind something. */
export interface Wrapper {
  start: string;
  end: string;
}
export interface Tag extends Wrapper {
  /** What Markdown writes for the element: "**", "<sup>", "link https://e.test", or "address ..." for a link whose text is that. */
  readonly mark?: string | undefined;
}
export interface Word {
  /** As agents read it. Empty if nobody can see it. */
  readonly text: string;
  readonly html: string;
  readonly tags: readonly Tag[];
  /** The marks that agents see around it. */
  readonly marks: readonly string[];
  /** Its text is Markdown already, as that of a picture or an address. */
  readonly isMarkdown?: boolean;
}

const CJK = String.raw`[\p{Script=Han}\p{Script=Hira}\p{Script=Kana}\p{Script=Thai}]`;
/** An address is one word. Chinese, Japanese and Thai have no blanks between words, so each of their letters counts as one. */
const WORD = new RegExp(
  String.raw`https?:[^\s<>]*[^\s<>.,:;!?'")\]*_~]|[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+|${CJK}|(?:(?!${CJK})[\p{L}\p{M}\p{N}_])+|\u00a0+|\n|[^\S\u00a0\n]+|.`,
  'gsu',
);
export const wordsOf = (text: string): string[] => text.match(WORD) ?? [];

/** An address as it can stand in Markdown. */
function plainAddress(address: string): string {
  const encode = (signs: string) => encodeURIComponent(signs).replace('(', '%28').replace(')', '%29');
  return address.trim().replace(/[^!-~]+|[()<>[\]\\^`{|}"]|%(?![\da-f]{2})/gi, encode);
}

export const startTagOf = ({ tagName, attrs }: Tree.Element): string =>
  `<${tagName}${attrs.map(({ name, value }) => ` ${name}="${escapeHtml(value)}"`).join('')}>`;

const textOf = (node: Tree.Node): string => {
  if (isTextNode(node)) return node.value;
  return 'childNodes' in node ? node.childNodes.map(textOf).join('') : '';
};

const SIGNS = { b: '**', strong: '**', i: '*', em: '*', s: '~~', del: '~~', strike: '~~', code: '`' };
const MARKS = new Map(Object.entries({ ...SIGNS, u: '<u>', sub: '<sub>', sup: '<sup>', kbd: '<kbd>', mark: '<mark>' }));
function markOf(element: Tree.Element, start: string): string | undefined {
  const { tagName: name } = element;
  if (name !== 'a') return name === 'b' && /font-weight:\s*(?:normal|400)/.test(start) ? undefined : MARKS.get(name);
  const [, kind, id] = / data-(docref|task)="(\d+)"/.exec(start) ?? [];
  if (id) return `link #qv-${kind === 'task' ? 'task' : 'wiki'}-${id}`;
  const address = plainAddress(element.attrs.find(({ name }) => name === 'href')?.value ?? '');
  const written = unescape(plainAddress(textOf(element)));
  const forms = /^(?:https?:|www\.|[\w.+-]+@)/i.test(written) ? [written, `mailto:${written}`, `http://${written}`] : [];
  return address && `${forms.includes(unescape(address)) ? 'address' : 'link'} ${address}`;
}

const PICTURE = /^(?:img|iframe|video|audio|object|embed|oembed|svg|canvas)$/;
const SHORT_ADDRESS = /^(?!data:).{1,200}$/;

/** What agents read of a picture, a drawing, a video or a mention; undefined for all other elements. */
export function thingIn(element: Tree.Element): string | undefined {
  const start = startTagOf(element);
  const words = textOf(element).trim();
  const valueOf = (...names: string[]) => element.attrs.find(({ name, value }) => names.includes(name) && value)?.value;
  const labelOf = (text: string) => text.replace(/\s+/g, ' ').replace(/[\\`*[\]<]/g, '\\$&');
  const hash = () => createHash('sha1').update(serializeOuter(element)).digest('hex').slice(0, 6);
  if (/mention/i.test(start) && words) {
    const id = / data-(?:[\w-]+-)?(?:id|user)="(\d+)"/.exec(start)?.[1] ?? hash();
    return `[${labelOf(words)}](#qv-person-${id})`;
  }
  if (!PICTURE.test(element.tagName) && (words || !/ class="[^"]*\bwkd-(?!tab)/.test(start))) return undefined;
  const source = plainAddress(valueOf('src', 'url', 'data') ?? '');
  const address = SHORT_ADDRESS.test(source) ? source : `#qv-${element.tagName}-${hash()}`;
  return `![${labelOf(valueOf('alt', 'title') ?? '')}](${address})`;
}

/** A blank or a line break that a browser shows. */
const isBlank = ({ text }: Word) => text === ' ' || text === '\n';

function collect(nodes: readonly Tree.ChildNode[], tags: readonly Tag[], isCode: boolean): Word[] {
  const marks = isCode ? [] : [...new Set(tags.flatMap(({ mark }) => (mark && !mark.startsWith('address') ? mark : [])))];
  const code = marks.indexOf('`') + 1;
  const around = { tags, marks: code ? marks.slice(0, code) : marks };
  return nodes.flatMap((node): Word | Word[] => {
    if (isTextNode(node))
      return wordsOf(node.value).map(text => ({
        ...around,
        text: isCode ? text : text.replace(/^\s+$/, ' '),
        // Without its parent, such as <noscript>, a text is always escaped.
        html: serializeOuter({ ...node, value: text, parentNode: null }),
        isMarkdown: !isCode && !code && /^https?:/.test(text),
      }));
    if (!isElementNode(node)) return { ...around, text: '', html: serializeOuter(node) };
    const thing = thingIn(node);
    const own = { ...around, html: serializeOuter(node), isMarkdown: true };
    // Code cannot have several lines.
    if (node.tagName === 'br') return { ...own, text: '\n', marks: marks.filter(mark => mark !== '`') };
    if (thing || node.childNodes.length === 0) return { ...own, text: thing ?? '' };
    const start = startTagOf(node);
    return collect(node.childNodes, [...tags, { start, end: `</${node.tagName}>`, mark: markOf(node, start) }], isCode);
  });
}

/** How many entries two lists have in common at their beginning. */
export function sharedBy(one: readonly unknown[], other: readonly unknown[]): number {
  const at = one.findIndex((entry, at) => entry !== other[at]);
  return at < 0 ? one.length : at;
}

/** Leaves out the blanks that a browser hides, and puts the others outside of marks. What nobody sees has no text. */
function asShown(words: Word[]): Word[] {
  const kinds = words.map(word => (isBlank(word) ? word.text : word.text && 'x') || '_').join('');
  const [first, last] = [kinds.indexOf('x'), kinds.lastIndexOf('x')];
  const hidden = new Set(Array.from(kinds.matchAll(/(?<=[ \n]_*) | (?=[ _]*\n)/g), ({ index }) => index));
  return words.flatMap((word, at) => {
    if (!isBlank(word)) return word;
    if (at > first && at < last && !hidden.has(at)) {
      const beside = [kinds.lastIndexOf('x', at), kinds.indexOf('x', at)].map(nth => sharedBy(word.marks, words[nth]!.marks));
      return { ...word, marks: word.marks.slice(0, Math.min(...beside)) };
    }
    // Before the first word, as behind a tick box, blanks do no harm.
    return at < first || !/^\s*$/.test(word.html) ? { ...word, text: '' } : [];
  });
}

/** The words of a line, or of code, which keeps all blanks. */
export function wordsIn(nodes: readonly Tree.ChildNode[], isCode = false): Word[] {
  const words = collect(nodes, [], isCode);
  if (isCode && words.at(-1)?.text === '\n') words.pop();
  return isCode ? words : asShown(words);
}

/** Writes things with the elements around each. An element begins with the first thing in it, and ends with the last. */
export function htmlOfAll(things: readonly { html: string; tags: readonly Wrapper[] }[]): string {
  let all = '';
  let open: readonly Wrapper[] = [];
  for (const { tags, html } of [...things, { tags: [], html: '' }]) {
    const shared = sharedBy(open, tags);
    for (const { end } of open.slice(shared).toReversed()) all += end;
    for (const { start } of tags.slice(shared)) all += start;
    all += html;
    open = tags;
  }
  return all;
}

/** Writes words with something at the beginning and the end of each mark. */
export function inMarks(words: readonly Word[], sign: (mark: string) => Wrapper): string {
  const tags = new Map(Array.from(new Set(words.flatMap(({ marks }) => marks)), mark => [mark, sign(mark)]));
  const seen = words.filter(({ text }) => text);
  return htmlOfAll(seen.map(({ text, marks }) => ({ html: text, tags: marks.map(mark => tags.get(mark)!) })));
}
/** What agents read of a line, without the escapes that Markdown may need. Two lines are equal if this is. */
export function signsOf(words: readonly Word[]): string {
  const sorted = words.map(word => ({ ...word, marks: word.marks.toSorted() }));
  return inMarks(sorted, mark => ({ start: `\uE002${mark}\uE002`, end: '\uE003' }));
}
