// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatRequest, TurnEvent } from '#contract/chat.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { toast } from '../../kit/toaster.js';
import { useAgentAccounts } from '../agent-accounts.js';
import { refreshProjects } from '../use-project.js';
import { draftOf, writeDraft } from '../drafts.js';
import { loadChats } from './chat-storage.js';
import { findChat } from './chat-store.js';
import { contextChips } from './context-chips.js';
import { flushChats, useHomeChat } from './home-chat.js';
import { MAX_CHATS } from './records.js';
import { followUpDraft, messageDraft } from './thread-drafts.js';
import { readStored } from '../stored-values.js';

/**
 * The mock keeps warnings off the page and counts them, for the test about lost images.
 */
const warnings = vi.spyOn(toast, 'warning').mockReturnValue(0);
const IMAGE = { type: 'image/png', data: 'cGljdHVyZQ==' } as const;
const DONE = { type: 'done', ok: true, error: null } as const;
let sent: ChatRequest[];

/**
 * This is a function and not a saved state, because a state object that was read earlier does not
 * show later changes.
 */
const store = useHomeChat.getState;
const active = () => findChat(store(), store().activeId)!;
/**
 * Events get the id of the open thread, so a thread must be selected before its turn can be ended
 * with this.
 */
const applyEvents = (...events: TurnEvent[]) => events.forEach(event => store().apply({ chatId: active().id, ...event }));
/**
 * Only the chats are replaced. The activeId stays, so active() then finds the reloaded copy of the
 * same thread.
 */
const restart = () => useHomeChat.setState({ chats: loadChats() });
/**
 * Leaves the thread idle after a whole turn, with session-1 as the session that its next request
 * resumes.
 */
function exchange(text: string) {
  store().send(text, null);
  applyEvents({ type: 'text', delta: `About ${text}` }, { ...DONE, sessionId: 'session-1' });
}

beforeEach(() => {
  sent = [];
  // Must come before the storage is emptied. A save still due from the previous test could
  // otherwise write its chats into the new storage.
  flushChats();
  globalThis.qvStored = {};
  warnings.mockClear();
  useHomeChat.setState(useHomeChat.getInitialState());
  fakeQv({
    'chat:send': request => {
      // Throws before the request is recorded, so `sent` holds just the requests that were
      // accepted.
      if (request.text === 'refused') throw new Error('Codex is not installed.');
      sent.push(request);
      return { ok: true };
    },
    'chat:stop': () => true,
    'chat:forget': () => {},
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a chat resumes its session in its own project, until another agent is chosen', () => {
  store().send('', { uniqId: 'p-alpha', name: 'Alpha', source: 'v4' }, [IMAGE, IMAGE]);
  expect(active()).toMatchObject({ title: 'Image', messages: [{ parts: [{ text: '[2 images attached]' }] }, { pending: true }] });
  applyEvents({ type: 'session', sessionId: 'session-1' }, DONE);
  // The thread keeps the project it began with: Beta is passed here, yet the request below still
  // names Alpha.
  store().send('more', { uniqId: 'p-beta', name: 'Beta', source: 'qd' });
  applyEvents({ type: 'usage', inputTokens: 9000, outputTokens: 10, cacheRead: 0, contextWindow: 200_000 }, DONE);
  store().setAgent('codex', '');
  store().send('and you', null);
  // The 9000 tokens were reported for the conversation with the previous agent, so they must not
  // show after the switch to Codex.
  expect(active().usage).toBeUndefined();
  expect(sent.map(({ cli, resume, project }) => [cli, resume, project?.name, project?.source])).toEqual([
    ['claude', undefined, 'Alpha', 'v4'],
    ['claude', 'session-1', 'Alpha', 'v4'],
    ['codex', undefined, 'Alpha', 'v4'],
  ]);
  expect(sent.map(({ history }) => history)).toEqual([undefined, 'User: [2 images attached]', undefined]);
});

test.each([
  ['/new task: fix the login', 'The user writes: /new task: fix the login'],
  ['/review the login task', 'The user writes: /review the login task'], // the menu's own command comes before the agent's
  ['/docs please', 'The user writes: /docs please'],
  ['/docs', '/docs'],
  ['/goal ship it', '/goal ship it'],
])('the agent gets "%s" as "%s"', (text, received) => {
  // A hint of null means that the command takes no argument, so "/docs please" counts as prose and
  // gets the prefix. The empty hint of goal still allows one, so "/goal ship it" passes unchanged.
  const commands = Object.entries({ review: '[file]', docs: null, goal: '' }).map(([name, hint]) => ({
    name,
    description: '',
    hint,
  }));
  useHomeChat.setState({ cli: 'qwen', acpCommands: { qwen: commands } });
  store().send(text, null);
  // The prefix is for the agent alone. The thread's title keeps the text as it was typed.
  expect([sent[0]!.text, active().title]).toEqual([received, text]);
});

// The project request below gets a promise that stays pending. The check follows the send without
// any await, so it would fail if sending waited for the list.
test('a first message is sent at once, although the projects are not listed yet', () => {
  fakeQv({
    'api:request': () => new Promise(() => {}),
    'chat:send': request => (sent.push(request), { ok: true }),
  });
  void refreshProjects();
  store().send('early', null);
  expect(sent).toMatchObject([{ text: 'early', project: undefined }]);
});

test('a refused turn ends with its reason, and the next one includes its message', async () => {
  store().send('refused', null);
  // The refusal arrives as a rejected promise after send has returned, so the test has to poll for
  // it.
  await expect
    .poll(active)
    .toMatchObject({ running: false, messages: [{}, { pending: false, error: 'Codex is not installed.' }] });
  exchange('again');
  store().send('more', null);
  expect(sent.map(({ resume, history }) => [resume, history])).toEqual([
    [undefined, 'User: refused'],
    ['session-1', expect.stringMatching(/About again$/)],
  ]);
});

// Access is "read" while the three are queued and "full" when they go out, so "second read" proves
// that the queued setting counts. Stop holds back "third" until the queue is resumed, and the
// failed turn then holds back "fourth".
test('follow-ups are sent one by one with the settings they were written with, and wait after Stop or a failure', () => {
  store().send('first', null);
  store().setAccess('read');
  for (const text of ['second', 'third', 'fourth']) store().enqueue(text);
  store().setAccess('full');
  applyEvents(DONE);
  store().stop();
  applyEvents(DONE);
  expect(sent.map(({ text, access }) => `${text} ${access}`)).toEqual(['first full', 'second read']);
  store().resumeQueue(active().id);
  applyEvents({ type: 'done', ok: false, error: 'No credit.' });
  expect(sent).toHaveLength(3);
  expect(active()).toMatchObject({ queuePaused: true, queue: [{ text: 'fourth' }] });
});

test('a follow-up that is stopped before the agent has it waits again, and any other message stays in the thread', () => {
  const stopped = { type: 'done', ok: false, error: 'Stopped.' } as const;
  const shown = () => active().messages.flatMap(({ role, parts }) => (role === 'user' ? parts : []));
  exchange('first');
  store().send('busy', null);
  for (const text of ['second', 'third']) store().enqueue(text);
  // This restart interrupts "busy", which stays in the thread. The one after resumeQueue
  // interrupts "second" before the agent has reported a session, so that message goes back to the
  // front of the queue.
  restart();
  store().resumeQueue(active().id);
  restart();
  expect(active().queue).toMatchObject([{ text: 'second' }, { text: 'third' }]);

  store().resumeQueue(active().id);
  // Chosen while "second" is under way. Taking the message back restores the earlier thread and
  // queue, but must not undo this choice.
  store().setAccount('claude', 'work');
  applyEvents(stopped);
  expect(active().account).toBe('work');
  expect(shown()).toMatchObject([{ text: 'first' }, { text: 'busy' }]);
  expect(active()).toMatchObject({ running: false, queuePaused: true, queue: [{ text: 'second' }, { text: 'third' }] });

  store().send('typed', null);
  applyEvents(stopped);
  store().resumeQueue(active().id);
  // The session event shows that the agent has the message. Stopping now leaves "second" in the
  // thread, and just "third" still waits.
  applyEvents({ type: 'session', sessionId: 'session-1' }, stopped);
  expect(shown()).toMatchObject([{ text: 'first' }, { text: 'busy' }, { text: 'typed' }, { text: 'second' }]);
  expect(active().queue).toMatchObject([{ text: 'third' }]);
  // "second" was requested three times: before the restart, before the early stop, and when the
  // agent finally got it.
  expect(sent.map(({ text }) => text)).toEqual(['first', 'busy', 'second', 'second', 'typed', 'second']);
});

test('a restart stops the turn and closes its card, and a follow-up whose image is gone returns to the message box', () => {
  const context = [{ source: 'terminal', label: 'Output', text: 'It failed.' }] as const;
  store().send('first', null);
  applyEvents({ type: 'prompt', promptId: 'p', kind: 'question', questions: [] });
  store().enqueue('words');
  store().enqueue('look', [IMAGE], [...context]);
  writeDraft(messageDraft(active().id), 'By the way', '');
  // Images are kept out of the storage, which is why the restart below loses the one that was
  // queued with "look".
  expect(JSON.stringify(qvStored)).not.toContain(IMAGE.data);
  restart();
  expect(active()).toMatchObject({
    running: false,
    queuePaused: true,
    messages: [{ error: null }, { error: 'Stopped.', parts: [{ state: 'expired' }] }],
  });
  // An edit that was not yet saved to the queue wins over the queued text, so "look here" returns
  // to the message box and not "look".
  writeDraft(followUpDraft(active().id, active().queue[1]!.id), 'look here', 'look');
  store().resumeQueue(active().id);
  // This includes the follow-up that is not next. Otherwise its text would appear while the user is writing.
  expect(active().queue).toEqual([]);
  // The returned text goes below what the user had already written, after a blank line. Its
  // context comes back as chips.
  expect(draftOf(messageDraft(active().id))?.value).toBe('By the way\n\nlook here');
  expect(contextChips()).toMatchObject(context);
  expect(warnings).toHaveBeenCalledOnce();
  expect(sent.map(({ text }) => text)).toEqual(['first', 'words']);
});

test('a fork at the end resumes the session as a fork; other copies send the transcript', () => {
  exchange('one');
  exchange('two');
  // Read before the first copy is made, because a copy becomes the open thread and active() would
  // then return that one.
  const { id, messages } = active();
  const firstRequestAfter = (refusal: string | null) => (store().send(refusal ?? 'go on', null), sent.at(-1));
  // The fork takes the message at index 2 and its reply, so it ends at 4 of 4 messages and can use
  // the session. The fork from index 0 ends at 2, so it has to rely on the transcript.
  expect(firstRequestAfter(store().forkChat(id, messages[2]!.id))).toMatchObject({
    resume: 'session-1',
    fork: true,
    history: expect.stringMatching(/About two$/), // in case the session no longer exists
  });
  expect(firstRequestAfter(store().forkChat(id, messages[0]!.id))).toMatchObject({
    resume: undefined,
    history: 'User: one\n\nAssistant: About one',
  });
  expect(firstRequestAfter(store().handoff(id, 'codex'))).toMatchObject({
    cli: 'codex',
    history: expect.stringMatching(/About two$/),
  });
});

test('neither a side chat nor a damaged chat is restored, and the others are', () => {
  exchange('kept');
  store().sendTo(store().openSide(active().id)!, 'aside');
  const stored = JSON.parse(readStored('qv.home.chats')!) as unknown[];
  expect(stored).toHaveLength(1);
  // Adds a null, an id without a record, and an id whose record has numbers in place of text and a
  // list. Loading must skip these three and keep the real chat.
  qvStored['qv.home.chats'] = JSON.stringify([null, 'gone', 'broken', ...stored]);
  qvStored['qv.home.chats broken'] = JSON.stringify({ id: 4, cli: 'claude', messages: 4 });
  expect(loadChats().map(({ title }) => title)).toEqual(['kept']);
});

test('a reply that never pauses is saved too, its text and tool calls together', () => {
  vi.useFakeTimers();
  store().send('hello', null);
  const saved = () => loadChats()[0]!.messages[1]!.parts;
  // Events come every 251 ms, so a save that waited for a pause would not happen within the loop.
  // Nothing of the reply is stored at 0, 251 and 502 ms, but all six parts are by 753 ms.
  for (const delta of 'abc') {
    expect(saved()).toEqual([]);
    applyEvents({ type: 'text', delta }, { type: 'tool', id: delta, name: 'shell', status: 'done' });
    vi.advanceTimersByTime(251);
  }
  expect(saved().map(({ kind }) => kind)).toEqual(['text', 'tool', 'text', 'tool', 'text', 'tool']);
});

test('a thread keeps its login whatever was selected since, and never passes its conversation to another login by itself', () => {
  const accounts = ['work', 'home'].map(id => ({ id, kind: 'claude' as const, label: id, dir: `/${id}` }));
  useAgentAccounts.setState({ accounts, loaded: true });
  const begin = (login: string) => {
    // Comes before setAccount, which also changes the login of an open thread and would give the
    // earlier one the new login.
    store().newChat();
    store().setAccount('claude', login);
    exchange(login);
    return store().activeId!;
  };
  const [work, home] = [begin('work'), begin('home')];
  store().select(work);
  store().enqueue('queued');
  store().select(home);
  // The work thread is not open here and "home" was chosen last, yet the queued message must go
  // out with the login of its own thread.
  store().resumeQueue(work);
  store().select(work);
  expect(sent.map(({ text, account }) => [text, account])).toEqual([
    ['work', 'work'],
    ['home', 'home'],
    ['queued', 'work'],
  ]);
  applyEvents(DONE);

  useAgentAccounts.setState({ accounts: accounts.slice(1) });
  // The refusal leaves the thread as it is. Falling back to another login would hand it the
  // conversation without the user's consent.
  expect(store().send('more', null)).toBe('The chosen login was removed. Choose another one in the Account menu.');
  store().newChat(); // the thread was only opened, so a new one uses the login that was chosen last
  exchange('new');
  expect(sent.at(-1)!.account).toBe('home');
  store().select(work);
  // The empty id is a choice too, and stands for the agent's own login. The request then carries
  // no account.
  store().setAccount('claude', '');
  expect(store().send('more', null)).toBeNull();
  expect([sent.length, sent.at(-1)!.account]).toEqual([5, undefined]);
});

test('a new thread replaces one that is not open and has no unsent text, and a side chat replaces none', () => {
  for (let thread = 0; thread < MAX_CHATS; thread++) {
    store().newChat();
    exchange(`thread ${thread}`);
  }
  const titles = () => store().chats.map(({ title }) => title);
  // The list is full at this point. Side chats do not count towards the limit, so "thread 0"
  // stays.
  const side = store().openSide(active().id)!;
  store().sendTo(side, 'On the side');
  expect(titles()).toContain('thread 0');
  // The unsent draft protects "thread 0", the last in the list. The next new thread therefore
  // pushes out "thread 1".
  writeDraft(messageDraft(store().chats.at(-1)!.id), 'Half a message', '');
  store().newChat();
  exchange('one more');
  expect(titles().slice(-2)).toEqual(['thread 2', 'thread 0']);

  const oldest = store().chats.at(-2)!;
  // Opening "thread 2" protects it without moving it up. With the draft still in "thread 0", the
  // fork pushes out "thread 3".
  store().select(oldest.id);
  expect(store().forkChat(oldest.id, oldest.messages[0]!.id)).toBeNull();
  expect(titles().slice(-3)).toEqual(['thread 4', 'thread 2', 'thread 0']);
  // The fork has become the open thread, so "thread 2" must be opened again before the handoff,
  // which then pushes out "thread 4".
  store().select(oldest.id);
  expect(store().handoff(oldest.id, 'codex')).toBeNull();
  expect(titles().slice(-3)).toEqual(['thread 5', 'thread 2', 'thread 0']);
});
