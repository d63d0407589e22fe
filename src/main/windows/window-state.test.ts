/*
 * Checks which stored window states are restored, with real settings in a new folder and two fake
 * displays side by side.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import type { Windows } from '../../platform/platform.js';
import { openSettings } from '../settings.js';
import { restoredWindowState } from './window-state.js';

const windows = {
  // The first area spans x 0 to 1920 and y 30 to 1080, the second x -1280 to 0 and y 0 to 1024.
  workAreas: async () => [
    { x: 0, y: 30, width: 1920, height: 1050 },
    { x: -1280, y: 0, width: 1280, height: 1024 },
  ],
} as unknown as Windows;
/**
 * At (920, 380) the window ends exactly at 1920 and 1080, so touching the edges still fits. At
 * (-500, 50) it spans -500 to 500, which neither area contains.
 */
const on = (x: number, y: number) => ({ x, y, width: 1000, height: 700 });

test.each([
  ['whole on a display', { bounds: on(920, 380), maximized: true }, { bounds: on(920, 380), maximized: true }],
  ['on the display at the left', { bounds: on(-1280, 0) }, { bounds: on(-1280, 0), maximized: false }],
  ['over two displays', { bounds: on(-500, 50), maximized: true }, { maximized: true }],
  ['on a display that is gone', { bounds: on(2000, 100), maximized: true }, { maximized: true }],
  ['without bounds', { maximized: true }, { maximized: false }],
  ['edited badly', { bounds: { x: '1', y: 2 }, maximized: true }, { maximized: false }],
  ['never stored', undefined, { maximized: false }],
])('a window that was %s', async (_, windowState, restored) => {
  const settings = openSettings(join(newFolder(), 'settings.json'));
  settings.set({ windowState });
  expect(await restoredWindowState(settings, windows)).toEqual(restored);
});
