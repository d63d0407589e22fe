import { expect, test } from 'vitest';
import type { MenuContext, MenuPage } from '../../platform/platform.js';
import { contextMenu } from './context-menu.js';

const none = { undo: false, redo: false, cut: false, copy: false, paste: false };
const plain: MenuContext = { x: 0, y: 0, link: '', image: '', selection: '', editable: false, word: '', can: none };
const EDITING = ['(Undo)', '(Redo)', '-', '(Cut)', '(Copy)', '(Paste)', '(Paste and Match Style)', 'Select All'];

test.each<[string, Partial<MenuContext>, string[] | null, string[]]>([
  ['plain text', {}, null, []],
  ['selected text', { selection: 'a', can: { ...none, copy: true } }, null, ['Copy']],
  ['a link to a file', { link: 'file:///etc/passwd' }, null, []],
  [
    'an image in a link',
    { link: 'https://a.test/', image: 'https://a.test/i.png' },
    null,
    ['Open Link in Browser', 'Copy Link Address', '-', 'Copy Image', 'Copy Image Address'],
  ],
  ['an empty field', { editable: true }, null, EDITING],
  ['a wrong word', { editable: true }, [...'12345678'], [...'12345', 'Add to Dictionary', '-', ...EDITING]],
  ['a word like no other', { editable: true }, [], ['Add to Dictionary', '-', ...EDITING]],
])('on %s', (_, at, suggestions, expected) => {
  const menu = contextMenu({} as MenuPage, { ...plain, ...at }, suggestions, {
    system: { copyText: async () => {}, copyImage: async () => {} },
    openExternalSafely: () => {},
  });
  const shown = menu.map(item => {
    if (!item) return '-';
    return item.disabled ? `(${item.label})` : item.label;
  });
  expect(shown).toEqual(expected);
});
