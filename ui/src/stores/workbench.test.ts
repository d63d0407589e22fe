// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import type { ProjectSummary } from '../api/projects.js';
import type { NewTab } from './tabs.js';
import { readStored } from './stored-values.js';

/**
 * The tests fill and read this storage entry directly, so it has to equal the `name` given to
 * `persist` in the store.
 */
const KEY = 'qv.workbench';
const project = (uniqId: string, source: 'qd' | 'v4' = 'qd'): ProjectSummary => ({ uniqId, name: uniqId, shortName: '', source });

/** A page that has just loaded, with what an earlier one left in storage. */
async function load(stored?: unknown) {
  // The storage must be filled before the import below, because the store restores its state while
  // its module loads.
  globalThis.qvStored = {};
  // A string is stored as it is, so that a test can also leave broken JSON behind. Anything else
  // is serialized first, which drops properties that are undefined.
  if (stored !== undefined) qvStored[KEY] = typeof stored === 'string' ? stored : JSON.stringify(stored);
  // Without this, the import would return the store of the previous test, with its tabs, and
  // nothing would be restored.
  vi.resetModules();
  const { useWorkbench } = await import('./workbench.js');
  // Tests get the getter, not a snapshot: each `state()` call reads the state as it is after the
  // last action.
  return useWorkbench.getState;
}
const storedTabs = () => (JSON.parse(readStored(KEY)!) as { state: { tabs: unknown[] } }).state.tabs;

const killed: number[] = [];
const cleared: unknown[][] = [];
let bridge: ReturnType<typeof fakeQv>;
beforeEach(() => {
  killed.length = cleared.length = 0;
  // The count starts again for each test, so ids and pids are predictable: the first terminal has
  // id 1 and pid 10, the second id 2 and pid 20.
  let terminals = 0;
  bridge = fakeQv({
    'term:create': () => ({ id: ++terminals, pid: terminals * 10, name: 'Terminal', cwd: '/' }),
    'term:kill': id => void killed.push(id),
    'checkpoints:clear'(...args) {
      // The call is recorded before it fails. Closing a tab has to succeed even if its checkpoints
      // cannot be deleted.
      cleared.push(args);
      throw new Error('No such folder.');
    },
  });
});

test('each view, task or wiki page has one tab, and each terminal its own', async () => {
  const state = await load();
  const open = (kind: 'tasks' | 'task' | 'terminal', params?: object) => state().openTab({ kind, title: kind, params } as NewTab);
  expect([open('tasks'), open('tasks')]).toEqual(['tasks', 'tasks']);
  expect(open('task', { taskId: 42 })).toBe('task-42');
  expect(open('task', { taskId: 42, source: 'v4' })).toBe('task-v4-42');
  expect(open('terminal')).not.toBe(open('terminal'));
  // Home, the tasks view, two tasks with the same number on different servers, and two terminals.
  expect(state().tabs).toHaveLength(6);
});

test('closing a tab shows its left neighbour, and closing the last one opens Home', async () => {
  const state = await load();
  for (const kind of ['tasks', 'board', 'wiki', 'inbox'] as const) state().openTab({ kind });
  state().activateTab('board');
  state().openInSplit('tasks');
  // The board is third, after Home and the tasks, so its left neighbour is the tasks tab. That one
  // was in the split, which has to be emptied, or the same tab would be shown twice.
  state().closeTab('board');
  expect(state()).toMatchObject({ activeTabId: 'tasks', splitTabId: null });
  state().activateTab('home');
  // Home is the first tab and has no left neighbour, so the tab that moves into its place becomes
  // active.
  state().closeTab('home');
  expect(state().activeTabId).toBe('tasks');
  state().activateTab('board'); // by a toast that is older than its end
  expect(state().activeTabId).toBe('tasks');
  // Closing the inbox leaves no tab, so Home is put back. Closing Home when it is alone gives Home
  // again, however often it is done.
  for (const id of ['tasks', 'wiki', 'inbox', 'home', 'home']) state().closeTab(id);
  expect(state()).toMatchObject({ tabs: [{ id: 'home', kind: 'home', title: 'Home' }], activeTabId: 'home' });
});

test('the active tab moves to the split only when another can take its place', async () => {
  const state = await load();
  // Home is the only tab here. Nothing could take its place in front, so the call changes nothing.
  state().openInSplit('home');
  expect(state().splitTabId).toBeNull();
  state().openTab({ kind: 'tasks' });
  state().openInSplit('tasks');
  expect(state()).toMatchObject({ activeTabId: 'home', splitTabId: 'tasks' });
  // The tab is open already, so it is only activated, and it leaves the split because it cannot be
  // in both places.
  state().openTab({ kind: 'tasks' });
  expect(state()).toMatchObject({ activeTabId: 'tasks', splitTabId: null });
});

test('closing a terminal ends the processes of all its panes and deletes its checkpoints', async () => {
  const state = await load();
  // Imported after `load`, which resets the modules, so that this is the same instance that the
  // store uses.
  const { ensureTerminalSession } = await import('./terminal-sessions.js');
  const id = state().openTab({ id: 'terminal-5-1', kind: 'terminal', title: 'Bash', params: { cwd: '/code' } });
  // The third key belongs to another tab, though it begins with the same characters as the first.
  // Comparing only the beginning of the keys would end its process, too.
  for (const key of [id, `${id}::right`, 'terminal-5-10']) await ensureTerminalSession(key, { toolId: 'bash' });
  state().closeTab(id);
  expect(killed.sort((a, b) => a - b)).toEqual([1, 2]);
  expect(cleared).toEqual([[id, '/code']]);
});

test('a terminal is restored without the instructions with which it was started', async () => {
  const state = await load();
  const orders = { prompt: 'Delete it', purpose: 'qa', autoApprove: 1, startHidden: 1, unasked: 1 } as const;
  const id = state().openTab({ kind: 'terminal', title: 'Codex', params: { toolId: 'codex', ...orders } });
  // `startHidden` opens the tab in the background, so Home stays in front.
  expect(state().activeTabId).toBe('home');
  const kept = { id, kind: 'terminal', title: 'Codex', params: { toolId: 'codex' } };
  // Home is at index 0. The orders are removed on writing already, and the second load below
  // checks that they are removed on reading as well.
  expect(storedTabs()[1]).toEqual(kept);
  // An older or foreign version may have stored them all the same.
  const next = await load({ state: { tabs: [{ ...kept, params: { toolId: 'codex', ...orders } }], activeTabId: id } });
  expect(next().tabs).toEqual([kept]);
});

test('the tab of an agent that started by itself and that nobody has looked at is not restored, and its checkpoints are deleted', async () => {
  const run = (id: string, unseenRun?: string) => ({ id, kind: 'terminal', title: id, params: { cwd: '/code', unseenRun } });
  // The store closes unseen runs while its module loads, so the tab is gone as soon as `load`
  // returns.
  const state = await load({ state: { tabs: [run('seen'), run('unseen', 'qa')], activeTabId: 'seen' } });
  expect(state().tabs).toMatchObject([{ id: 'seen' }]);
  expect(cleared).toEqual([['unseen', '/code']]);
});

test.each([
  ['no JSON', '{'],
  ['no record', '7'],
  ['no state', { version: 0 }],
  ['tabs that are no list', { state: { tabs: { length: 1 }, activeTabId: 'home' } }],
  ['no tabs', { state: { tabs: [], activeTabId: 'home' } }],
  ['a tab that is none', { state: { tabs: [null], activeTabId: 'home' } }],
  ['params that are none', { state: { tabs: [{ id: 'a', kind: 'task', title: 'A', params: 'x' }], activeTabId: 'a' } }],
])('a stored value with %s does not stop the start', async (_, stored) => {
  const state = await load(stored);
  expect(state()).toMatchObject({ tabs: [{ id: 'home' }], activeTabId: 'home', splitTabId: null, project: null });
});

test('only invalid tabs and projects are dropped, and a screen gets its present title', async () => {
  const task = { id: 'task-4', kind: 'task', title: 'A' };
  const board = { id: 'agents', kind: 'agents', title: 'Agents' };
  // `constructor` is a name that every plain object inherits, so a careless lookup of the kind
  // would take it for a known one. The task's id is stored as text and has to come back as a
  // number.
  const tabs = [null, board, { id: 'x', kind: 'constructor', title: 'X' }, { ...task, params: { taskId: '4' } }];
  const state = await load({ state: { tabs, activeTabId: 'x', project: { uniqId: 'p', name: {} } } });
  expect(state()).toMatchObject({
    tabs: [{ title: 'Agent Board' }, { ...task, params: { taskId: 4 } }],
    activeTabId: 'agents',
    project: null,
  });
});

test('a project is removed only when its own server has sent a list without it', async () => {
  const state = await load({
    state: { tabs: [{ id: 'home', kind: 'home', title: 'Home' }], activeTabId: 'home', project: project('p', 'v4') },
  });
  // The current project is missing in this list, but it belongs to the other server, so it stays.
  state().setProjects('qd', [project('a')]);
  state().setUnlisted('v4');
  expect(state()).toMatchObject({ project: { uniqId: 'p' }, projects: [{ uniqId: 'a' }], unlisted: ['v4'] });
  const fresh = { ...project('p', 'v4'), name: 'Renamed' };
  // The current project is replaced by the listed record with the same id, so a new name reaches
  // it.
  state().setProjects('v4', [fresh]);
  expect(state()).toMatchObject({ project: fresh, projects: [{ uniqId: 'a' }, fresh], unlisted: [] });
  // A failed request only marks the server as unlisted. An empty list, as below, is an answer and
  // does remove its projects.
  state().setUnlisted('v4');
  expect(state().projects).toHaveLength(2);
  state().setProjects('v4', []);
  expect(state()).toMatchObject({ project: null, projects: [{ uniqId: 'a' }] });
});

test('a task or a session to resume opens the details pane; removing it leaves the pane as it is', async () => {
  const state = await load();
  state().toggleRight();
  state().setQuickTask(null);
  expect(state().rightCollapsed).toBe(true);
  state().setQuickTask({ id: 3, source: 'v4' });
  expect(state()).toMatchObject({ rightCollapsed: false, quickTask: { id: 3, source: 'v4' } });
  state().setQuickTask(null);
  expect(state()).toMatchObject({ rightCollapsed: false, quickTask: null });
});

test('a session continues in the program that the details pane has started for it, and shows its last screen once that has ended', async () => {
  const state = await load();
  const { ensureTerminalSession, hasTerminalSession } = await import('./terminal-sessions.js');
  const tool = { toolId: 'claude', cli: 'claude-code' };
  const atRest = { ...tool, uuid: 'a', resumeId: 'r', cwd: null, pid: null, title: 'Login', fork: false };
  const atWork = { ...atRest, fork: true };
  const other = { ...atWork, uuid: 'b' };
  state().setResumeTarget(atRest);
  await ensureTerminalSession('resume:a', { toolId: 'claude' });
  // Whatever the pane shows in between, the terminal `resume:a` goes on running. The request for a
  // fork therefore leads back to it, with `fork` false.
  for (const meanwhile of [atRest, other, null]) {
    state().setResumeTarget(meanwhile);
    state().setResumeTarget(atWork);
    expect(state().resumeTarget).toMatchObject(atRest);
  }

  // Once the program has ended, `fork` is taken from the target again: false leads to the old
  // terminal, which still exists, and true to a key of its own.
  bridge.push('term:exit', { id: 1, exitCode: 0 });
  state().setResumeTarget(atRest);
  expect(state().resumeTarget).toMatchObject({ fork: false, sessionKey: 'resume:a' });
  expect(hasTerminalSession('resume:a')).toBe(true);
  state().setResumeTarget(atWork);
  expect(state().resumeTarget).toMatchObject({ fork: true, sessionKey: 'resume:a:fork' });

  // This is the second terminal of the test, so its pid is 20, which the next target names. The
  // fork's new uuid matches no key, and only the pid leads to `resume:a:fork`.
  await ensureTerminalSession('resume:a:fork', { toolId: 'claude' });
  state().setResumeTarget({ ...atWork, uuid: 'fork of a', pid: 20 });
  expect(state().resumeTarget).toMatchObject({ fork: false, sessionKey: 'resume:a:fork' });
});
