/*
 * Checks which toolset a terminal gets for its request and the stored setting, and which page
 * limits are accepted.
 */
import { expect, test } from 'vitest';
import { validWikiPageLimit } from '../../contract/settings.js';
import { effectiveWikiPageLimit, toolsetFor } from './agent-settings.js';

test('an agent on a chosen task gets all tools, any other agent those that the user has allowed', () => {
  expect([{ taskUniqId: 'a' }, { taskId: 4 }, { autoApprove: true }].map(r => toolsetFor(r, 'off'))).toEqual([
    'full',
    'full',
    'full',
  ]);
  // An empty task id counts as no task, so the stored value decides. Names match exactly: 'FULL'
  // falls back to the default.
  expect(['full', 'off', 'FULL', 'none', undefined].map(stored => toolsetFor({ taskId: '' }, stored))).toEqual([
    ...['full', 'off', 'on_demand', 'on_demand', 'on_demand'],
  ]);
});

test('a wiki page limit is a whole number from 5000 to 200000', () => {
  expect([' 20000 ', 5000, 200_000].map(validWikiPageLimit)).toEqual([20_000, 5000, 200_000]);
  // Number() would turn both '0x4E20' and [20_000] into 20000, yet they are refused.
  const refused = [4999, 200_001, 20_000.5, '', '0x4E20', 'many', undefined, null, [20_000]];
  expect(refused.map(validWikiPageLimit)).toEqual(refused.map(() => undefined));
  expect(effectiveWikiPageLimit('many')).toBe(20_000);
});
