import { expect, test } from 'vitest';
import { roomFor } from './window-buttons.js';

test.each([
  ['menu:minimize,maximize,close', 0, 120],
  ['close,minimize,maximize:', 120, 0],
  ['close:menu, maximize', 56, 56],
  [':', 0, 0],
])('the layout %s', (layout, left, right) => {
  expect(roomFor(layout)).toEqual({ left, right });
});
