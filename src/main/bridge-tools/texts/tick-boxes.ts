// The tick boxes of items. Some editors tick the box itself, some an attribute of the item, and some both.
import type { Element } from './html-leaves.js';

export const hasTickBox = ({ start }: Element) => /type="checkbox"|data-checked=|data-list="(?:un)?checked"/.test(start);
export const isTicked = ({ start }: Element) => / checked[ =>]|data-checked="true"|data-list="checked"/.test(start);

export const withTick = (start: string, isTicked: boolean): string =>
  start
    .replace(/ checked(?:="\w*")?(?=[ >])/g, '')
    .replace('type="checkbox"', isTicked ? 'type="checkbox" checked' : 'type="checkbox"')
    .replace(/data-checked="\w+"/, `data-checked="${isTicked}"`)
    .replace(/data-list="(?:un)?checked"/, `data-list="${isTicked ? '' : 'un'}checked"`);
