// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { findMyTask, readInboxWikiSnapshot, rotateWikiBatch, wikiTitleFromSummary } from './inbox-feed.js';

test('the inbox looks at the newest tasks every time and at the others in turn', () => {
  const items = Array.from({ length: 25 }, (_, i) => i + 1);
  const turns = [1, 2, 3].map(() => rotateWikiBatch(items).slice(10));
  expect(turns).toEqual([
    [11, 12, 13, 14, 15, 16, 17, 18, 19, 20],
    [21, 22, 23, 24, 25, 11, 12, 13, 14, 15],
    [16, 17, 18, 19, 20, 21, 22, 23, 24, 25],
  ]);
  expect(rotateWikiBatch(items.slice(0, 20))).toHaveLength(20);
});

test('the inbox finds a task by its key, and the page that a notification names', () => {
  const item = { task: { id: 1, uniq_id: 'abc', case_no: 4, title: 'T' }, projectShortName: 'PAX', source: 'qd' } as const;
  expect([findMyTask('pax-4', [item]), findMyTask('abc', [item]), findMyTask('#4', [item])]).toEqual([item, item, undefined]);
  expect(wikiTitleFromSummary('Ann mentioned you in "Seat rules" of "Book"')).toBe('Seat rules');
  localStorage.setItem('qv.inbox.wiki', '{"1":"2026-05-10","2":5}');
  expect(readInboxWikiSnapshot()).toEqual({ 1: '2026-05-10' });
  localStorage.setItem('qv.inbox.wiki', '[]');
  expect(readInboxWikiSnapshot()).toBeNull();
});
