// The menu of a right click in a web page.
import type { MenuContext, MenuLine, System, View } from '../platform/platform.js';
import { addToDictionary, suggestionsFor } from './spelling.js';
import { isSafeExternalUrl } from './urls.js';

const MAX_SUGGESTIONS = 5;

export interface ContextMenuOptions {
  system: Pick<System, 'copyText' | 'copyImage'>;
  openExternalSafely: (url: string) => unknown;
}

/** `suggestions` belong to a misspelled word; null when there is none under the pointer. */
export function contextMenu(view: View, at: MenuContext, suggestions: string[] | null, o: ContextMenuOptions): MenuLine[] {
  // Each condition that holds adds one or more groups, in the order in which they appear. If none
  // holds, the result is empty.
  const { link, image, can } = at;
  const groups: MenuLine[][] = [];
  // An empty list is not the same as null: the word is misspelled but nothing similar is known, so
  // only "Add to Dictionary" is offered.
  if (suggestions)
    groups.push([
      ...suggestions.slice(0, MAX_SUGGESTIONS).map(label => ({ label, click: () => view.replaceWord(label) })),
      { label: 'Add to Dictionary', click: () => addToDictionary(at.word) },
    ]);
  // For a link that fails this check, both lines are left out, including the one that only copies.
  if (isSafeExternalUrl(link))
    groups.push([
      { label: 'Open Link in Browser', click: () => o.openExternalSafely(link) },
      { label: 'Copy Link Address', click: () => o.system.copyText(link) },
    ]);
  if (image)
    groups.push([
      {
        label: 'Copy Image',
        async click() {
          const file = await view.image(image);
          // The view may have no file for the image. The clipboard then keeps what it had.
          if (file) await o.system.copyImage(file);
        },
      },
      { label: 'Copy Image Address', click: () => o.system.copyText(image) },
    ]);
  // Used in two places: among the editing lines, and alone when text is selected outside an
  // editable field.
  const copy = { label: 'Copy', disabled: !can.copy, click: () => view.edit('copy') };
  if (at.editable)
    groups.push(
      [
        { label: 'Undo', disabled: !can.undo, click: () => view.edit('undo') },
        { label: 'Redo', disabled: !can.redo, click: () => view.edit('redo') },
      ],
      [
        { label: 'Cut', disabled: !can.cut, click: () => view.edit('cut') },
        copy,
        { label: 'Paste', disabled: !can.paste, click: () => view.edit('paste') },
        { label: 'Paste and Match Style', disabled: !can.paste, click: () => view.edit('pasteAndMatchStyle') },
        { label: 'Select All', click: () => view.edit('selectAll') },
      ],
    );
  else if (at.selection) groups.push([copy]);
  // A null separates two groups, with none at the start or the end: the groups [a, b] and [c]
  // become a, b, null, c.
  return groups.flatMap((group, i) => (i === 0 ? group : [null, ...group]));
}

export function attachContextMenu(view: View, o: ContextMenuOptions): void {
  // The suggestions are awaited before the menu is built, and are asked for only if there is a
  // misspelled word.
  view.onContextMenu(async at => {
    const menu = contextMenu(view, at, at.word ? await suggestionsFor(at.word) : null, o);
    // With nothing to offer, no menu is opened.
    if (menu.length > 0) await view.showMenu(menu, at).catch(e => console.warn('[menu]', e));
  });
}
