import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { connectAgent, openBridge } from '../../../dev/bridge.js';
import { startStandIn, type StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';
import { handoffItemText, handoffSender, handoffTitle, readHandoffItem } from '../../contract/handoff-text.js';

const API = '/wiki/docs/api';
const TASK = 'GET /scrum/api/tasks/4/detail';
const PAGES = `GET ${API}/wiki-for-target?target_type=task&target_id=4`;
/** One of several requests that are sent together. */
const READ = expect.stringMatching(/^GET /) as string;
const members = (search: string) => `GET /users/api/members?search=${search}`;
/**
 * The summary and the next step both hold Markdown, so the tests can tell where marks are
 * converted: on the page they become strong and code, while the action item and the comment keep
 * the backticks.
 */
const give = { task_id: '4', state: 'ready_for_qa', to_user: 'bo ray', summary: 'Did **it**.', next_step: 'Test: the `*` key' };
/**
 * The text alone carries label, task key, sender and next step. "Go on: now" has a second colon on
 * purpose: only the first one after the sender ends the heading, so the whole of "Go on: now" must
 * come back as the next step.
 */
const item = (label: string, is_done = false) => ({
  document_id: 1,
  text: `Handoff [${label}] ALP-4 from Bo Ray @ Dev: Go on: now`,
  assignee_id: 7,
  due_date: null,
  is_done,
});
/** Page 1 is the task's handoff page, with two open handoffs, a closed one and an item of another kind. */
const handedOver = ({ world }: StandIn) => {
  // The page is already linked to task 4; its title alone makes it a handoff page. Without this
  // line the same task has "no handoffs yet".
  world.wiki.pages.need(1).title = 'Handoff: ALP-4 Fix login';
  // The rows get the ids 1 to 4 in this order, and the cases rely on that: 1 and 2 are the open
  // handoffs to close, 3 is the history, and 4 must be left alone.
  for (const row of [item('Blocked'), item('Needs review'), item('Merged', true), { ...item(''), text: 'Tidy up' }])
    world.wiki.actions.add(row);
};
/** Two people have created the task's first handoff at the same time, and so two pages. */
const handedOverTwice = ({ world: { wiki } }: StandIn) => {
  wiki.links.removeWhere(() => true);
  // The copies become pages 2 and 3. Their content equals their title, so the joined page text
  // shows which page came first.
  for (const title of ['Handoff: ALP-4 Fix login', 'Handoff: ALP-4 Fix the login'])
    wiki.pages.add({ ...wiki.pages.need(1), title, content: title });
  // Page 3 is linked first, so it is the first page of the task, and its item gets id 1. That is
  // why the cases expect page_id 3 and current item 1 although page 2 has the lower id.
  for (const document_id of [3, 2]) {
    wiki.links.add({ document_id, target_type: 'task', target_id: 4 });
    wiki.actions.add({ ...item('Needs review'), document_id });
  }
};

/**
 * Each row holds the tool, its input, what is expected and, if needed, a function that prepares
 * the world. An empty "sent" proves that the input was refused before any request; the row for "r"
 * proves that an unclear name stops the handoff before anything is written.
 */
const cases: ToolCall[] = [
  [
    'create_handoff',
    { ...give, to_user: ' ' },
    { sent: [], error: 'Give to_user and next_step, or use state done when nothing is left to hand on.' },
  ],
  [
    'create_handoff',
    { ...give, to_user: 'r' },
    {
      sent: expect.not.arrayContaining([expect.stringMatching(/^POST/)]) as string[],
      error:
        '"r" matches several people: 7 Ann Lee ann.lee@quorvel.test, 8 Bo Ray bo.ray@quorvel.test, 9 Cy Orr cy.orr@client.test. Pass the user id.',
    },
  ],
  [
    'create_handoff',
    { ...give, to_user: 'zoe' },
    {
      sent: expect.any(Array) as string[],
      error: 'Nobody in the company matches "zoe". Use find_wiki_people or list_users.',
    },
  ],
  // Nobody gets the work, even if somebody is named. The open handoffs are closed all the same.
  [
    'create_handoff',
    { task_id: '4', state: 'done', to_user: '8', summary: 'x' },
    {
      sent: [
        ...[READ, READ, READ, `GET ${API}/action-items/1`],
        expect.stringMatching(/doc-append\/1 .*From:<\/strong> Ann Lee<\/p>/) as string,
        ...[`POST ${API}/action-items/toggle/1`, `POST ${API}/action-items/toggle/2`],
      ],
      answer: { to: null, action_item_id: null, closed_handoffs: 2, page_id: 1 },
    },
    handedOver,
  ],
  [
    'create_handoff',
    { task_id: '4', state: 'done', summary: 'x' },
    {
      sent: expect.arrayContaining([
        ...[`POST ${API}/action-items/toggle/1`, `POST ${API}/action-items/toggle/2`],
        expect.stringMatching(/doc-append\/3 /),
      ]) as string[],
      answer: { closed_handoffs: 2, page_id: 3 },
    },
    handedOverTwice,
  ],
  [
    'list_task_handoffs',
    { task_id: '4' },
    {
      sent: expect.any(Array) as string[],
      answer: { page_id: 3, current: { item_id: 1 }, content: 'Handoff: ALP-4 Fix the login\n\nHandoff: ALP-4 Fix login' },
    },
    handedOverTwice,
  ],
  [
    'list_task_handoffs',
    { task_id: '4' },
    {
      sent: [PAGES],
      answer: { page_id: null, current: null, history: [], note: 'This task has no handoffs yet.' },
    },
  ],
  [
    'list_task_handoffs',
    { task_id: '4' },
    {
      sent: expect.arrayContaining([`GET ${API}/action-items/1`, `GET ${API}/doc/1`]) as string[],
      answer: {
        title: 'Handoff: ALP-4 Fix login',
        current: { item_id: 1, state: null, state_label: 'Blocked', from: 'Bo Ray', from_agent: 'Dev', next_step: 'Go on: now' },
        history: [{ item_id: 3, state: 'merged', done: true }],
        content: expect.stringContaining('One form for everybody') as string,
      },
    },
    handedOver,
  ],
  [
    'list_my_handoffs',
    {},
    {
      sent: [`GET ${API}/my-action-items?scope=mine`],
      answer: [
        { item_id: 1, to: 'Ann Lee', to_user_id: 7, due_date: null, page_id: 1, page_title: 'Handoff: ALP-4 Fix login' },
        { item_id: 2, state: 'needs_review' },
      ],
    },
    handedOver,
  ],
];

testCalls(cases);

// The second column lists the handoffs still open after the failure. If the action item cannot be
// saved, the old two stay open, as closing comes later. If only the mention fails, the new item is
// saved and the old ones are closed, so one is left.
test.each([
  ['/action-items/save', ['Blocked', 'Needs review']],
  ['/comments/1/add', ['Ready for QA']],
])('a task that is handed on is still with somebody when %s fails, also after a second try', async (path, left) => {
  const open = () => table.server.world.wiki.actions.where(({ text, is_done }) => text.startsWith('Handoff') && !is_done);
  // The match is greedy and runs to the last bracket of the text, so the next step used here must
  // not contain one.
  const labels = () => open().map(({ text }) => /\[(.+)\]/.exec(text)![1]);
  await table.run('create_handoff', give, server => {
    handedOver(server);
    server.fail({ path: API + path }, 'drop');
  });
  expect(labels()).toEqual(left);
  // The failure is still in force and the world is kept, so this try meets the items the first one
  // left. The error is expected; only the open items count. When the mention fails again, the try
  // adds a new item and closes the one before, so the list stays at one.
  await table.bridge.runAppTool('create_handoff', give).catch(() => {});
  expect(labels()).toEqual(left);
});

test('a first handoff creates the page, lists what was done and notifies the next person', async () => {
  // The agent's name has a colon and brackets, which also divide the parts of an item's text; it
  // must arrive as "Dev Agent Codex". The branch shows that "<" is escaped.
  const { sent, answer } = await table.run('create_handoff', {
    ...give,
    agent: 'Dev: Agent [Codex]',
    branch: 'a<b',
    pull_request: 'https://git.test/1',
    due_date: '2026-05-10',
  });
  // These four requests leave together, so their order is not fixed. Both sides are compared
  // sorted, which means the expected list has to be written in sorted order.
  expect(sent.slice(0, 4).sort()).toEqual([TASK, 'GET /settings/api/my-profile', members('bo ray'), PAGES]);
  const bodies = sent.slice(4).map(line => line.replace(API, ''));
  const section = [
    '<h3>Ready for QA (AT UTC)</h3>',
    '<p><strong>From:</strong> Ann Lee @ Dev Agent Codex<br><strong>To:</strong> Bo Ray</p>',
    '<p><strong>Branch:</strong> <code>a&lt;b</code><br><strong>Pull request:</strong> <a href="https://git.test/1">https://git.test/1</a></p>',
    ...['<h4>What was done</h4>', '<p>Did <strong>it</strong>.</p>'],
    ...['<h4>Next step</h4>', '<p>Test: the <code>*</code> key</p>', '<hr>'],
  ].join('\n');
  // Only a date followed by a time is replaced, so the due date stays checked. No action items are
  // read here, because the task had no page before this call.
  expect(bodies.map(line => line.replace(/\d{4}-\d\d-\d\d \d\d:\d\d/, 'AT'))).toEqual([
    'GET /spaces',
    'POST /doc-create {"space_id":1,"title":"Handoff: ALP-4 Fix login"}',
    `POST /doc-save/2 {"title":"Handoff: ALP-4 Fix login","content":"<p>Handoffs for ALP-4 Fix login, one section per handoff with the newest at the end. The open action item names who has the work now.</p>"}`,
    'POST /link-task {"document_id":2,"task_id":4}',
    `POST /doc-append/2 ${JSON.stringify({ content: section })}`,
    `POST /action-items/save {"document_id":2,"text":"Handoff [Ready for QA] ALP-4 from Ann Lee @ Dev Agent Codex: Test: the \`*\` key","assignee_id":8,"due_date":"2026-05-10"}`,
    `POST /comments/2/add ${JSON.stringify({ body: '<span class="wkd-mention user" data-user="8">@Bo Ray</span> Ready for QA from Ann Lee @ Dev Agent Codex: Test: the `*` key' })}`,
  ]);
  // An exact match, so a new field in the answer has to be added here too. The tool's own code
  // does not return "source"; it is added around it.
  expect(answer).toEqual({
    id: 4,
    key: 'ALP-4',
    title: 'Fix login',
    page_id: 2,
    from: 'Ann Lee @ Dev Agent Codex',
    state: 'ready_for_qa',
    to: 'Bo Ray',
    action_item_id: 1,
    closed_handoffs: 0,
    source: 'qd',
  });
  expect(table.server.world.wiki.notices.where(notice => notice.user_id === 8).map(notice => notice.type)).toContain('mention');
});

test("a handoff from the app's own window is from the user, not from an agent", async () => {
  table.server.reset();
  expect(await table.bridge.runAppTool('create_handoff', give)).toMatchObject({ from: 'Ann Lee', to: 'Bo Ray' });
  expect(table.bridge.listActivity(4).at(-1)).toMatchObject({ origin: 'app', ok: true, item: { id: 4, key: 'ALP-4' } });
});

test('v4 production, which cannot append to pages, keeps every section of a task that changes hands', async () => {
  table.server.reset();
  const v4 = await startStandIn({ kind: 'v4' });
  const { bridge, userData } = await openBridge(table.server.url, v4.url);
  await bridge.startBridge();
  const { mcpUrl, token } = bridge.bridgeInfo()!;
  const agent = await connectAgent(mcpUrl, { Authorization: `Bearer ${token}` });
  const handOn = (state: string, to_user: string) => agent.call('create_handoff', { ...give, source: 'v4', state, to_user });
  await handOn('needs_review', '8');
  // The first handoff went to Bo Ray, user 8. This one must find that item on the same page and
  // close it, hence the count of 1.
  expect(await handOn('changes_requested', 'Ann Lee')).toMatchObject({ key: 'VEG-4', closed_handoffs: 1, source: 'v4' });
  expect(await agent.call('list_my_handoffs')).toMatchObject([{ task_key: 'VEG-4', state: 'changes_requested', source: 'v4' }]);
  // The pattern asks for the intro, then the older section, then the newer one. It fails if the
  // second handoff replaces the first section or is put above it.
  expect(await agent.call('list_task_handoffs', { task_id: '4', source: 'v4' })).toMatchObject({
    current: { to: 'Ann Lee' },
    history: [{ to: 'Bo Ray' }],
    content: expect.stringMatching(/^Handoffs for VEG-4 .*Needs review \(.*Changes requested \(/s) as string,
  });
  await agent.client.close();
  await v4.close();
  rmSync(userData, { recursive: true });
});

// One key has no letters and the other contains a blank, so reading an item back cannot rely on
// the key being a single word.
test.each(['#4', 'QA 2-4'])('the item of %s says who hands on, and is read back', key => {
  // An empty name gives way to the email address. An agent name of nothing but blanks, brackets
  // and colons leaves nothing, so no "@" is added.
  expect(handoffSender(['', 'ann@lee.test'], ' [: ')).toBe('ann@lee.test');
  expect(handoffSender([undefined, ''], 'a  [b]')).toBe('A teammate @ a b');
  const text = handoffItemText('ready_to_merge', key, 'Ann Lee', 'a: b\nc');
  expect(readHandoffItem(text)).toEqual({
    state: 'ready_to_merge',
    stateLabel: 'Ready to merge',
    taskKey: key,
    from: 'Ann Lee',
    fromAgent: null,
    nextStep: 'a: b\nc',
  });
  // The first text has no colon and no next step, and the second has ordinary words where a task
  // key belongs. An unknown label alone is no reason for null: "[Blocked]" with ALP-4 is read in
  // the cases above.
  const others = ['Handoff [Done] #4 from Ann', 'Handoff [Draft] the notes from Ann: today', '', null];
  expect(others.map(readHandoffItem)).toEqual([null, null, null, null]);
});

test('texts are cut to what the wiki takes, never in the middle of an emoji', () => {
  const start = 'Handoff [Done] #4 from A: ';
  expect(handoffItemText('done', '#4', 'A', 'x'.repeat(600))).toHaveLength(500);
  // The start is 26 characters long, so 473 times "x" fill the text up to 499. The emoji takes two
  // UTF-16 units, 500 and 501; a cut at 500 would leave half of it, so it is dropped whole.
  expect(handoffItemText('done', '#4', 'A', `${'x'.repeat(499 - start.length)}😀`)).toHaveLength(499);
  expect(handoffTitle('#4', 'x'.repeat(255))).toHaveLength(255);
});
