/*
 * Runs whole chat turns through `scriptedChat`, which is given the steps that a scripted tool
 * plays in place of the real agent. It hands back the chat, a `send` for messages and lookups for
 * events, started processes and image folders. The usual path is to send, wait for an event or for
 * the turn to close, and then compare what was sent to the page and what is left on disk or
 * running. A turn ends before its process has closed, so checks for leftovers wait or poll. The
 * last two tests go below this level and call the instructions and `ChatTurn` directly.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ToolStep } from '../../../dev/agents/scripted-tool.js';
import { PNG, scriptedChat } from '../../../dev/scripted-chat.js';
import { spawnTree } from '../../system/process-tree.js';
import { chatInstructions } from './instructions.js';
import { readRequest } from './request.js';
import { ChatTurn } from './turn.js';

/**
 * The driver makes a `text` event only from this nesting: a `content_block_delta` whose delta is a
 * `text_delta`.
 */
const textRecord = (text: string) => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', delta: { type: 'text_delta', text } },
});
const say = (text: string): ToolStep => ({ print: textRecord(text) });
/**
 * Without `is_error` the driver reports success, and without a `result` text it adds nothing to
 * the reply.
 */
const RESULT: ToolStep = { print: { type: 'result', session_id: 'session-1' } };
const STILL_ANSWERING = 'This chat is still answering. Stop it or wait.';

/** Returns the processes of a group that are still running. */
const livingIn = (group: number) =>
  execFileSync('ps', ['-A', '-o', 'pgid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .filter(line => new RegExp(`^\\s*${group}\\s+[^Z\\s]`).test(line));

// In each case `error` is the sentence of the one `done` event, where null means success, and
// `said` is all the text that the page got. With `stop`, the test stops the chat once the first
// text has arrived, as the script would otherwise stay alive.
describe('a tool that misbehaves ends its turn once, and leaves no process or image behind', () => {
  const split = [...Buffer.from(`${JSON.stringify(textRecord('€'))}\n`)];
  // The euro sign is three bytes in UTF-8, e2 82 ac, so the first write ends after e2 and the
  // second begins with 82. Decoding each write by itself would give replacement characters instead
  // of the sign.
  const middle = split.indexOf(0xe2) + 1;
  const cases: Record<string, { script: ToolStep[]; error: string | null; said?: string; stop?: true }> = {
    'a crash': { script: [{ act: 'start a child' }, say('So'), { stderr: ' Panic\n' }, { exit: 2 }], error: 'Panic', said: 'So' },
    'a crash without a word': { script: [{ exit: 3 }], error: 'Claude Code exited with code 3.' },
    'a missing login': {
      script: [{ print: { type: 'result', is_error: true, result: 'Not logged in · Please run /login' } }],
      error: 'Not logged in · Open Claude Code with this login from the New tab menu, and sign in there.',
    },
    'a session that is gone, with an older version': {
      script: [{ print: { type: 'result', is_error: true, errors: ['No conversation found with session ID: 1'] } }, { exit: 1 }],
      error:
        'Claude Code does not find this conversation under the chosen login. ' +
        'Choose another one in the Account menu, or send the message again to give this one the text of the thread.',
    },
    'an exit without a result': { script: [{ exit: 0 }], error: null },
    'a failure after the result': { script: [RESULT, { exit: 1 }], error: null },
    'a large file that it has read': {
      script: [
        { print: { type: 'user', message: { content: [{ type: 'tool_result', content: [{ data: 'x'.repeat(2 ** 23) }] }] } } },
        say('Seen'),
        RESULT,
      ],
      error: null,
      said: 'Seen',
    },
    'an endless line': {
      script: [{ act: 'print without end' }],
      error: 'Claude Code sent a message larger than 64 MB, so the turn was stopped.',
    },
    'endless calls': {
      script: [{ repeat: { type: 'assistant', message: { content: [{ type: 'tool_use', id: 't', name: 'Read' }] } } }],
      error: 'Claude Code sent more than a reply can hold, so the turn was stopped. Send a message to go on.',
    },
    'broken records': {
      script: [
        { raw: 'warning\n\nnull\n[1]\n{"type":\n{"type":"assistant","message":{"content":[null]}}\n' },
        say('Fine'),
        RESULT,
      ],
      error: null,
      said: 'Fine',
    },
    'a character split between two writes': {
      script: [{ bytes: split.slice(0, middle) }, { pause: 50 }, { bytes: split.slice(middle) }, RESULT],
      error: null,
      said: '€',
    },
    'text after the end': { script: [say('First'), RESULT, say('Second'), RESULT], error: null, said: 'First' },
    silence: { script: [say('Hm'), { act: 'stay' }], stop: true, error: 'Stopped.', said: 'Hm' },
    'a refusal to die': {
      script: [{ act: 'ignore SIGTERM' }, { act: 'start a child' }, say('No'), { act: 'stay' }],
      stop: true,
      error: 'Stopped.',
      said: 'No',
    },
  };
  test.each(Object.entries(cases))('%s', async (_, { script, error, said = '', stop }) => {
    const { chat, tool, send, nth, all, closed, imageFolders } = scriptedChat('claude', ...script);
    await send({ images: [PNG] });
    if (stop) {
      // The scripted steps run in order, so once the text is here, the tool already ignores
      // SIGTERM and has its child in the case that needs both.
      await nth('text');
      expect([imageFolders().length, all('done').length]).toEqual([1, 0]);
      expect(chat.stopChat('c1')).toBe(true);
      // A stopped turn keeps its place in `runs` and is not done at once, so the chat still
      // refuses a message here.
      await expect(send()).rejects.toThrow(STILL_ANSWERING);
    }
    // `toMatchObject` also compares the length of an array, so a second `done` event would fail
    // the test even if the first is right.
    expect(await closed()).toMatchObject([{ chatId: 'c1', ok: error === null, error }]);
    expect(
      all('text')
        .map(({ delta }) => delta)
        .join(''),
    ).toBe(said);
    expect(imageFolders()).toEqual([]);
    // The entry in `runs` goes when the process closes, so there is nothing left to stop.
    expect(chat.stopChat('c1')).toBe(false);
    // The tool's pid is used as the id of its process group, which also finds a child that
    // outlived the tool. It polls because killed processes may take a moment to disappear.
    await expect.poll(() => livingIn(tool.starts()[0]!.pid)).toEqual([]);
  });
});

test('a request that is refused starts nothing and leaves nothing', async () => {
  const { tool, events, send, imageFolders } = scriptedChat('claude');
  // Two of these make exactly 12000 characters, which is the limit, so the third item goes over it
  // with its single character.
  const item = { source: 'file', text: 'x'.repeat(6000) };
  // Each pair holds the fields that differ from a valid request and a part of the expected
  // message, as `toThrow` looks for a substring. The last two fail only in `startTurn`, after the
  // images have been saved, so `begin` has to remove those again.
  const refusals: [object, string][] = [
    [{ chatId: '../up' }, 'Invalid chat id.'],
    [{ cli: 'aider' }, 'Chat supports Claude Code'],
    [{ text: 'x'.repeat(20_001) }, 'Write a message of at most 20000 characters.'],
    [{ text: ' ', history: 'Earlier' }, 'Write a message'],
    [{ history: 7 }, 'The carried-over conversation can hold'],
    [{ context: [{ source: 'web', text: 'x' }] }, 'A context item is not valid.'],
    [{ context: [item, item, { ...item, text: 'x' }] }, 'Context items can hold at most 12000'],
    [{ cli: 'codex', fork: true, resume: 'session-1' }, 'Only a Claude Code session can be forked.'],
    [{ cli: 'codex', access: 'ask' }, 'Codex cannot ask before changes.'],
    [{ images: [PNG, PNG, PNG, PNG, PNG] }, 'Attach at most 4 images.'],
    [{ images: [PNG, { ...PNG, type: 'image/gif' }] }, 'Images must be PNG, JPEG, GIF or WebP.'],
    [{ images: [{ ...PNG, data: '' }] }, 'Each image must be at most 5 MB.'],
    [{ images: [PNG], cli: 'qwen' }, 'Qwen Code is not installed.'],
    [{ images: [PNG], account: 'acct-000000000000' }, 'That account is not available for this agent.'],
  ];
  // These run one after another, since a request sent while the same chat is in `starting` would
  // be refused for that reason instead.
  for (const [request, sentence] of refusals) await expect(send(request)).rejects.toThrow(sentence);
  expect([events, imageFolders(), tool.starts()]).toEqual([[], [], []]);
});

test('a tool that cannot be started ends the turn with the reason', async () => {
  const { tool, send, closed, imageFolders } = scriptedChat('claude', RESULT);
  // The file exists, so the search for the tool succeeds and only the spawn fails, with ENOENT for
  // the interpreter. That is why `send` resolves and the reason comes in the `done` event.
  writeFileSync(tool.path, '#!/no/such/interpreter\n');
  await send({ images: [PNG] });
  expect(await closed()).toMatchObject([{ ok: false, error: expect.stringContaining('ENOENT') }]);
  expect(imageFolders()).toEqual([]);
});

test('a chat runs one turn at a time, but a follow-up does not wait for the last process to close', async () => {
  // The result ends the turn while the process lives on, which is the state that a follow-up must
  // not wait for.
  const { chat, tool, send, nth } = scriptedChat('claude', RESULT, { act: 'stay' });
  // Not awaited, so that the second message comes while the chat is still in `starting`.
  const first = send();
  await expect(send()).rejects.toThrow(STILL_ANSWERING);
  await first;
  await nth('done');
  // The turn is done but still counts, as it leaves `runs` only when its process closes.
  expect(chat.runningChatCount()).toBe(1);
  await send();
  await nth('done', 1);
  chat.stopAllChats();
  expect(chat.runningChatCount()).toBe(0);
  // The second turn has replaced the first in `runs`, so only `alive` still leads to the first
  // process. Both must be gone.
  await expect.poll(() => tool.starts().flatMap(({ pid }) => livingIn(pid))).toEqual([]);
});

test('a reply that is ended by a quit counts as stopped, not as failed', async () => {
  const { chat, send, nth } = scriptedChat('claude', say('Half'), { act: 'stay' });
  await send();
  await nth('text');
  // Unlike `abandonChats`, this keeps the current page, so the `done` event still reaches it.
  chat.stopAllChats();
  expect(await nth('done')).toMatchObject({ ok: false, error: 'Stopped.' });
});

test('a stop while the tool is still being looked for keeps it from starting', async () => {
  const { chat, send, imageFolders } = scriptedChat('claude');
  const sending = send({ images: [PNG] });
  // The stop deletes the request from `starting`. When `startTurn` comes back from the search, it
  // no longer finds its own request there and throws before it spawns anything.
  expect(chat.stopChat('c1')).toBe(true);
  await expect(sending).rejects.toThrow('Stopped.');
  expect([chat.runningChatCount(), imageFolders()]).toEqual([0, []]);
});

test('the turns of a page end with it, and the next page gets none of their events', async () => {
  const { chat, tool, send, nth, closed, imageFolders } = scriptedChat('claude', say('Old'), { act: 'stay' });
  await send({ images: [PNG] });
  await nth('text');
  chat.abandonChats();
  // The next start plays this, while the old process still has its own script.
  tool.play(RESULT);
  await send();
  // Only the first message had an image, and its folder goes when the old turn closes. Waiting for
  // that gives the old turn time to send a late event, which the next line would then find.
  await expect.poll(imageFolders).toEqual([]);
  expect(await closed()).toMatchObject([{ ok: true }]);
});

describe('the arguments and instructions of each tool', () => {
  test('Claude Code gets fenced blocks, its images by path, and no option from a request', async () => {
    const { tool, send, closed, home } = scriptedChat('claude', RESULT);
    // The text holds a run of five backticks, so its fence needs six. A shorter one would let the
    // text close its own block.
    const context = [{ source: 'diff', text: 'a ````` b' }];
    await send({
      text: '',
      images: [PNG],
      context,
      history: 'Before',
      model: '--bare',
      effort: 'max',
      resume: '--dangerously-skip',
    });
    await closed();
    const { args, env, cwd } = tool.starts()[0]!;
    // Model, effort and session would follow the instructions in the arguments, so this being
    // second to last shows that none of them was passed on.
    expect(args.at(-2)).toBe('--append-system-prompt');
    expect([cwd, env['QUORVEL_API_TOKEN'], env['CLAUDECODE']]).toEqual([join(home, 'data/chat'), 'the-token', undefined]);
    expect(env['PATH']).toBe(`${home}/scripted-tools:/usr/bin:/bin`);
    const attached = /^Earlier .*:\n```\nBefore\n```\n\ndiff \(diff\):\n`{6}\na `{5} b\n`{6}$/;
    // The text of the request is empty, so the message begins with a sentence that is put in for
    // it.
    const typed = /^Look at .*\n\nAttached images.*:\n\/.*\/image-1\.png$/;
    const content = [attached, typed].map(text => ({ type: 'text', text: expect.stringMatching(text) }));
    expect(tool.records()).toEqual([{ type: 'user', message: { role: 'user', content } }]);
  });

  test('Codex gets the instructions before the first message of a session, and later what may have changed', async () => {
    const { tool, send, closed, codeFolder } = scriptedChat('codex');
    await send({ access: 'read', project: { uniqId: 'p-alpha', name: 'Alpha' } });
    await closed();
    // The instructions span several lines, so the pattern needs the `s` flag for its dots to cross
    // them.
    expect(tool.input()).toMatch(new RegExp(`^You are the Quorvel.*read-only.*"Alpha".*${codeFolder}.*\n\nHello$`, 's'));
    // The program may be in the user's home folder, which its commands must not see.
    const readable = [':minimal', tool.path, codeFolder].map(path => `"${path}"="read"`).join(',');
    expect(tool.starts()[0]!.args).toContain(`permissions.quorvel-chat.filesystem={${readable}}`);
    await send({ resume: 'thread-12345', model: 'gpt-x', effort: 'high' });
    await closed();
    expect(tool.input()).toMatch(/^From now on:\nWhen the user asks to add .*\nToday is \S+\n\nHello$/);
    await send({ resume: 'thread-12345', text: '/compact' });
    await closed();
    // A command goes alone, as it would no longer be at the start of the message with rules before
    // it.
    expect(tool.input()).toBe('/compact');
    expect(tool.starts()[1]!.args.join(' ')).toMatch(
      /^exec resume -c .*effort="high" --ignore-rules --json \S+ -m gpt-x thread-12345 -$/,
    );
  });
});

test("Claude Code's usage and failures become events", async () => {
  // The input count adds up all three kinds: 10 + 1000 + 5 = 1015.
  const usage = { input_tokens: 10, cache_read_input_tokens: 1000, cache_creation_input_tokens: 5, output_tokens: 3 };
  const content = [{ text: 'a' }, { text: 'b' }, { type: 'image' }];
  const modelUsage = { small: { contextWindow: 200_000 }, large: { contextWindow: 1_000_000 } };
  const { events, send, closed } = scriptedChat(
    'claude',
    { print: { type: 'assistant', message: { content: [{ type: 'text', text: 'Streamed already' }], usage } } },
    { print: { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: 't', is_error: true, content }] } } },
    { print: { type: 'result', is_error: true, result: '', subtype: 'error_max_turns', modelUsage, total_cost_usd: 0.5 } },
  );
  await send();
  await closed();
  // The streamed text must not appear a second time, the image block adds only an empty last line
  // to the output, and the larger context window wins. As `result` is empty, the error falls back
  // to `subtype`.
  expect(events).toMatchObject([
    { type: 'usage', inputTokens: 1015, cacheRead: 1000, outputTokens: 3, contextWindow: null },
    { type: 'tool', id: 't', status: 'error', output: 'a\nb\n' },
    { type: 'usage', inputTokens: null, contextWindow: 1_000_000 },
    { type: 'done', ok: false, error: 'error_max_turns', costUsd: 0.5 },
  ]);
});

test.each([
  ['/cost', { type: 'assistant', message: { model: '<synthetic>', content: [], usage: { input_tokens: 0 } } }, 'No costs.'],
  ['/compact', { type: 'user', message: { content: '<local-command-stdout>Compacted</local-command-stdout>' } }, ''],
])('the answer to %s is shown, though it does not come in pieces', async (text, record, result) => {
  const { events, send, closed } = scriptedChat('claude', { print: record }, { print: { type: 'result', result } });
  await send({ text });
  await closed();
  // The second row has an empty result, so its text can only come from the output tags in the user
  // record.
  expect(events).toMatchObject([
    { type: 'text', delta: result || 'Compacted', whole: true },
    { type: 'done', ok: true },
  ]);
});

test("Codex's run_tool shows as the tool that it runs, and only a failed turn ends it", async () => {
  const input = { task_id: '4' };
  const item = {
    id: 'i',
    type: 'mcp_tool_call',
    server: 'quorvel',
    tool: 'run_tool',
    arguments: { name: 'get_task', args: input },
  };
  const { events, send, closed } = scriptedChat(
    'codex',
    { print: { type: 'error', message: 'Reconnecting' } },
    { print: { type: 'item.completed', item: { ...item, error: { message: 'No such task' } } } },
    { print: { type: 'turn.failed', error: { message: '{"error":{"message":"Rate limit"}}' } } },
  );
  await send();
  await closed();
  // The name and input come from inside the arguments of `run_tool`, and the sentence is taken out
  // of the JSON in the failure message.
  expect(events).toMatchObject([
    { type: 'notice', text: 'Reconnecting' },
    { type: 'tool', name: 'mcp__quorvel__get_task', input, status: 'error', output: 'No such task' },
    { type: 'done', ok: false, error: 'Rate limit' },
  ]);
});

test.each(['no rollout found for thread id', 'failed to read thread: the rollout is empty'])(
  'Codex begins a new session at "%s"',
  async problem => {
    // The script fails in the same way when the new session starts, but that one resumes nothing,
    // so there is one notice and no endless retry.
    const { send, closed, all } = scriptedChat('codex', { stderr: problem }, { exit: 1 });
    await send({ resume: randomUUID(), history: 'User: Hello' });
    await closed();
    expect(all('notice').map(({ text }) => text)).toEqual([
      'Codex could not reopen the earlier conversation, so this message starts a new one.',
    ]);
  },
);

test("Codex's listed models come by priority, and none for an account that does not fit", () => {
  const { chat, home } = scriptedChat('codex');
  const listed = [{ slug: 'two', priority: 2 }, { slug: 'none' }, { slug: 'one', priority: 1 }, { slug: 'a b' }];
  const models = [...listed.map(model => ({ ...model, visibility: 'list' })), { slug: 'hidden' }];
  mkdirSync(join(home, '.codex'));
  writeFileSync(join(home, '.codex/models_cache.json'), JSON.stringify({ models }));
  // A model without a priority comes first, a slug with a space is dropped, and so is a model that
  // is not marked for listing.
  expect(chat.chatModels().codex.map(({ value }) => value)).toEqual(['none', 'one', 'two']);
  expect(chat.chatModels('acct-000000000000')).toEqual({ codex: [], acp: { opencode: [], gemini: [], qwen: [] } });
});

test("today is the user's day, when it is still yesterday in Greenwich", () => {
  // Auckland is 12 hours ahead in July, so 13:00 on the 31st in Greenwich is 01:00 on 1 August
  // there.
  vi.stubEnv('TZ', 'Pacific/Auckland');
  onTestFinished(() => void vi.unstubAllEnvs());
  const request = readRequest({ chatId: 'c1', cli: 'codex', text: 'Hello' });
  expect(chatInstructions(request, null, new Date('2026-07-31T13:00:00Z'))).toContain('Today is 2026-08-01.');
});

test('an agent that reports without end has to wait for the page', async () => {
  let takeEvents = () => {};
  const taken = new Promise<void>(resolve => (takeEvents = resolve));
  let sent = 0;
  // This prints `{}` on line after line without end, and each line is a valid record.
  const child = spawnTree('/usr/bin/yes', ['{}'], { cwd: '/', env: {} });
  const request = readRequest({ chatId: 'c1', cli: 'codex', text: 'Hello' });
  // Each event gets the same promise, which stays open until `takeEvents` is called, like a page
  // that has handled nothing yet.
  const turn = new ChatTurn(request, 'Codex', child, () => {
    sent++;
    return taken;
  });
  turn.readRecords(() => turn.emit({ type: 'thinking' }));
  await expect.poll(() => child.stdout.isPaused()).toBe(true);
  const held = sent;
  takeEvents();
  await expect.poll(() => sent).toBeGreaterThan(held);
  // The process never exits by itself, so the turn has to be stopped.
  turn.stop();
  await expect.poll(() => turn.isDone).toBe(true);
});
