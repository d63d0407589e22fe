// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { InboxEvent } from './inbox.js';
import { readStored } from './stored-values.js';

const KEY = 'qv.inbox.v2';
const event = (id: string, at: number, more: Partial<InboxEvent> = {}): InboxEvent => ({
  ...{ id, at, source: 'agent', title: id, attention: false },
  ...more,
});

async function load(stored = '') {
  qvStored[KEY] = stored;
  vi.resetModules();
  const { useInbox, inboxUnreadCount } = await import('./inbox.js');
  return { inbox: useInbox.getState, unread: () => inboxUnreadCount(useInbox.getState()) };
}

test('a repeated event changes its row, and marks it as unread only if it asks for that', async () => {
  const { inbox, unread } = await load();
  inbox().upsert(event('a', 1, { body: 'first', chatId: 'c' }));
  inbox().upsert(event('b', 2));
  inbox().archive('a');
  inbox().upsert(event('a', 3, { body: undefined }));
  expect(inbox().items[0]).toMatchObject({ id: 'a', body: undefined, chatId: 'c', read: true, archived: true });
  expect(unread()).toBe(1);
  inbox().upsert(event('a', 3), { renotify: true });
  expect(unread()).toBe(2);
  inbox().archive('b');
  inbox().markRead('b', false);
  inbox().markAllRead();
  expect(inbox().items.map(item => item.read)).toEqual([true, false]);
  inbox().clearArchived();
  expect(inbox().items.map(item => item.id)).toEqual(['a']);
});

test('the 200 newest rows stay, also over a restart', async () => {
  const { inbox } = await load();
  for (let at = 1; at <= 201; at++) inbox().upsert(event(`e${at}`, at));
  inbox().upsert(event('old', 0));
  expect([inbox().items.length, inbox().items.at(-1)?.id]).toEqual([200, 'e2']);
  const again = await load(readStored(KEY)!);
  expect(again.unread()).toBe(200);
});

test("an agent's calls beyond the newest hundred replace only each other", async () => {
  const { inbox } = await load();
  for (let at = 1; at <= 110; at++) inbox().upsert(event(`e${at}`, at, { source: 'handoff' }));
  for (let at = 111; at <= 500; at++) inbox().upsert(event(`call${at}`, at, { source: 'activity' }));
  const ids = inbox().items.map(({ id }) => id);
  expect([ids.length, ids[99], ids[100], ids.at(-1)]).toEqual([200, 'call401', 'e110', 'e11']);
  inbox().upsert(event('call111', 111, { source: 'activity' }));
  expect(inbox().items).toHaveLength(200);
});

test('what was dropped from the full inbox does not come back when there is room again', async () => {
  const { inbox } = await load();
  const polled = Array.from({ length: 201 }, (_, i) => event(`e${i}`, i + 1));
  const poll = () => polled.forEach(one => inbox().upsert(one));
  poll();
  for (const { id } of inbox().items) inbox().archive(id);
  inbox().clearArchived();
  const again = await load(readStored(KEY)!);
  polled.forEach(one => again.inbox().upsert(one));
  expect(again.inbox().items).toEqual([]);
  again.inbox().upsert(event('late', 1, { source: 'wiki' }));
  again.inbox().upsert(event('e0', 1), { renotify: true });
  expect(again.unread()).toBe(2);
});

test('what was archived stays away after any number of later events, even if it has no time of its own', async () => {
  const { inbox } = await load();
  const { firstToldAt } = await import('./inbox.js');
  const start = Date.now();
  const poll = (now: number) => ['left', 'cleared'].forEach(id => inbox().upsert(event(id, firstToldAt(id) ?? now)));
  poll(start);
  inbox().archive('cleared');
  inbox().clearArchived();
  inbox().archive('left');
  for (let n = 1; n <= 200; n++) inbox().upsert(event(`new${n}`, start + n));
  // The runs of an automation in the previous weeks, and their agents.
  for (let n = 1; n <= 2002; n++) inbox().leaveOut(event(`${n % 2 ? 'agent' : 'automation'}-${n}`, n));
  poll(start + 1000);
  expect(inbox().items.filter(({ id }) => !id.startsWith('new'))).toEqual([]);
});

test.each(['{', '[]', '{"state":{"items":{}}}', '{"state":{"items":[null,7,{"id":"x"}]}}'])(
  '%s starts an empty inbox',
  async stored => {
    expect((await load(stored)).inbox().items).toEqual([]);
  },
);

test('a cleared row stays away when a poll reports it again, even after a restart, until something new happens', async () => {
  const first = await load();
  first.inbox().upsert(event('a', 1));
  first.inbox().upsert(event('a', 2));
  first.inbox().archive('a');
  first.inbox().clearArchived();
  const { inbox, unread } = await load(readStored(KEY)!);
  inbox().upsert(event('a', 1));
  inbox().upsert(event('a', 2));
  expect(unread()).toBe(0);
  inbox().upsert(event('a', 3));
  expect(unread()).toBe(1);
});
