/*
 * Checks the notifications module against fakes that live in variables of this module: the
 * settings, the notices sent, the window actions recorded in `did`, the listed sessions and the
 * window. The fakes read these variables at the moment of each call, so a test can replace them
 * after `create()` and the next call sees the new values. `beforeEach` resets them all, which
 * keeps the tests independent of each other.
 */
import { beforeEach, expect, test } from 'vitest';
import { localSession } from '../../../dev/local-session.js';
import type { SessionStatus } from '../../contract/agents.js';
import type { AppWindow, System } from '../../platform/platform.js';
import { createNotifications, type TrackedSession } from './notifications.js';

type Notice = Parameters<System['notify']>[0];

let settings: Record<string, unknown>;
let notices: Notice[];
let did: unknown[];
let sessions: TrackedSession[];
let window: { closed: boolean; focused: boolean } | null;

/**
 * `Object.assign` adds the methods to the given object itself, so a window captured by a click
 * handler still sees later changes to `closed`.
 */
const asWindow = (w: NonNullable<typeof window>) =>
  Object.assign(w, {
    focus: async () => void did.push('focus'),
    push: async (channel: string, payload: unknown) => void did.push([channel, payload]),
  }) as unknown as AppWindow;

const create = () =>
  createNotifications({
    settings: { get: key => settings[key], loss: null, set: patch => void Object.assign(settings, patch) },
    notify: notice => void notices.push(notice),
    getWindow: () => window && asWindow(window),
    listSessions: () => ({ sessions }),
  });

beforeEach(() => {
  [settings, notices, did, sessions] = [{}, [], [], []];
  window = { closed: false, focused: false };
});

test('the user is notified only while not looking at the workbench, and only if the setting allows it', () => {
  const { show, setEnabled } = create();
  const notice = { title: 'T'.repeat(200), body: 'B'.repeat(300) };
  expect(show(notice)).toBe(true);
  // 200 and 300 characters are cut to the limits of 120 and 240. The match is partial because a
  // notice also carries its click handler.
  expect(notices).toMatchObject([{ title: 'T'.repeat(120), body: 'B'.repeat(240) }]);
  expect(setEnabled(false)).toBe(false);
  expect(show(notice)).toBe(false);
  // Only a stored `false` turns notifications off, so a damaged value counts as on.
  settings = { notifications: 'broken by hand' };
  expect(show(notice)).toBe(true);
  for (const change of [{ focused: true }, { focused: false, closed: true }]) {
    Object.assign(window!, change);
    expect(show(notice)).toBe(false);
  }
  window = null;
  expect(show(notice)).toBe(false);
  expect(notices).toHaveLength(2);
});

test.each([
  [
    { view: 'inbox', item: 7 },
    { view: 'inbox', item: 7 },
  ],
  ['nowhere', { view: 'home' }],
])('a click leads to %j', async (target, place) => {
  const expected = ['focus', ['notify:open', place]];
  create().show({ title: 'Reply', target });
  notices[0]!.onClick!();
  // The handler starts `reveal` without waiting for it. `setImmediate` runs after the pending
  // promise steps, so both the focus and the push are recorded by then.
  await new Promise(r => setImmediate(r));
  expect(did).toEqual(expected);
  window!.closed = true;
  notices[0]!.onClick!();
  await new Promise(r => setImmediate(r));
  expect(did).toEqual(expected);
});

const ATTENTION = 'Agent needs your attention';
const FINISHED = 'Agent finished';

/** The session's status at each check; empty if the session is not listed then. */
test.each<[looks: string, titles: string[]]>([
  ['working needs_attention needs_attention working done', [ATTENTION, FINISHED]],
  ['error working', []],
  ['idle done', []],
  ['needs_attention done', []],
  [' needs_attention', [ATTENTION]],
  [' done', []],
  ['needs_attention  needs_attention', [ATTENTION]],
])('a session that goes %s', (looks, titles) => {
  const { pollAgents } = create();
  // Splitting at single spaces turns a leading or doubled space into an empty status. In '
  // needs_attention' the first check therefore sees no sessions, and the second reports the
  // session as new.
  for (const status of looks.split(' ')) {
    sessions = status ? [localSession({ uuid: 'a', status: status as SessionStatus, taskRef: 'u7', branch: 'APP-7-login' })] : [];
    pollAgents();
  }
  expect(notices.map(n => [n.title, n.body])).toEqual(titles.map(title => [title, 'APP-7-login']));
});

test('the first check after a start reports nothing, and there is no check without a workbench', () => {
  const notifications = create();
  const open = window;
  window = null;
  sessions = [localSession({ uuid: 'a', status: 'needs_attention' })];
  notifications.pollAgents();
  window = open;
  notifications.pollAgents();
  expect(notices).toEqual([]);
  // `stop` forgets the last check, so 'working' below is only a new starting point. The check
  // without a window leaves that point as it is, and the change to 'done' is still found when the
  // window is back.
  notifications.stop();
  sessions = [localSession({ uuid: 'a', status: 'working' })];
  notifications.pollAgents();
  window = null;
  sessions = [localSession({ uuid: 'a', status: 'done' })];
  notifications.pollAgents();
  window = open;
  notifications.pollAgents();
  expect(notices.map(n => n.title)).toEqual([FINISHED]);
});
