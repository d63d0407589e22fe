// Descriptions do not show pictures, frames, drawings and checkboxes, but editing the text beside them must not delete them.
// While it is edited, a small box with a name stands for each, and saving puts the original markup back.
import { isHtml } from '#contract/html-text.js';
import { markdownAsHtml } from '../markup/ChatMarkdown.js';
import { sanitizeHtml } from '../markup/sanitize-html.js';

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

function nameOf(picture: Element): string {
  if (picture.matches('input[type="checkbox"]')) return picture.hasAttribute('checked') ? 'Ticked' : 'Not ticked';
  return picture.getAttribute('alt') || NAMES[picture.localName]!;
}

export interface EditableHtml {
  html: string;
  /** Turns the edited HTML into what is saved. */
  toSaved: (edited: string) => string;
  /** Cleans HTML that is pasted or dropped into the text, from the text itself or from elsewhere. */
  toPasted: (pasted: string) => string;
}

export function editableHtml(stored: string): EditableHtml {
  const pictures: Element[] = [];
  const boxOf = (picture: Element) => {
    const box = document.createElement('span');
    box.setAttribute(MARK, String(pictures.indexOf(picture)));
    box.setAttribute('contenteditable', 'false');
    box.textContent = nameOf(picture);
    return box;
  };
  const pictureOf = (box: Element) => pictures[Number(box.getAttribute(MARK) ?? NaN)];
  const html = sanitizeHtml(isHtml(stored) ? stored : markdownAsHtml(stored), element => {
    if (!Object.hasOwn(NAMES, element.localName)) return null;
    pictures.push(element);
    return boxOf(element);
  });
  return {
    html,
    toSaved: edited => sanitizeHtml(edited, box => pictureOf(box)?.cloneNode(true) ?? null),
    toPasted: pasted =>
      sanitizeHtml(pasted, box => {
        const picture = pictureOf(box);
        return picture ? boxOf(picture) : null;
      }),
  };
}

/** Whether two stored texts look the same, ticks included. Attributes may differ each time, such as the address of a picture. */
export const looksTheSame = (one: string, other: string): boolean => editableHtml(one).html === editableHtml(other).html;
