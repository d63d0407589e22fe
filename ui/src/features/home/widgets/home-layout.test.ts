// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { loadHomeLayout } from './home-layout.js';

test.each([
  [{ layout: '[]', widgets: '["agents"]' }, ''],
  [
    { layout: '[{"kind":"launch","w":9,"h":1},{"kind":"chart"},null,{"kind":"agents","w":"4"},{"kind":"launch"}]' },
    'launch 6x2, agents 4x4',
  ],
  [{ widgets: '["agents","toString","overdue"]' }, 'agents 3x4, overdue 3x4'],
  [{ layout: '{broken' }, 'overdue 3x4, upcoming 3x4, launch 3x4, agents 3x4'],
])('%j is the layout "%s"', (stored, expected) => {
  globalThis.qvStored = {};
  for (const [name, json] of Object.entries(stored)) qvStored[`qv.home.${name}`] = json;
  expect(
    loadHomeLayout()
      .map(({ kind, w, h }) => `${kind} ${w}x${h}`)
      .join(', '),
  ).toBe(expected);
});
