// The right-click menu of a page.
import type { MenuContext, MenuLine, MenuPage, System } from '../../platform/platform.js';
import { addToDictionary, suggestionsFor } from './spelling.js';
import { isSafeExternalUrl } from '../servers/urls.js';

const MAX_SUGGESTIONS = 5;

export interface ContextMenuOptions {
  system: Pick<System, 'copyText' | 'copyImage'>;
  openExternalSafely: (url: string) => unknown;
}

/** `suggestions` are for a misspelled word; null if there is none under the pointer. */
export function contextMenu(
  page: MenuPage,
  at: MenuContext,
  suggestions: string[] | null,
  options: ContextMenuOptions,
): MenuLine[] {
  const { link, image, can } = at;
  const groups: MenuLine[][] = [];
  if (suggestions)
    groups.push([
      ...suggestions.slice(0, MAX_SUGGESTIONS).map(label => ({ label, click: () => page.replaceWord(label) })),
      { label: 'Add to Dictionary', click: () => addToDictionary(at.word) },
    ]);
  if (isSafeExternalUrl(link))
    groups.push([
      { label: 'Open Link in Browser', click: () => options.openExternalSafely(link) },
      { label: 'Copy Link Address', click: () => options.system.copyText(link) },
    ]);
  if (image)
    groups.push([
      {
        label: 'Copy Image',
        async click() {
          const file = await page.image?.(image);
          if (file) await options.system.copyImage(file);
        },
      },
      { label: 'Copy Image Address', click: () => options.system.copyText(image) },
    ]);
  const copy = { label: 'Copy', disabled: !can.copy, click: () => page.edit('copy') };
  if (at.editable)
    groups.push(
      [
        { label: 'Undo', disabled: !can.undo, click: () => page.edit('undo') },
        { label: 'Redo', disabled: !can.redo, click: () => page.edit('redo') },
      ],
      [
        { label: 'Cut', disabled: !can.cut, click: () => page.edit('cut') },
        copy,
        { label: 'Paste', disabled: !can.paste, click: () => page.edit('paste') },
        { label: 'Paste and Match Style', disabled: !can.paste, click: () => page.edit('pasteAndMatchStyle') },
        { label: 'Select All', click: () => page.edit('selectAll') },
      ],
    );
  else if (at.selection) groups.push([copy]);
  return groups.flatMap((group, i) => (i === 0 ? group : [null, ...group]));
}

export function attachContextMenu(page: MenuPage, options: ContextMenuOptions): void {
  page.onContextMenu(async at => {
    const menu = contextMenu(page, at, at.word ? await suggestionsFor(at.word) : null, options);
    if (menu.length > 0) await page.showMenu(menu, at).catch(e => console.warn('[menu]', e));
  });
}
