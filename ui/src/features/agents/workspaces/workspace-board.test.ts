// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import { localSession } from '../../../../../dev/local-session.js';
import { DEFAULT_BOARD_FILTERS } from '../BoardFilterSelects.js';
import { groupWorkspaces } from './group-workspaces.js';
import { afterDrop, loadWorkspaceBoard, loadWorkspaceFilters, workspaceLane, workspaceStatus } from './workspace-board.js';
import { filterCounts, isVisible, scopeOptions, type Narrowing } from './workspace-filters.js';

/**
 * A test names only the fields it cares about, and localSession supplies the rest. The
 * expectations below rely on sessions with no folder or branch of their own landing in the same
 * workspace, "/code/shop|main".
 */
const grouped = (...sessions: Partial<WorkspaceSession>[]) => groupWorkspaces(sessions.map(localSession));
const EMPTY_BOARD = { lanes: {}, pinned: [], links: {} };

// The order of the result matters here: the workspace with the latest event comes first, so
// "/code/wt|Fix" (9) stands before the shop (7).
test('sessions with the same folder and branch are one workspace; subagents count but are not listed, and empty workspaces come last', () => {
  const [other, shop, ...rest] = grouped(
    { uuid: 'a', root: '/Code/shop', lastEventAt: 5, tokensInput: 1, activeSeconds: 10 },
    { uuid: 'sub', parentUuid: 'a', lastEventAt: 4, tokensCacheRead: 2, taskRef: 'ALP-4', status: 'working' },
    { uuid: 'orphan', parentUuid: 'gone', lastEventAt: 6, activeSeconds: 5, taskRef: 'ALP-5', title: 'Help' },
    { uuid: 'empty', lastEventAt: 7 },
    { uuid: 'b', root: null, cwd: '/code/wt', branch: 'Fix', lastEventAt: 9 },
    { uuid: 'nowhere', root: null, cwd: null },
  );
  // The key has the folder in lower case, while root keeps "/Code/shop" as it was given. The task
  // and the live state come from the working subagent, so subagents do affect their workspace.
  expect(shop).toMatchObject({ key: '/code/shop|main', root: '/Code/shop', primary: true, taskRef: 'ALP-4', live: true });
  // The sums cover main sessions and subagents: tokens are 1 + 2 = 3 and active seconds are 10 + 5
  // = 15. The last event, 7, is that of the session "empty".
  expect(shop).toMatchObject({ lastEventAt: 7, tokens: 3, activeSeconds: 15 });
  // "orphan" names a parent that is not among the sessions, so it is listed as a main session.
  // "empty" has the latest event, yet it comes after the two that have active time.
  expect(shop!.topLevel.map(({ uuid }) => uuid)).toEqual(['orphan', 'a', 'empty']);
  // The branch keeps its capital letter in the key, unlike the folder. An empty rest shows that
  // "nowhere", with neither root nor cwd, gets no workspace.
  expect([other!.key, other!.primary, rest]).toEqual(['/code/wt|Fix', false, []]);
});

// Each row gives a name, the sessions, the expected lane and the expected status. Eight days are
// 691,200,000 ms, which is over the limit of 604,800,000 ms, so even an idle session counts as
// over. In the last row attention wins over work, because workspaceStatus checks it first.
test.each<[string, Partial<WorkspaceSession>[], string, string]>([
  ['an idle one', [{}], 'in_progress', 'idle'],
  ['one that was quiet for eight days', [{ lastEventAt: Date.now() - 8 * 86_400_000 }], 'done', 'done'],
  ['one whose sessions have ended', [{ status: 'error' }, { status: 'done' }], 'done', 'done'],
  ['one that works and asks', [{ status: 'working' }, { status: 'needs_attention' }], 'in_progress', 'needs_you'],
])('the lane and status of %s', (_, sessions, lane, status) => {
  const workspace = grouped(...sessions)[0]!;
  // The empty board has no stored lane, so the lane is derived from the sessions alone.
  expect([workspaceLane(workspace, EMPTY_BOARD), workspaceStatus(workspace)]).toEqual([lane, status]);
});

test('a chosen lane is kept while the card is pinned, and dropping the card on a lane unpins it', () => {
  // The session is done, so the derived lane would be "done". The "in_progress" expected below can
  // therefore come only from the stored lane.
  const workspace = grouped({ status: 'done' })[0]!;
  const { key } = workspace;
  // The second drop on "pinned" checks that a key which is already pinned is not added again.
  const pinned = afterDrop(afterDrop(afterDrop(EMPTY_BOARD, key, 'in_progress'), key, 'pinned'), key, 'pinned');
  expect([pinned.pinned, workspaceLane(workspace, pinned)]).toEqual([[key], 'in_progress']);
  expect(afterDrop(pinned, key, 'todo')).toEqual({ ...EMPTY_BOARD, lanes: { [key]: 'todo' } });
});

test('invalid stored values leave the workspace board empty', () => {
  // Each field has the wrong shape here: a list for a record, a record for a list, and null.
  qvStored['qv.workspaceBoard'] = '{"lanes":[],"pinned":{},"links":null}';
  expect(loadWorkspaceBoard()).toEqual(EMPTY_BOARD);
  // The lane is text but not a known lane, so it is dropped on loading and the derived lane
  // applies.
  qvStored['qv.workspaceBoard'] = '{"lanes":{"/code/shop|main":"of another version"}}';
  expect(workspaceLane(grouped({})[0]!, loadWorkspaceBoard())).toBe('in_progress');
  // Valid entries survive next to invalid ones: "idle" stays, while the unknown status, the number
  // and the text in place of a list are dropped.
  qvStored['qv.workspaceBoard.filters'] = '{"statuses":["idle","gone"],"agents":[3],"repos":"x"}';
  expect(loadWorkspaceFilters()).toEqual({ statuses: ['idle'], agents: [], repos: [] });
});

/**
 * The id is a number, whereas the scope filter below holds the text "1", so the comparison has to
 * convert it.
 */
const epic = { id: 1, key: 'ALP-1', title: 'Accounts' };
const item = { key: 'ALP-4', title: 'Fix login', project_name: 'Alpha', project_uniq_id: 'p-alpha', epic, story: null };
/**
 * The first session is dated one second ahead, so that "linked" reliably comes before "loose".
 * Hermes appears only as a subagent, and "loose" has no repo, so it takes the name "notes" from
 * its folder.
 */
const workspaces = grouped(
  { uuid: 'a', branch: 'linked', lastEventAt: Date.now() + 1000 },
  { branch: 'linked' },
  { branch: 'linked', parentUuid: 'a', cli: 'hermes' },
  { branch: 'loose', root: '/code/notes', repo: null, cli: 'codex', status: 'working' },
);
const filters = { statuses: [], agents: [], repos: [] };

// "login" occurs only in the title of the linked item, and is found despite the spaces and
// capitals. Filtering by hermes shows nothing, because only a subagent uses it. The last row also
// hides "loose", which has no item and so no story.
test.each<[Partial<Narrowing>, string[]]>([
  [{}, ['linked', 'loose']],
  [{ search: ' LOGIN ' }, ['linked']],
  [{ search: 'claude code' }, ['linked']],
  [{ filters: { ...filters, statuses: ['working'] } }, ['loose']],
  [{ filters: { ...filters, agents: ['hermes'] } }, []],
  [{ filters: { ...filters, repos: ['notes', 'gone'] } }, ['loose']],
  [{ scope: { project: 'p-alpha', epic: '1', story: 'all' } }, ['linked']],
  [{ scope: { project: 'all', epic: 'all', story: '3' } }, []],
])('%j shows %j', (given, branches) => {
  const narrowing = { search: '', filters, scope: DEFAULT_BOARD_FILTERS, ...given };
  // Only the workspace on the branch "linked" gets the item; the other is tested as unlinked.
  const shown = workspaces.filter(each => isVisible(each, each.branch === 'linked' ? item : undefined, narrowing));
  expect(shown.map(({ branch }) => branch)).toEqual(branches);
});

test('the filters offer each agent once for a workspace, and only the epics of the chosen project', () => {
  // Two main sessions of "linked" run the same agent, yet it counts once. With equal counts, the
  // names decide the order.
  expect(filterCounts(workspaces).agents).toEqual([
    { value: 'claude_code', count: 1 },
    { value: 'codex', count: 1 },
  ]);
  // The same item given twice yields one epic. In the next check the item belongs to another
  // project, so no epic is offered.
  expect(scopeOptions([item, item], 'all').epics).toEqual([{ value: '1', label: 'ALP-1 Accounts' }]);
  expect(scopeOptions([item], 'p-beta').epics).toEqual([]);
});
