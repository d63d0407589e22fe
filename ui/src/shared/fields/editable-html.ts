// Descriptions do not show pictures, frames, drawings and checkboxes, but editing the text beside them must not delete them.
// While it is edited, a small box with a name stands for each, and saving puts the original markup back.
import { isHtml } from '#contract/html-text.js';
import { markdownAsHtml } from '../markup/ChatMarkdown.js';
import { sanitizeHtml } from '../markup/sanitize-html.js';
import { stylesAsMarkup } from './pasted-html.js';

const NAMES: Record<string, string> = {
  img: 'Picture',
  video: 'Video',
  audio: 'Sound',
  svg: 'Drawing',
  iframe: 'Embedded page',
  embed: 'Embedded file',
  object: 'Embedded file',
  input: 'Field',
};
const MARK = 'data-picture';

/** The markup of each picture by its mark. Any description can be opened next, and a picture copied into it. */
const pictures = new Map<string, string>();

function markOf(picture: Element): string {
  const markup = picture.outerHTML;
  for (const [mark, known] of pictures) {
    if (known === markup) return mark; // otherwise each opening would keep another copy in memory
  }
  const mark = crypto.randomUUID(); // a mark from before a restart must not stand for another picture
  pictures.set(mark, markup);
  return mark;
}

function nameOf(picture: Element): string {
  if (picture.matches('input[type="checkbox"]')) return picture.hasAttribute('checked') ? 'Ticked' : 'Not ticked';
  return picture.getAttribute('alt') || NAMES[picture.localName]!;
}

function boxOf(mark: string, name: string): Element {
  const box = document.createElement('span');
  box.setAttribute(MARK, mark);
  box.setAttribute('contenteditable', 'false');
  box.textContent = name;
  return box;
}

const withBoxes = (stored: string, markFor: (picture: Element) => string): string =>
  sanitizeHtml(isHtml(stored) ? stored : markdownAsHtml(stored), element =>
    Object.hasOwn(NAMES, element.localName) ? boxOf(markFor(element), nameOf(element)) : null,
  );

export const editableHtml = (stored: string): string => withBoxes(stored, markOf);

/** Turns the edited HTML into what is saved. */
export const savedHtml = (edited: string): string =>
  sanitizeHtml(edited, box => {
    const mark = box.getAttribute(MARK);
    if (mark === null) return null;
    const template = document.createElement('template'); // nothing in it loads
    template.innerHTML = pictures.get(mark) ?? '';
    return template.content;
  })
    // The blank that `pastedHtml` puts there would hide from agents that the item has a tick box.
    .replace(/(?<=<li>)&nbsp;(?=<input [^>]*type="checkbox")/g, '');

/** Cleans HTML that is pasted into the text, from a description or from elsewhere. */
export const pastedHtml = (pasted: string): string =>
  sanitizeHtml(stylesAsMarkup(pasted), box => {
    const mark = box.getAttribute(MARK);
    if (mark === null) return null;
    return pictures.has(mark) ? boxOf(mark, box.textContent) : document.createDocumentFragment();
  })
    // Without their styles, other spans mean nothing, and the browser would need seconds to remove those of a log.
    .replace(/(<span [^<]*<\/span>)|<\/?span>/g, '$1')
    // The cursor can only stand in text. Where a picture has none beside it, what is typed next would be lost.
    .replace(/(?<=^|>) ?(<span [^<]*<\/span>)/g, '&nbsp;$1')
    .replace(/(<span [^<]*<\/span>) ?(?=<|$)/g, '$1&nbsp;');

/** Whether two stored texts look the same, ticks included. Attributes may differ each time, such as the address of a picture. */
export const looksTheSame = (one: string, other: string): boolean => withBoxes(one, nameOf) === withBoxes(other, nameOf);
