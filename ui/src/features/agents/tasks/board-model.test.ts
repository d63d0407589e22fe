/*
 * Checks the way from a raw board answer to what the Tasks mode shows. Each test feeds plain
 * objects through `readBoard` and `boardItems`, then narrows, sorts, groups, searches, tallies or
 * words the resulting items. Sessions carry one-letter ids, so a short string can state both which
 * items come out and in what order. Times are counted back from one fixed `NOW`, which keeps ages
 * and day boundaries independent of the real clock.
 */
import { describe, expect, test } from 'vitest';
import { readBoard } from '../../../api/agent-board-records.js';
import { boardItems, groupBoardItems, matchesBoardQuery, narrowBoard, sortBoardItems, type BoardItem } from './board-items.js';
import { agentShares, summarySentence, tallyBoard } from './board-tally.js';
import { boardSessionTitle, liveActiveSeconds, statusSentence } from './session-texts.js';

/**
 * Noon local time on 12 May, since months count from 0. Twelve hours on either side keep an age of
 * a minute within the same day, while 86,400 seconds lead to the day before.
 */
const NOW = new Date(2026, 4, 12, 12).getTime();
/**
 * A negative number gives a time after `NOW`.
 */
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();
const TASK = { id: 1, key: 'FIX-123', title: 'Mend the cart' };
/**
 * All sessions share one card, and the reader fills in the fields a test leaves out.
 */
const onTask = (...sessions: object[]) => boardItems(readBoard({ cards: [{ task: TASK, sessions }] }));
const itemOf = (session: object) => onTask(session)[0]!;
const uuids = (items: readonly BoardItem[]) => items.map(({ session }) => session.uuid).join('');

// An idle or working session under review or QA moves to review, but attention, error and done
// outrank the purpose. A status outside the known ones, such as `paused`, falls back to idle.
test.each([
  ['idle', 'qa', 'review'],
  ['working', 'review', 'review'],
  ['working', 'fix', 'working'],
  ['needs_attention', 'review', 'attention'],
  ['error', 'qa', 'error'],
  ['done', 'qa', 'done'],
  ['paused', null, 'idle'],
])('a session that is %s with the purpose %s is listed under %s', (status, purpose, state) => {
  expect(itemOf({ status, purpose }).status).toBe(state);
});

test.each([
  [5, 'bd'],
  [null, 'd'],
])('the viewer %s may link the sessions %s', (viewer_user_id, linkable) => {
  // The owners are strings and the viewer is a number, so the ids have to be brought to one type
  // before they can match.
  const [a, b, c, d] = ['5', '5', '6', '5'].map((user_id, at) => ({ user_id, uuid: 'abcd'[at] }));
  // For viewer 5, `a` drops out as it has a task and `c` as it belongs to user 6. Without a viewer
  // only `d` stays, since it comes from the unlinked list.
  const board = readBoard({ viewer_user_id, cards: [{ task: TASK, sessions: [a] }], project_sessions: [b, c], unlinked: [d] });
  expect(uuids(boardItems(board).filter(({ canLink }) => canLink))).toBe(linkable);
});

test.each([
  ['9', 'all', 'abcx'],
  ['all', '3', 'cdx'],
  ['9', '3', 'cx'],
])('the epic %s and the story %s leave their own cards and every session without a task', (epic, story, kept) => {
  // Task 4 names only its parent, story 3. So `d` is kept for that story alone, but not once epic
  // 9 is chosen too.
  const tasks = [{ id: 9 }, { id: 2, epic_id: 9 }, { id: 3, epic_id: 9 }, { id: 4, parent_task_id: 3 }];
  const cards = tasks.map((task, at) => ({ task, sessions: [{ uuid: 'abcd'[at] }] }));
  expect(uuids(boardItems(narrowBoard(readBoard({ cards, project_sessions: [{ uuid: 'x' }] }), { epic, story })))).toBe(kept);
});

describe('a board of two people', () => {
  // User 1 and identity 8 are absent from the lists below, which exercises the fallback names.
  const sessions = [
    { uuid: 'a', user_id: 1, status: 'idle', cli: 'codex' },
    { uuid: 'b', user_id: 2, status: 'idle', cli: 'codex', last_event_at: ago(90), agent_identity_id: 7, tokens_input: 5 },
    { uuid: 'c', user_id: 2, status: 'error', cli: 'claude_code', branch: 'Cart-Totals', agent_identity_id: 8, tokens_output: 1 },
  ];
  // Has the newest event of all, yet must sort behind the idle sessions with a task.
  const loose = { uuid: 'd', user_id: 2, status: 'idle', cli: 'codex', last_event_at: ago(1), agent_identity_id: 7 };
  const board = readBoard({
    users: [{ id: 2, name: 'Zoe' }],
    agents: [{ id: 7, display_name: 'Night shift', owner: { name: 'Max' } }],
    cards: [{ task: TASK, sessions }],
    project_sessions: [loose],
  });
  const items = boardItems(board);

  test('is sorted by state, then with tasks first, then by the last event', () => {
    expect(uuids(sortBoardItems(items))).toBe('cbad');
  });

  // Agent groups go by the tool, not the identity: `b` has the identity "Night shift" but is
  // listed under Codex. Claude Code comes last although its failed session sorts first among the
  // items.
  test.each([
    ['status', ['Error c', 'Idle ba']],
    ['person', ['Zoe cbd', 'Someone a']],
    ['agent', ['Codex bad', 'Claude Code c']],
  ] as const)('is grouped by %s', (groupBy, groups) => {
    expect(groupBoardItems(items, groupBy).map(group => `${group.label} ${uuids(group.items)}`)).toEqual(groups);
  });

  // The query is trimmed and its case ignored. It can match the task key, the branch or the
  // person, and a blank one matches everything.
  test.each([
    ['  FIX-12 ', 'abc'],
    ['cart-t', 'c'],
    ['zoe', 'bcd'],
    [' ', 'abcd'],
  ])('is searched for "%s"', (query, found) => {
    expect(uuids(items.filter(item => matchesBoardQuery(item, query)))).toBe(found);
  });

  test('has a share for each agent identity, and one for the sessions without', () => {
    // Identity 8 is unknown, so its label and owner come from the session. The order follows the
    // tokens: 5, 1, then none.
    expect(agentShares(items, board.agents)).toMatchObject([
      { label: 'Night shift', owner: 'Max', sessionCount: 2, tokens: 5 },
      { label: 'Claude Code', owner: 'Zoe', sessionCount: 1, tokens: 1 },
      { label: 'Codex', owner: 'Someone', agentIdentityId: null },
    ]);
  });
});

// 100.4 is rounded to 100. Ten minutes of silence add only the maximum of 300, an event in the
// future adds nothing, and a negative record counts as 0.
test.each([
  ['working', 100.4, ago(600), 400],
  ['working', 100.4, ago(120), 220],
  ['working', 100.4, ago(-60), 100],
  ['working', 100.4, null, 100],
  ['idle', 100, ago(120), 100],
  ['done', -3, ago(120), 0],
])(
  'the time of a session that is %s with %s seconds, last heard of at %s, is %s',
  (status, active_seconds, last_event_at, seconds) => {
    expect(liveActiveSeconds(itemOf({ status, active_seconds, last_event_at }).session, NOW)).toBe(seconds);
  },
);

// Without a last event there is no waiting time to tell, so the plain label remains. An error is
// never timed.
test.each([
  [{ status: 'needs_attention', last_event_at: ago(90), status_reason: 'Asks' }, 'Waiting for you for 1m: Asks'],
  [{ status: 'needs_attention' }, 'Needs you'],
  [{ status: 'idle', purpose: 'qa', active_seconds: 30 }, 'In review for 30s of active time'],
  [{ status: 'error', status_reason: 'No credit' }, 'Error: No credit'],
])('%j reads "%s"', (session, sentence) => {
  expect(statusSentence(itemOf(session), NOW)).toBe(sentence);
});

// The pattern checks only the year, as the rest of the date depends on the locale.
test.each([
  [{ branch: 'main', repo_name: 'shop' }, /^main in shop$/],
  [{ branch: '', repo_name: 'shop' }, /^shop$/],
  [{ started_at: ago(0) }, /^Session from .*2026/],
  [{ started_at: 'soon' }, /^Agent session$/],
])('a session without a task, %j, is named %s', (session, title) => {
  expect(boardSessionTitle(itemOf(session).session)).toMatch(title);
});

const [waits, fails, works] = [{ status: 'needs_attention' }, { status: 'error' }, { status: 'working' }];
/**
 * Both had their last event just now, so yesterday's session is left out of the count only if
 * `ended_at` takes precedence.
 */
const [doneToday, doneYesterday] = [60, 86_400].map(age => ({ status: 'done', ended_at: ago(age), last_event_at: ago(0) }));

// The session in QA counts as a working agent, hence 2 in the first case. With both attention and
// errors, the error sets the tone while attention sets the icon and comes first in the texts.
test.each([
  [
    [waits, works, { purpose: 'qa' }],
    'warning',
    'attention',
    '1 needs you',
    '1 session needs you. 2 agents are working right now.',
  ],
  [[fails], 'danger', 'error', '1 error', '1 session hit an error. No agent is working right now.'],
  [
    [waits, waits, fails, works, doneToday!],
    'danger',
    'attention',
    '2 need you, 1 error',
    '2 sessions need you and 1 session hit an error. 1 agent is working right now, 1 finished today.',
  ],
  [[works, doneYesterday!], 'info', 'working', '1 working', 'Nothing needs you. 1 agent is working right now.'],
  [[doneToday!, doneToday!], 'ok', 'done', 'All quiet', 'Nothing needs you and no agent is running, 2 finished today.'],
])('summary %#', (sessions, tone, icon, label, sentence) => {
  expect(summarySentence(tallyBoard(onTask(...sessions), NOW))).toEqual({ tone, icon, label, sentence });
});
