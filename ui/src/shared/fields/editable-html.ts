// Pictures are not shown in descriptions, but whoever corrects a word beside one must not delete it for everybody. While the
// text is edited, each stands in it as a small box with its name; what is saved has the picture's own markup again.
import { sanitizeHtml } from '../markup/sanitize-html.js';

const NAMES: Record<string, string> = { img: 'Picture', video: 'Video', audio: 'Sound' };
const MARK = 'data-picture';

export interface EditableHtml {
  html: string;
  /** What is to be saved of the edited HTML. */
  toSaved: (edited: string) => string;
  /** What may be put into the text, from the text itself or from elsewhere. */
  toPasted: (pasted: string) => string;
}

export function editableHtml(stored: string): EditableHtml {
  const pictures: Element[] = [];
  const boxOf = (picture: Element) => {
    const box = document.createElement('span');
    box.setAttribute(MARK, String(pictures.indexOf(picture)));
    box.setAttribute('contenteditable', 'false');
    box.textContent = picture.getAttribute('alt') || NAMES[picture.localName]!;
    return box;
  };
  const pictureOf = (box: Element) => pictures[Number(box.getAttribute(MARK) ?? NaN)];
  const html = sanitizeHtml(stored, element => {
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
