/*
 * Checks how tasks are sorted into columns, where more are offered, how moves and further pages
 * are merged, and how agent sessions are matched to cards. The fixtures hold little more than ids,
 * and results are reduced to ids as well, so that an expectation shows order and place at a
 * glance.
 */
import { describe, expect, test } from 'vitest';
import type { AgentBoardSnapshot } from '../../api/agent-board-records.js';
import type { BacklogTask } from '../../api/backlog.js';
import type { WorkspaceSession } from '#contract/agents.js';
import { ALL, addTasks, columnsOf, placeTask, type BoardPage } from './board-page.js';
import { cardAgentsOf } from './card-agents.js';

const status = (id: number, name: string, status_master_id: number) => ({ id, name, color: '808080', status_master_id, seq: id });
const [fresh, ready, doing, done] = [status(1, 'New', 1), status(2, 'Ready', 1), status(3, 'Doing', 2), status(4, 'Done', 3)];
/**
 * The cast allows the other fields to be left out. `source` is needed because `placeTask` compares
 * it.
 */
const card = (id: number, assign_to?: number) => ({ id, assign_to, source: 'qd' }) as BacklogTask;
/**
 * Columns may be left out of `tasksByStatus`; `columnsOf` treats a missing one as empty.
 */
const board = (tasksByStatus: BoardPage['tasksByStatus'], hasMore: BoardPage['hasMore'] = {}): BoardPage => ({
  ...{ statuses: [fresh, ready, doing, done], milestones: [], members: [], filterOptions: { assignee: [] }, offsets: {} },
  ...{ tasksByStatus, hasMore },
});
const ids = ({ tasksByStatus }: BoardPage) =>
  Object.fromEntries(Object.entries(tasksByStatus).map(([name, tasks]) => [name, tasks.map(({ id }) => id)]));

// In the last case the filter "7" removes both cards of New, one of user 8 and one of nobody. Only
// Ready still has a card, so the button moves there.
test.each([
  ['in the columns of the group that have cards', { New: [card(1)], Ready: [], Doing: [] }, ['New']],
  ['in all of them', { New: [card(1)], Ready: [card(2)] }, ['New', 'Ready']],
  ['in the first of the group when none has', {}, ['New']],
  ['where the chosen person has cards', { New: [card(1, 8), card(2)], Ready: [card(3, 7)] }, ['Ready'], '7'],
])('more tasks are offered %s', (_, tasks, places, assignee = ALL) => {
  const columns = columnsOf(board(tasks, { todo: true }), assignee);
  expect(columns.filter(column => column.offersMore).map(column => column.status.name)).toEqual(places);
});

test('a card is at the top of the column of its status and in no other, and is not added when the board does not have it', () => {
  const page = board({ New: [card(1), card(2)], Doing: [card(3)] });
  // Card 2 leaves New and goes before card 3, which was in Doing already.
  expect(ids(placeTask(page, card(2), doing))).toEqual({ New: [1], Doing: [2, 3] });
  // `toBe` demands the very same object, not an equal copy, when nothing changes.
  expect(placeTask(page, card(9), doing)).toBe(page);
  expect(placeTask(page, card(1), status(9, 'Gone', 1))).toBe(page);
  // The board has a card 2, but from another source, so the ids alone must not match.
  expect(placeTask(page, { id: 2, source: 'v4' }, doing)).toBe(page);
});

test('more tasks are added once, even if the server repeats some that have moved since', () => {
  // Card 3 comes under New although the board has it in Doing. It must stay there, and card 2 must
  // not appear twice, so only 4 is new.
  const more = { ...board({ New: [card(2), card(3), card(4)] }, { todo: false }), offsets: { todo: 4 } };
  const page = addTasks(board({ New: [card(1), card(2)], Doing: [card(3)] }, { todo: true }), more);
  // Ready and Done appear as empty lists because `addTasks` writes one for each status. The offset
  // is the server's 4, not a count of the cards.
  expect([ids(page), page.offsets, page.hasMore]).toEqual([
    { New: [1, 2, 4], Ready: [], Doing: [3], Done: [] },
    { todo: 4 },
    { todo: false },
  ]);
});

describe('the agents of a card', () => {
  const session = (uuid: string, status: string, user_id = 7) => ({ uuid, status, user_id, cli: 'claude_code' });
  // User 9 is missing from `users`, and the second card has only a finished session.
  const snapshot = {
    users: [{ id: 7, name: 'Ann Lee' }],
    cards: [
      { task: { id: 4 }, sessions: [session('a', 'idle'), session('b', 'working', 9), session('c', 'done')] },
      { task: { id: 4 + 1 }, sessions: [session('d', 'done')] },
      { task: { id: 6 }, sessions: [session('e', 'paused'), session('f', 'needs_attention'), session('g', 'error')] },
    ],
  } as unknown as AgentBoardSnapshot;

  test('are named, most urgent first, without those that are done', () => {
    const agents = cardAgentsOf(snapshot, [{ uuid: 'a', cli: 'claude_code' } as WorkspaceSession]);
    // For card 4, working comes before idle and the finished `c` is dropped, which gives "ba".
    // Card 5 has nothing left and gets no entry.
    expect([...agents].map(([id, sessions]) => [id, sessions.map(({ uuid }) => uuid).join('')])).toEqual([
      [4, 'ba'],
      [6, 'fge'],
    ]);
    // The first is `b`, whose user is unknown. Only `a` is in the list of local sessions.
    expect(agents.get(4)).toMatchObject([
      { userName: 'Someone', local: null },
      { userName: 'Ann Lee', local: { uuid: 'a' } },
    ]);
  });
});
