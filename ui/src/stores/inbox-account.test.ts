// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { WorkbenchInfo } from '#contract/shell.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { readStored } from './stored-values.js';

/** Opens a new page. With null, the server does not say who has signed in. */
async function open(email: string | null, serverOrigin = 'https://quorvel.test') {
  vi.resetModules();
  fakeQv({
    'api:request': () => ({ ok: email !== null, status: 200, data: { success: true, data: { email } } }),
    'wb:info': () => ({ serverOrigin }) as WorkbenchInfo,
    'chat:send': () => ({ ok: true }),
  });
  const { useInbox } = await import('./inbox.js');
  const { inboxClaim } = await import('./inbox-account.js');
  await inboxClaim.load().catch(() => {});
  const { useDrafts } = await import('./drafts.js');
  const { useHandoffSettings } = await import('./handoff-settings.js');
  const { useHomeChat } = await import('./chat/home-chat.js');
  const { upsert, archive } = useInbox.getState();
  const add = (id: string, source: 'task' | 'agent', at = Date.now()) => upsert({ id, source, title: id, at, attention: false });
  return {
    add,
    archive,
    pickUp: () => useHandoffSettings.getState().set({ pickup: 'auto' }),
    pickup: () => useHandoffSettings.getState().pickup,
    titles: () => useInbox.getState().items.map(({ title }) => title),
    write: (value: unknown) => useDrafts.setState({ drafts: { 'comment task qd 4': { value, from: '' } } }),
    ask: (text: string) => useHomeChat.getState().send(text, null),
    asked: () => useHomeChat.getState().chats.map(({ title }) => title),
    written: () => Object.values(useDrafts.getState().drafts).map(({ value }) => value),
  };
}

/** The main process records each sign-in before the page is loaded. */
function signIn(email: string, serverOrigin?: string) {
  qvStored['qv.signed-in-anew'] ??= '1';
  return open(email, serverOrigin);
}

test('each person has their own inbox, which is kept until they come back', async () => {
  const ann = await signIn('ann@quorvel.test');
  ann.add('for Ann', 'task');
  qvStored['qv.inbox.tasks'] = '{"qd-4":{}}';
  expect((await open(null)).titles()).toEqual(['for Ann']);

  const bo = await signIn('bo@quorvel.test');
  expect([bo.titles(), readStored('qv.inbox.tasks')]).toEqual([[], null]);
  bo.add('for Bo', 'task', 5);
  bo.add("Ann's agent", 'agent', Date.now() - 60_000);
  bo.add("Bo's agent", 'agent', Date.now() + 1);
  expect((await signIn('bo@quorvel.test')).titles()).toEqual(["Bo's agent", 'for Bo']);

  expect((await signIn('ann@quorvel.test')).titles()).toEqual(['for Ann']);
  expect(readStored('qv.inbox.tasks')).toBe('{"qd-4":{}}');
  expect((await signIn('bo@quorvel.test')).titles()).toEqual(["Bo's agent", 'for Bo']);
});

test('unsent texts are kept for the person who wrote them, and never shown before it is known who signed in', async () => {
  const ann = await signIn('ann@quorvel.test');
  ann.write("Ann's words");

  qvStored['qv.signed-in-anew'] = '1';
  const unknown = await open(null);
  expect([unknown.written(), unknown.titles()]).toEqual([[], []]);
  unknown.write("Bo's first words");
  expect((await open(null)).written()).toEqual(["Bo's first words"]);

  const bo = await signIn('bo@quorvel.test');
  expect(bo.written()).toEqual(["Bo's first words"]);
  bo.write("Bo's words");
  expect((await signIn('ann@quorvel.test')).written()).toEqual(["Ann's words"]);
  expect((await signIn('bo@quorvel.test')).written()).toEqual(["Bo's words"]);

  qvStored['qv.signed-in-anew'] = '1';
  (await open(null)).write('and more');
  const back = await signIn('bo@quorvel.test');
  expect(back.written()).toEqual(["Bo's words\nand more"]);

  back.write({ title: 'Half a task', priority: '2' });
  qvStored['qv.signed-in-anew'] = '1';
  (await open(null)).write({ priority: '0', sprint: '7' });
  expect((await signIn('bo@quorvel.test')).written()).toEqual([{ title: 'Half a task', priority: '2', sprint: '7' }]);
});

test('agents start by themselves only for the person who chose so', async () => {
  (await signIn('ann@quorvel.test')).pickUp();
  expect((await open(null)).pickup()).toBe('auto');
  qvStored['qv.signed-in-anew'] = '1';
  expect((await open(null)).pickup()).toBe('ask');
  expect((await signIn('bo@quorvel.test')).pickup()).toBe('ask');
  expect((await signIn('ann@quorvel.test')).pickup()).toBe('auto');
});

test('only their owner sees chats, on whichever server they sign in', async () => {
  const ann = await signIn('ann@quorvel.test');
  ann.ask('Secret of Ann');

  qvStored['qv.signed-in-anew'] = '1';
  const unknown = await open(null);
  expect(unknown.asked()).toEqual([]);
  unknown.ask('First of Bo');
  expect((await open('')).asked(), 'after an answer without an email').toEqual(['First of Bo']);
  expect((await signIn('bo@quorvel.test')).asked()).toEqual(['First of Bo']);

  qvStored['qv.signed-in-anew'] = '1';
  (await open(null)).ask('Back again');
  for (const server of ['https://quorvel.test', 'https://quorvel.test', 'https://moved.test'])
    expect((await signIn('ann@quorvel.test', server)).asked()).toEqual(['Back again', 'Secret of Ann']);
  expect((await signIn('bo@quorvel.test')).asked()).toEqual(['First of Bo']);
});

test('a new email without a new sign-in removes nothing', async () => {
  const ann = await signIn('ann@old.test');
  ann.add('for Ann', 'task');
  ann.write("Ann's words");
  ann.ask('Secret of Ann');
  await open('ann@new.test');
  const later = await signIn('ann@new.test');
  expect([later.titles(), later.written(), later.asked()]).toEqual([['for Ann'], ["Ann's words"], ['Secret of Ann']]);
});
