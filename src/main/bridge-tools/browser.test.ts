import { rmSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { connectAgent, openBridge, type Agent, type LocalBridge } from '../../../dev/bridge.js';
import { startStandIn, type StandIn } from '../../../dev/server/stand-in.js';
import type { TaskFileUpload } from '../../contract/data.js';
import { validBugInput, validCount, validExpression, validNavigate, validRef, validText, validUrl } from './browser-inputs.js';
import type { BrowserController } from './browser-controller.js';

/**
 * Within this module the name hides the global URL class.
 */
const URL = 'http://localhost:5173/cart';
/**
 * The ampersand and the quotes show later that the title is escaped in a bug's description.
 */
const page = { url: URL, title: 'Cart & "more"' };
const button = { tag: 'button', label: 'Pay', selector: 'form > button' };
const bugPage = { ...page, selector: 'form > button', viewport: '800x600', errors: ['TypeError: a <b>', 'Two'] };
const shot = { base64: 'UE5H', width: 640, height: 480, url: URL };

/**
 * These are opened once for all tests; the recorded calls, uploads and replaced answers start anew
 * before each.
 */
let desktop: StandIn;
let v4: StandIn;
let local: LocalBridge;
let agent: Agent;
/** The calls that the preview got, and the files that were attached. */
let driven: unknown[][];
/**
 * Filled by the upload function that the bridge is given below, so no file leaves the test.
 */
let uploads: TaskFileUpload[];
/** What this page returns in place of the usual. */
let preview: Partial<BrowserController>;

/**
 * Makes one method of the fake. The replacement is looked up at the time of the call, so a test
 * can set it long after the bridge was opened. The type parameter ties the usual value to what the
 * real method returns.
 */
const answer =
  <Name extends keyof BrowserController>(name: Name, value: Awaited<ReturnType<BrowserController[Name]>>) =>
  (...args: unknown[]) => {
    // Recorded before the answer is made, so a call that is then rejected is listed as well.
    driven.push([name, ...args]);
    const own = preview[name] as ((...args: unknown[]) => Promise<typeof value>) | undefined;
    return own ? own(...args) : Promise.resolve(value);
  };
/**
 * Each tool's usual answer; the table below expects these values in the agent's results.
 */
const browser: BrowserController = {
  open: answer('open', page),
  snapshot: answer('snapshot', { text: '# Cart\n[1] button "Pay"', refs: 1 }),
  screenshot: answer('screenshot', shot),
  click: answer('click', { ...button, url: URL }),
  type: answer('type', { tag: 'input', label: '', selector: 'input' }),
  navigate: answer('navigate', page),
  consoleMessages: answer('consoleMessages', ['[info] One', '[error] Two (app.js:3)']),
  evaluate: answer('evaluate', '{"a":1}'),
  bugContext: answer('bugContext', bugPage),
};

/**
 * The address and the token exist only once the bridge has started, so startBridge must come
 * first. Extra headers can limit what the agent may do.
 */
async function connect(to: LocalBridge, headers = {}): Promise<Agent> {
  const { mcpUrl, token } = to.bridge.bridgeInfo()!;
  return connectAgent(mcpUrl, { Authorization: `Bearer ${token}`, ...headers });
}

beforeAll(async () => {
  desktop = await startStandIn({ kind: 'desktop' });
  v4 = await startStandIn({ kind: 'v4' });
  local = await openBridge(desktop.url, v4.url, {
    browser: () => browser,
    uploadTaskFile: async file => {
      // The file is recorded before the failure, so failed attempts are listed, too. Only the task
      // with the id 1002 is refused; one test below makes sure that its bug gets this id.
      uploads.push(file);
      if (file.taskId === 1002) throw new Error('The upload failed (413).');
    },
  });
  await local.bridge.startBridge();
  agent = await connect(local);
});
beforeEach(() => {
  [desktop, v4].forEach(server => server.reset());
  // The fake and the upload function read these variables at each call, so new arrays take effect
  // although the bridge stays the same.
  [driven, uploads, preview] = [[], [], {}];
});
afterAll(async () => {
  // The client goes first, while the servers behind the bridge still run.
  await agent.client.close();
  await desktop.close();
  await v4.close();
  rmSync(local.userData, { recursive: true });
});

/**
 * Gives the raw answer, including refusals, whose text can then be compared. In contrast,
 * agent.call gives the task itself and rejects when a tool fails.
 */
const call = async (name: string, args = {}, by = agent) => {
  const { content, isError } = await by.client.callTool({ name, arguments: args });
  return { content: content as { type: string; text: string }[], isError };
};
/**
 * The newest entry is the last one, so this must be read before another call is made.
 */
const lastEntry = () => local.bridge.listActivity().at(-1);

// A row holds the tool, its arguments, the call that must reach the preview, the answer to the
// agent and the line in the log. The log must not repeat what was typed or run: 'secret' appears
// as 6 characters, and the script not at all. Where clear is not passed, the preview gets false.
test.each<[name: string, args: object, reached: unknown[], content: string | object[], summary: string]>([
  ['browser_open', { url: URL }, ['open', URL], JSON.stringify(page), `Opened ${URL} in the preview`],
  ['browser_snapshot', {}, ['snapshot'], '# Cart\n[1] button "Pay"', 'Read the preview page (1 elements)'],
  [
    'browser_screenshot',
    {},
    ['screenshot'],
    [
      { type: 'image', data: 'UE5H', mimeType: 'image/png' },
      { type: 'text', text: `640x480 ${URL}` },
    ],
    'Took a screenshot of the preview (640x480)',
  ],
  ['browser_click', { ref: 1 }, ['click', 1], JSON.stringify({ ...button, url: URL }), 'Clicked [1] button "Pay" in the preview'],
  [
    'browser_type',
    { ref: 2, text: 'secret', submit: true },
    ['type', 2, 'secret', { clear: false, submit: true }],
    '{"tag":"input","label":"","selector":"input"}',
    'Typed 6 characters into [2] input in the preview',
  ],
  ['browser_navigate', { action: 'back' }, ['navigate', 'back'], JSON.stringify(page), `Preview went back: ${URL}`],
  [
    'browser_console',
    { last: 2 },
    ['consoleMessages', 2],
    '[info] One\n[error] Two (app.js:3)',
    'Read 2 preview console messages',
  ],
  ['browser_eval', { expression: 'secret()' }, ['evaluate', 'secret()'], '{"a":1}', 'Ran a script in the preview'],
])('%s %j', async (name, args, reached, content, summary) => {
  // A plain string in the table stands for a single text part; the screenshot needs an image and a
  // text.
  const expected = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  // toEqual ignores undefined properties, so this also proves that isError is not set.
  expect(await call(name, args)).toEqual({ content: expected });
  // Exactly one call may reach the preview for each tool call.
  expect(driven).toEqual([reached]);
  // The whole entry is compared, so an additional field that held the arguments would fail here.
  expect(lastEntry()).toEqual({
    at: expect.any(String) as string,
    via: 'mcp',
    tool: name,
    kind: expect.any(String) as string,
    origin: 'agent',
    ok: true,
    summary,
  });
});

test('an empty console and an element without a label are reported', async () => {
  // The agent gets a sentence in place of empty text, while the log still counts 0.
  preview = {
    consoleMessages: async () => [],
    click: async () => ({ tag: 'div', label: '', selector: 'div', url: URL }),
  };
  expect((await call('browser_console')).content[0]?.text).toBe('No console messages yet.');
  expect(lastEntry()?.summary).toBe('Read 0 preview console messages');
  await call('browser_click', { ref: 3 });
  // Without a label the tag stands alone, with no empty quotes after it.
  expect(lastEntry()?.summary).toBe('Clicked [3] div in the preview');
});

test('without a preview each tool says what to do', async () => {
  // This bridge gets no browser, unlike the shared one. Opening a page then fails for lack of a
  // window, and the other tools refer to browser_open.
  const bare = await openBridge(desktop.url);
  await bare.bridge.startBridge();
  const other = await connect(bare);
  const say = async (name: string, args: object) => (await call(name, args, other)).content[0]?.text;
  expect(await say('browser_open', { url: URL })).toBe('The Quorvel window is not open.');
  for (const [name, args] of [
    ['browser_snapshot', {}],
    ['browser_report_bug', { title: 'x', project_id: '11' }],
  ] as const)
    expect(await say(name, args)).toBe('No preview is open. Call browser_open with a localhost URL first.');
  // Failures are logged as well, with the tool's name in words before the reason.
  expect(bare.bridge.listActivity().at(-1)).toMatchObject({
    ok: false,
    summary: 'browser report bug: No preview is open. Call browser_open with a localhost URL first.',
  });
  await other.client.close();
  rmSync(bare.userData, { recursive: true });
});

test('a read-only caller can only look', async () => {
  const reader = await connect(local, { 'x-quorvel-access': 'read' });
  // Tools that change something are not even listed for this caller: opening, clicking, typing,
  // navigating, running scripts and filing bugs.
  const names = (await reader.client.listTools()).tools.map(t => t.name).filter(name => name.startsWith('browser_'));
  expect(names).toEqual(['browser_snapshot', 'browser_screenshot', 'browser_console']);
  await reader.client.close();
});

test('a bug goes to the project and the server of the task that it was found on', async () => {
  // Neither a project nor a server is passed, so both must come from the task. The title has a
  // line break and double spaces, and the description has markup and two lines.
  const bug = { title: ' Pay\n does  nothing ', description: 'Nothing <happens>\nat all', task_key: 'v4-task-4' };
  const task = (await agent.call('browser_report_bug', bug)) as { id: number };
  expect(task).toMatchObject({ title: 'Pay does nothing', project_id: 11, type: 'bug', source: 'v4' });
  // The angle brackets are escaped but the <br> is not: escaping comes before line breaks are
  // replaced. The errors keep their line break within <pre>.
  expect(v4.world.tasks.need(task.id).message).toBe(
    '<p>Nothing &lt;happens&gt;<br>at all</p><p>Reported by an agent from the dev-server preview.</p>' +
      `<ul><li>Page: ${URL} (Cart &amp; &quot;more&quot;)</li><li>Last clicked element: <code>form &gt; button</code></li>` +
      '<li>Viewport: 800x600</li><li>Found while working on v4-task-4</li></ul>' +
      '<p>Latest console errors:</p><pre>TypeError: a &lt;b&gt;\nTwo</pre><p>Screenshot: attached to this task.</p>',
  );
  // The upload goes to the new task, not to the one it was found on, and the file's name contains
  // the new id.
  expect(uploads).toEqual([
    { taskId: task.id, source: 'v4', name: `preview-bug-${task.id}.png`, mime: 'image/png', base64: 'UE5H' },
  ]);
  // The activity log has one line for the new task, and none for the tool call.
  expect(lastEntry()).toMatchObject({ tool: 'create_task', source: 'v4', item: { title: 'Pay does nothing' } });
});

test('a bug is filed without a screenshot or a fitting type, too', async () => {
  // The page has nothing but its URL, so the list of facts shrinks to one item.
  preview = {
    screenshot: async () => Promise.reject(new Error('The preview has nothing to capture.')),
    bugContext: async () => ({ url: URL, title: '', selector: null, viewport: null, errors: [] }),
  };
  // The list of types fails once. The bug is then created without a type, and the server's own
  // choice is 'dev'.
  desktop.fail({ path: '/scrum/api/types', times: 1 }, { status: 500 });
  const task = (await agent.call('browser_report_bug', { title: 'x', project_id: 'p-beta' })) as { id: number };
  expect(task).toMatchObject({ project_id: 12, type: 'dev' });
  expect(desktop.world.tasks.need(task.id).message).toBe(
    `<p>Reported by an agent from the dev-server preview.</p><ul><li>Page: ${URL}</li></ul>` +
      '<p>Screenshot: not attached (the preview had nothing to capture).</p>',
  );
  expect(uploads).toEqual([]);
  // The text changes on the server without the agent's knowledge. Its update must be refused, or
  // it would overwrite the added sentence.
  desktop.world.tasks.need(task.id).message += '<p>Only on Mondays</p>';
  const change = { task_id: String(task.id), description: 'Pay does nothing', source: 'qd' };
  await expect(agent.call('update_task', change)).rejects.toThrow('The text changed since you read it.');
});

test('a screenshot that cannot be attached leaves the bug in place', async () => {
  // With these additional tasks the new one gets the id 1002, for which the upload fails.
  desktop.grow('tasks', 9);
  // The call succeeds and returns the id, so the agent knows that the bug exists.
  expect(await agent.call('browser_report_bug', { title: 'x', project_id: '11', source: 'qd' })).toMatchObject({
    id: 1002,
    screenshot_error: 'The screenshot was not attached: The upload failed (413).',
  });
});

/**
 * The reasons that more than one row expects.
 */
const limits = {
  title: 'title must be 1 to 200 characters.',
  ref: 'ref must be an element number from browser_snapshot (1 to 300).',
};
/**
 * A valid input that the rows below vary by one or two fields. The spaces around the project show
 * that it is trimmed.
 */
const bug = { title: 'x', project_id: ' p-1 ' };
// Each row has a check, pairs of a given and a resulting value, and pairs of a refused value and
// its reason. The overlong URL is a local one, so only its length can be the reason. The
// project_id '' counts as absent and does not appear in the result.
test.each<
  [
    what: string,
    check: (value: unknown) => unknown,
    good: [given: unknown, made: unknown][],
    bad: [given: unknown, reason: string][],
  ]
>([
  [
    'url',
    url => validUrl(url, u => u.startsWith('http://localhost')),
    [[` ${URL} `, URL]],
    [
      [' ', 'Pass a URL of at most 2048 characters.'],
      [URL + 'x'.repeat(2048), 'Pass a URL of at most 2048 characters.'],
      ['https://example.com', 'The preview only opens local dev servers: http(s) on localhost, 127.0.0.1 or [::1].'],
    ],
  ],
  ['ref', validRef, [['300', 300]], [0, 301, 1.5, 'x', null].map(ref => [ref, limits.ref])],
  ['text', validText, [['', '']], [[5, 'text must be a string of at most 2000 characters.']]],
  [
    'count',
    validCount,
    [
      [undefined, 50],
      [200, 200],
    ],
    [[201, 'last must be from 1 to 200.']],
  ],
  ['action', validNavigate, [['reload', 'reload']], [['home', 'action must be one of back, forward, reload.']]],
  [
    'expression',
    validExpression,
    [[' 1 ', ' 1 ']],
    [' ', 'x'.repeat(4001)].map(text => [text, 'expression must be 1 to 4000 characters.']),
  ],
  [
    'bug',
    input => validBugInput(input as Record<string, unknown>),
    [
      [bug, { title: 'x', description: '', projectId: 'p-1' }],
      [
        { ...bug, project_id: '', task_key: ' #4 ', source: 'v4' },
        { title: 'x', description: '', taskKey: '#4', source: 'v4' },
      ],
    ],
    [
      [{ ...bug, title: ' \n ' }, limits.title],
      [{ ...bug, description: 'x'.repeat(8001) }, 'description must be at most 8000 characters.'],
      [{ ...bug, task_key: '../x' }, 'task_key must be a task key, number or uniq id.'],
      [{ title: 'x' }, "Pass task_key (the bug goes into that task's project) or project_id."],
      [{ ...bug, source: 'live' }, 'source must be "qd" or "v4".'],
    ],
  ],
])('the input %s is accepted in the right form, or refused with a reason', (_, check, good, bad) => {
  for (const [given, made] of good) expect(check(given)).toEqual(made);
  // With a string, toThrow looks for it within the message.
  for (const [given, reason] of bad) expect(() => check(given)).toThrow(reason);
});
