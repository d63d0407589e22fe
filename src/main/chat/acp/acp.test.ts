/*
 * Plays scripted agents against the chat and checks the events, notices and permission cards that
 * come out, then calls the helpers for permissions, file reading, rule files and Qwen Code's
 * settings directly. In a script, `until` waits for a text in what the app sends, and `print`
 * writes a message back. Replies carry the number of the app's call: initialize is 1, opening or
 * loading a session is 2, and the prompt is 3 unless other calls come between. One more call by
 * the app therefore shifts the ids in these scripts.
 */
import { chownSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { ToolStep } from '../../../../dev/agents/scripted-tool.js';
import { bridgeTools, PNG, scriptedChat } from '../../../../dev/scripted-chat.js';
import { newFolder, writeFiles } from '../../../../dev/test-folder.js';
import { createPolicyFiles } from './policy-files.js';
import { permissionOutcome, permissionPolicy, toolName } from './permissions.js';
import { qwenDefaultsFile, qwenSettings } from './qwen-settings.js';
import { readTextFile } from './read-file.js';

/**
 * An agent that can reopen sessions, reach tools over HTTP and take images. Tests pass hello a
 * smaller set to see what the chat does without one of these.
 */
const ABLE = { loadSession: true, mcpCapabilities: { http: true }, promptCapabilities: { image: true } };
/**
 * The always-option comes first, so a choice by position would be noticed. Each id equals its
 * kind, which lets a script wait for "reject_once".
 */
const OPTIONS = ['allow_always', 'allow_once', 'reject_once'].map(kind => ({ kind, optionId: kind }));

/** Answers a call of the app, which numbers its calls from 1. */
const answers = (id: number, method: string, result: object): ToolStep[] => [{ until: method }, { print: { id, result } }];
const hello = (agentCapabilities: object = ABLE) => answers(1, 'initialize', { agentCapabilities });
const opening = (session: object = {}) => [...hello(), ...answers(2, 'session/new', { sessionId: 's1', ...session })];
/**
 * Leaves the prompt, call 3, unanswered, so that each test decides how the turn goes on.
 */
const PROMPTED = [...opening(), { until: 'session/prompt' }];
const update = (sessionUpdate: string, members: object): ToolStep => ({
  print: { method: 'session/update', params: { update: { sessionUpdate, ...members } } },
});
const say = (text: string) => update('agent_message_chunk', { content: { type: 'text', text } });
const asks = (id: string, toolCall: object): ToolStep => ({
  print: { id, method: 'session/request_permission', params: { toolCall, options: OPTIONS } },
});

// The last column is the error that the chat reports; null stands for a turn that went well, and a
// full context counts as one. Its agent also prints after the end and stays running, which must
// not close the turn a second time.
test.each<[string, ToolStep[], string | null]>([
  [
    'a full context',
    [...PROMPTED, { print: { id: 3, result: { stopReason: 'max_tokens' } } }, { pause: 50 }, say('Late'), { act: 'stay' }],
    null,
  ],
  ['a refusal', [...PROMPTED, { print: { id: 3, result: { stopReason: 'refusal' } } }], 'Qwen Code refused to answer.'],
  ['a crash', [...PROMPTED, { stderr: 'Panic' }, { exit: 1 }], 'Panic'],
  [
    'the denial of what it asked for',
    [...PROMPTED, say('One moment.'), asks('p', { kind: 'execute' }), ...answers(3, 'reject_once', {})],
    'Qwen Code ended its reply when this was refused. Send a message to go on.',
  ],
  ['an endless line', [{ act: 'print without end' }], 'Qwen Code sent a message larger than 64 MB, so the turn was stopped.'],
  ['no session', opening({ sessionId: '' }), 'The agent did not open a session. Try again.'],
  ['images that it cannot take', hello({}), 'Qwen Code cannot take images in chat.'],
  [
    'a missing login',
    [...PROMPTED, { print: { id: 3, error: { message: 'Internal error', data: { details: 'Bad API key.' } } } }],
    'Internal error: Bad API key. Sign in with `qwen` in a terminal first.',
  ],
  [
    "a provider's error body",
    [...PROMPTED, { print: { id: 3, error: { message: '{"error":{"message":"Quota exceeded.","code":429}}' } } }],
    'Quota exceeded.',
  ],
])('a turn ends once at %s', async (_, script, error) => {
  const { send, closed, events, imageFolders } = scriptedChat('qwen', ...script);
  // The picture is sent in every case: one agent cannot take it, and in each case no image folder
  // may be left at the end.
  await send({ images: [PNG] });
  // An array has to match in length too, so a second closing would fail here.
  expect(await closed()).toMatchObject([{ ok: error === null, error }]);
  expect([events.at(-1)?.type, imageFolders()]).toEqual(['done', []]);
});

test('an agent that reopens a session reports its commands, and the history is not shown again', async () => {
  const { events, send, closed } = scriptedChat(
    'qwen',
    ...hello(),
    { until: 'session/load' },
    say('History'),
    update('available_commands_update', { availableCommands: ['init', 'memory', 'memory show'].map(name => ({ name })) }),
    { print: { id: 2, result: {} } },
    ...answers(3, 'session/prompt', {}),
  );
  await send({ resume: 's1' });
  await closed();
  // History was printed before the reply to session/load, so it belongs to the replay and gives no
  // event, while the commands from the same stretch are kept. "memory show" is not listed by
  // itself but turns into a hint on "memory".
  expect(events).toMatchObject([
    {
      type: 'commands',
      commands: [
        { name: 'init', description: '', hint: null },
        { name: 'memory', description: '', hint: '' }, // takes an argument
      ],
    },
    { type: 'session' },
    { type: 'done', ok: true },
  ]);
});

test("a reopened session is switched to the chat's own agent, the model and the effort, and has no commands", async () => {
  const configOptions = [
    { id: 'm', category: 'model', currentValue: 'small', options: [{ value: 'small' }, { value: 'large' }, { value: 'a|b' }] },
    { id: 'e', category: 'thought_level', options: [{ value: 'high' }] },
  ];
  // Calls 3, 4 and 5 set the agent, the model and the effort, each awaited by its quoted value, so
  // the prompt is call 6.
  const { chat, tool, events, send, closed } = scriptedChat(
    'opencode',
    ...hello(),
    { until: 'session/load' },
    update('available_commands_update', { availableCommands: [{ name: 'init' }] }),
    { print: { id: 2, result: { configOptions } } },
    ...answers(3, '"quorvel-chat"', {}),
    ...answers(4, '"large"', {}),
    ...answers(5, '"high"', {}),
    { until: 'session/prompt' },
    say(''),
    update('plan', { entries: [{ content: 'Look', status: 'completed' }, { content: 'Act' }] }),
    { print: { id: 6, result: { usage: { outputTokens: 7 } } } },
  );
  await send({ resume: 'ses_1', model: 'large', effort: 'high', images: [PNG] });
  await closed();
  // The agent also offers a|b, which is expected to be left out of the list.
  const models = ['small', 'large'].map(value => ({ value, label: value }));
  // The session is reported with the model large, though the agent named small as current: the
  // switch comes first. The empty text gives no event.
  expect(events).toMatchObject([
    { type: 'commands', commands: [] },
    { type: 'session', sessionId: 'ses_1', model: 'large', models },
    { type: 'notice', text: 'Plan:\n1. Look (done)\n2. Act' },
    { type: 'usage', outputTokens: 7 },
    { type: 'done', ok: true, sessionId: 'ses_1' },
  ]);
  expect(tool.records().at(-1)).toMatchObject({
    params: { prompt: [{ text: expect.stringMatching(/\nHello$/) }, { uri: expect.stringMatching(/^file:.*image-1\.png$/) }] },
  });
  expect(chat.chatModels().acp.opencode).toEqual(models);
});

test('what an agent cannot do is reported, and the turn continues', async () => {
  // Loading is tried twice, as calls 2 and 3, before session/new as call 4. During the prompt the
  // agent asks to write a file and gets -32601, the JSON-RPC code for an unknown method; only then
  // does it answer call 5.
  const { tool, all, send, closed } = scriptedChat(
    'qwen',
    ...hello({ loadSession: true }),
    { until: 'session/load' },
    { print: { id: 2, error: {} } },
    { until: 'session/load' },
    { print: { id: 3, error: {} } },
    ...answers(4, 'session/new', { sessionId: 's2' }),
    { until: 'session/prompt' },
    { print: { id: 'w', method: 'fs/write_text_file' } },
    ...answers(5, '-32601', {}),
  );
  await send({ resume: 'gone', model: 'large' });
  expect(await closed()).toMatchObject([{ ok: true, sessionId: 's2' }]);
  expect(all('notice').map(({ text }) => text)).toEqual([
    'Qwen Code cannot connect to the Quorvel tools (it has no HTTP MCP support).',
    'Qwen Code could not reopen the earlier conversation, so this message starts a new one.',
    'Qwen Code does not offer the model large, so its default is used.',
  ]);
  // Without HTTP support the agent gets no connection to the tools, so it must not be sent the
  // token for them.
  expect(tool.input()).not.toContain('the-token');
});

test('a card waits for input that comes after its request, and Stop closes it before the prompt', async () => {
  // This first rawInput is empty and does not say which tool is meant. The name create_task and
  // its title come about 20 ms after the request, so a card shown at once would lack both.
  const call = { toolCallId: 't', title: 'quorvel_run_tool', kind: 'other', rawInput: {} };
  const rawInput = { name: 'create_task', args: { title: 'Fix' } };
  // The agent ignores SIGTERM so that it lives long enough to record what Stop sends.
  // session/set_mode is call 3 here, so the reply to session/cancel ends the prompt as call 4.
  const { chat, tool, send, nth, closed } = scriptedChat(
    'opencode',
    { act: 'ignore SIGTERM' },
    ...opening(),
    ...answers(3, 'session/set_mode', {}),
    { until: 'session/prompt' },
    update('tool_call', call),
    asks('p', call),
    { pause: 20 },
    update('tool_call_update', { ...call, status: 'in_progress', rawInput }),
    ...answers(4, 'session/cancel', { stopReason: 'cancelled' }),
  );
  await send({ access: 'ask' });
  expect(await nth('prompt')).toMatchObject({ tool: 'mcp__quorvel__create_task', detail: expect.stringContaining('Fix') });
  chat.stopChat('c1');
  expect(await closed()).toMatchObject([{ error: 'Stopped.' }]);
  // The open request is answered before the cancel is sent; the order of the two records matters.
  expect(tool.records().slice(-2)).toMatchObject([
    { id: 'p', result: { outcome: { outcome: 'cancelled' } } },
    { method: 'session/cancel' },
  ]);
});

const gemini = (server_name: string, tool_name: string) => ({ _meta: { 'gemini-cli': { mcp: { server_name, tool_name } } } });
const asText = (input: object) => ({ content: [{ type: 'content', content: { type: 'text', text: JSON.stringify(input) } }] });

test.each([
  ['title', { title: 'create_task(title: Fix)', ...gemini('quorvel', 'create_task') }],
  [
    'text, as in older versions',
    { title: 'create_task (quorvel MCP Server)', ...asText({ title: 'Fix', html: 'x'.repeat(2000) }) },
  ],
])('a card shows the arguments that a request has only in its %s', async (_, call) => {
  const { send, nth } = scriptedChat('gemini', ...PROMPTED, asks('p', { kind: 'other', ...call }));
  await send({ access: 'ask' });
  const shown = expect.stringContaining('Fix') as string;
  expect(await nth('prompt')).toMatchObject({ tool: 'mcp__quorvel__create_task', description: shown, detail: shown });
});

// Metadata goes before the title: get_task of a server called other is denied although its title
// fits. The kind execute, a file location or a path as title also keeps a call from counting as a
// Quorvel tool, and a fitting toolCallId alone is not enough. run_tool is judged by the tool
// inside, so list_sprints is allowed, while an unknown name is asked about.
test.each<[Record<string, unknown>, string, string]>([
  [{ title: 'quorvel_get_task_comment' }, 'allow', 'mcp__quorvel__get_task_comment'],
  [{ title: 'create_task (quorvel MCP Server)' }, 'ask', 'mcp__quorvel__create_task'],
  [{ title: 'quorvel_run_tool', rawInput: { name: 'list_sprints' } }, 'allow', 'mcp__quorvel__list_sprints'],
  [{ title: 'quorvel_run_tool', rawInput: { name: 'nothing' } }, 'ask', 'mcp__quorvel__run_tool'],
  [{ title: '{}', kind: 'read', _meta: { toolName: 'mcp__quorvel__get_task' } }, 'allow', 'mcp__quorvel__get_task'],
  [{ title: 'get_task()', ...gemini('quorvel', 'get_task') }, 'allow', 'mcp__quorvel__get_task'],
  [{ title: 'quorvel_get_task', ...gemini('other', 'get_task') }, 'deny', 'quorvel_get_task'],
  [{ title: 'quorvel_get_task ; rm x', kind: 'execute' }, 'deny', 'quorvel_get_task ; rm x'],
  [{ title: '/x/quorvel/get_task.md', kind: 'read' }, 'ask', '/x/quorvel/get_task.md'],
  [{ title: 'quorvel_get_task', kind: 'read', locations: [{ path: '/x' }] }, 'ask', 'quorvel_get_task'],
  [{ title: 'quorvel_get_task', kind: 'fetch', _meta: { toolName: 'web_fetch' } }, 'ask', 'web_fetch'],
  [{ toolCallId: 'read_file__17', title: '../notes.txt', kind: 'read' }, 'ask', 'read_file'],
  [{ toolCallId: 'mcp_quorvel_get_task__17', kind: 'other' }, 'deny', 'quorvel_get_task'],
  [{ kind: 'think' }, 'allow', 'think'],
  [{ kind: 'think', _meta: { toolName: 'ask_user_question' } }, 'deny', 'ask_user_question'],
  [{}, 'deny', 'tool'],
])('when changes are asked about, %j gets "%s"', (call, policy, name) => {
  expect([permissionPolicy(call, 'ask', bridgeTools), toolName(call, bridgeTools)]).toEqual([policy, name]);
});

// The always-option is first in OPTIONS and is still passed over. The slice leaves only the two
// allow-options, so a denial has nothing to select and becomes a cancel.
test('a permission is given once, and not by the always-option of the agent if there is a choice', () => {
  expect(permissionOutcome(OPTIONS, 'allow')).toEqual({ outcome: 'selected', optionId: 'allow_once' });
  expect(permissionOutcome(OPTIONS.slice(0, 2), 'deny')).toEqual({ outcome: 'cancelled' });
});

test('an agent reads small files in its folders, and no others', async () => {
  const [root, outside] = [newFolder(), newFolder()];
  writeFileSync(join(root, 'lines'), 'a\nb\nc');
  writeFileSync(join(root, 'large'), Buffer.alloc(2 * 1024 * 1024 + 1));
  writeFileSync(join(outside, 'secret'), '');
  // The link lies in the allowed folder but its target does not, and the target decides.
  symlinkSync(join(outside, 'secret'), join(root, 'link'));
  // The first folder does not exist, which must not keep the second from being used.
  const read = (name: string, window = {}) => readTextFile({ path: join(root, name), ...window }, ['/has/gone', root]);
  expect(await read('lines', { line: 2, limit: 1 })).toEqual({ content: 'b' });
  expect(await read('lines', { line: 9 })).toEqual({ content: '' });
  await expect(read('link')).rejects.toThrow('The Quorvel chat can only read files in the project folder.');
  await expect(read('large')).rejects.toThrow('Only files up to 2 MB can be read.');
  await expect(readTextFile({ path: 'lines' }, [root])).rejects.toThrow('Give an absolute file path.');
});

test('a file of rules is written again if it is missing or changed, and the folders of earlier runs are removed', () => {
  const tmpDir = newFolder();
  const newRun = () => createPolicyFiles({ tmpDir, now: Date.now });
  const [old, recent] = [newRun(), newRun()].map(run => run.policyFile('rules', 'deny'));
  // Dates the folder to one second after the start of 1970, so it counts as left behind. The
  // recent one may belong to a run that is still going, and has to stay.
  utimesSync(dirname(old!), 1, 1);
  const { policyFile, removePolicyFolder } = newRun();
  const file = policyFile('rules', 'deny');
  for (const spoil of [() => rmSync(file), () => writeFileSync(file, 'allow')]) {
    spoil();
    // The path must stay the same after the file was deleted or altered, as it may already have
    // been given out.
    expect(policyFile('rules', 'deny')).toBe(file);
    expect(readFileSync(file, 'utf8')).toBe('deny');
  }
  removePolicyFolder();
  expect([old, recent, file].map(each => existsSync(dirname(each!)))).toEqual([false, true, false]);
});

// Only root can give a folder to another user.
test.runIf(process.getuid?.() === 0)("another user's folder of rules is neither emptied nor used", () => {
  const tmpDir = newFolder();
  const { policyFile, removePolicyFolder } = createPolicyFiles({ tmpDir, now: Date.now });
  const theirs = policyFile('rules', 'deny');
  chownSync(dirname(theirs), 1, 1);
  // Makes the folder old enough to be cleared away, so only its owner can be what saves it.
  utimesSync(dirname(theirs), 1, 1);
  expect(dirname(policyFile('rules', 'deny'))).not.toBe(dirname(theirs));
  removePolicyFolder();
  expect(readdirSync(tmpDir)).toEqual([basename(dirname(theirs))]);
});

test("Qwen Code's rules for the chat join those that the machine's administrator has set", () => {
  // Holds a comment, which JSON.parse would refuse, so the administrator's file must be read in a
  // way that allows one.
  const own = '{ "ui": { "theme": "dark" }, /* All of them. */ "permissions": { "ask": ["Skill"], "deny": ["Edit"] } }';
  const folder = writeFiles(newFolder(), { 'settings.json': own });
  const env = { QWEN_CODE_SYSTEM_SETTINGS_PATH: join(folder, 'settings.json') };
  const { ui, permissions } = JSON.parse(qwenSettings(env)) as Record<string, object>;
  expect([ui, permissions]).toMatchObject([{ theme: 'dark' }, { deny: ['Edit', 'Bash'] }]);
  expect(qwenDefaultsFile(env)).toBe(join(folder, 'system-defaults.json'));
  expect(Object(permissions).ask).toEqual(expect.arrayContaining(['Skill', 'Read', 'mcp__quorvel']));
});
