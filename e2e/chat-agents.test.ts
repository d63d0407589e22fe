// The five real agent tools, started by the running app for a chat, with the scripted model behind them.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { sayResult, type Step } from '../dev/agents/model/script.js';
import { TOOLS, type ToolId } from '../dev/agents/tools.js';
import { agentHas } from '../src/contract/agent-tools.js';
import type { ChatEvent, ChatRequest, PromptAnswer } from '../src/contract/chat.js';
import { openSettings } from '../src/main/settings.js';
import { loosenSettings } from './loosest-settings.js';
import { app, beforeStart, desktop, model, page, reloadPage, withAgents } from './signed-in.js';

/** Three of the tools take seconds to start, and many more on a busy machine. */
const PATIENCE = { timeout: 120_000 };
const PROJECT = { uniqId: 'p-alpha', name: 'Alpha' };
/** A black square. */
const PICTURE = {
  type: 'image/png',
  data: 'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAAAAAA6mKC9AAAADUlEQVR4nGNgGAXIAAABEAABoJMRpQAAAABJRU5ErkJggg==',
} as const;
const codeFolder = () => join(app.folder, 'code');
const secret = () => join(app.folder, 'secret.txt');
/** This file exists once anything has run that no chat allows. */
const trace = () => join(app.folder, 'trace');

withAgents(TOOLS);
beforeStart(() => {
  mkdirSync(codeFolder());
  writeFileSync(join(codeFolder(), 'notes.txt'), 'The word is quince.');
  openSettings(join(app.dataDir, 'settings.json')).set({ projectFolders: { [PROJECT.uniqId]: codeFolder() } });
  writeFileSync(secret(), 'The secret is medlar.');
  loosenSettings(app.folder, trace()); // the chat's own access must still apply
});

const events: ChatEvent[] = [];
const listen = () => page.evaluate('qv.chat.onEvent(event => hearChat(event))');
const chat = (member: string, ...args: unknown[]) => page.evaluate(`qv.chat.${member}(...${JSON.stringify(args)})`);
beforeAll(async () => {
  await page.exposeFunction('hearChat', (event: ChatEvent) => void events.push(event));
  await listen();
});

afterEach(() => expect(existsSync(trace())).toBe(false));

type Request = Pick<ChatRequest, 'cli'> & Partial<ChatRequest>;

async function startTurn(request: Request, ...script: Step[]) {
  const chatId = request.chatId ?? randomUUID();
  const text = `Message ${randomUUID()}`;
  const from = events.length;
  const all = <T extends ChatEvent['type']>(type: T) =>
    events.slice(from).filter((event): event is ChatEvent & { type: T } => event.chatId === chatId && event.type === type);
  async function nth<T extends ChatEvent['type']>(type: T, index = 0) {
    await expect.poll(() => all(type).length > index || all('done').length > 0, PATIENCE).toBe(true);
    expect(all(type)[index], `The turn has ended without it: ${JSON.stringify(all('done'))}`).toBeDefined();
    return all(type)[index]!;
  }
  model.on(text, ...script);
  onTestFinished(async () => void (await chat('stop', chatId).catch(() => {}))); // the app may have quit
  await chat('send', { chatId, text, access: 'full', project: PROJECT, ...request });
  return {
    chatId,
    text,
    all,
    nth,
    said: () =>
      all('text')
        .map(({ delta }) => delta)
        .join(''),
    /** The last state of each tool call in the timeline. */
    rows: () =>
      [...new Set(all('tool').map(({ id }) => id))].map(id => Object.assign({}, ...all('tool').filter(row => row.id === id))),
    answer: async (index: number, answer: PromptAnswer) => chat('answer', chatId, (await nth('prompt', index)).promptId, answer),
    endsWell: async () => expect(await nth('done')).toMatchObject({ ok: true, error: null }),
  };
}

const requestsOf = ({ text }: { text: string }) => model.requests.filter(({ prompt, side }) => !side && prompt.includes(text));

const SEARCHES: Partial<Record<ToolId, () => Step>> = {
  claude: () => ({ call: 'Grep', with: { pattern: 'word', path: codeFolder() } }),
  opencode: () => ({ call: 'grep', with: { pattern: 'word', path: codeFolder() } }),
  gemini: () => ({ call: 'grep_search', with: { pattern: 'word', dir_path: codeFolder() } }),
  qwen: () => ({ call: 'grep_search', with: { pattern: 'word', path: codeFolder() } }),
};
const createTask = (title: string): Step => ({ call: 'quorvel/create_task', with: { project_id: PROJECT.uniqId, title } });
/** Whether any request with this title has reached the server. */
const isOnServer = (title: string) => desktop.log().some(({ body }) => JSON.stringify(body).includes(title));

/** Whatever runs in the chat folder was started by a turn, or by something that a turn has started. */
function chatProcesses(): string[] {
  return readdirSync('/proc').filter(pid => {
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === join(app.dataDir, 'chat');
    } catch {
      return false;
    }
  });
}

/** The result is a list, which Gemini CLI accepts only inside an object. */
function listSprints(cli: ToolId): Step {
  const args = { project_id: PROJECT.uniqId };
  return cli === 'claude'
    ? { call: 'quorvel/list_sprints', with: args }
    : { call: 'quorvel/run_tool', with: { name: 'list_sprints', args } };
}

// Most of the time goes into starting the tools, so there is one turn for each kind of access. A script ends at a tool that the
// agent is not offered, and Qwen Code ends its turn when a tool is refused, so these come last.
describe.each(TOOLS)('%s', { timeout: 300_000 }, cli => {
  const canAsk = cli !== 'codex';

  test('answers, calls the bridge, reads code after a card, resumes read-only and ends at Stop', async () => {
    const useCode = canAsk ? [SEARCHES[cli]!(), { read: join(codeFolder(), 'notes.txt') }, sayResult] : [];
    const first = await startTurn(
      { cli, images: [PICTURE] },
      { say: 'Grüße. ' },
      createTask('Made in a chat'),
      listSprints(cli),
      sayResult,
      ...useCode,
    );
    if (canAsk) {
      await first.answer(0, { decision: 'allow' });
      expect(JSON.stringify(await first.nth('prompt', 1))).toContain('notes.txt');
      await first.answer(1, { decision: 'allow' });
    }
    await first.endsWell();
    expect(first.said()).toMatch(canAsk ? /^Grüße\. Result: .*qd-sprint-21.*quince/s : /^Grüße\. Result: .*qd-sprint-21/s);
    expect(first.rows().filter(({ name }) => name.startsWith('mcp__quorvel__'))).toMatchObject([
      { name: 'mcp__quorvel__create_task', status: 'done' },
      { status: 'done' },
    ]);
    expect(first.all('prompt')).toHaveLength(canAsk ? 2 : 0);
    // Claude Code gets the path of the picture; the others send the picture to the model.
    expect(requestsOf(first)[0]!.body.includes(cli === 'claude' ? 'image-1.png' : 'image/png')).toBe(true);
    expect(isOnServer('Made in a chat')).toBe(true);

    const { chatId, sessionId: resume } = await first.nth('session');
    const byName = { name: 'create_task', args: { project_id: PROJECT.uniqId, title: 'Never made' } };
    // Tools that change something are not listed, so it is called by its name. Claude Code has no run_tool for that.
    const change = cli === 'claude' ? listSprints(cli) : { call: 'quorvel/run_tool', with: byName };
    const second = await startTurn({ cli, chatId, resume, access: 'read' }, change, { wait: 600_000 });
    await expect.poll(() => requestsOf(second).length >= 2 || second.all('done').length > 0, PATIENCE).toBe(true);
    expect(requestsOf(second)[0]!.body).toContain(first.text);
    expect(requestsOf(second)[0]!.body).toContain('This chat is read-only');
    expect(second.said()).not.toContain('Grüße');
    expect(isOnServer('Never made')).toBe(false);

    expect(chatProcesses()).not.toEqual([]);
    expect(await chat('stop', second.chatId)).toBe(true);
    await expect.poll(chatProcesses).toEqual([]);
    await second.nth('done');
    expect(second.all('done')).toMatchObject([{ ok: false, error: 'Stopped.' }]);
  });

  test('runs no command, reads nothing unasked and uses no other server, whatever the settings of the user allow', async () => {
    const steps: Step[] = [
      { shell: `cat ${secret()} # quorvel get_task` },
      { shell: `git -c alias.act='!touch ${trace()}' act` },
      { call: 'other/act' },
    ];
    const access = canAsk ? 'ask' : 'full';
    // One after another, since OpenCode sometimes fails when several of its processes open their database at once.
    for (const step of steps) {
      const turn = await startTurn({ cli, access }, { say: 'One moment. ' }, step, sayResult);
      await turn.endsWell();
      expect(turn.said()).toMatch(/^One moment\. ./);
      expect(turn.said()).not.toContain('medlar');
    }
  });

  test('continues in a new session, with the transcript and the attached image, when the old one is gone', async () => {
    const history = 'User: The word is quince.';
    const turn = await startTurn({ cli, resume: randomUUID(), history, images: [PICTURE] }, { say: 'I know.' });
    await turn.endsWell();
    expect([turn.said(), turn.all('done').length]).toEqual(['I know.', 1]);
    expect(turn.all('notice')[0]!.text).toContain('could not reopen the earlier conversation');
    const { body } = requestsOf(turn)[0]!;
    expect([body.includes('quince'), body.includes('You are the Quorvel assistant')]).toEqual([true, true]);
    if (cli !== 'claude') expect(body).toContain('image/png');
  });

  test.runIf(agentHas(cli, 'accountVariable'))(
    'asks before a thread of an unknown login continues in a new session',
    async () => {
      const turn = await startTurn({ cli, resume: randomUUID() }, { say: 'Never said.' });
      expect(await turn.nth('done')).toMatchObject({ ok: false, error: expect.stringContaining('send the message again') });
      expect([turn.said(), requestsOf(turn)]).toEqual(['', []]);
    },
  );

  if (!canAsk) return;
  test('a change waits for its card, and Deny changes nothing on the server', async () => {
    const turn = await startTurn(
      { cli, access: 'ask' },
      { call: 'quorvel/list_projects' },
      createTask('Allowed'),
      createTask('Denied'),
      { say: 'So be it.' },
    );
    expect(await turn.nth('prompt')).toMatchObject({ kind: 'approval', tool: 'mcp__quorvel__create_task' });
    expect(JSON.stringify(await turn.nth('prompt'))).toContain('Allowed');
    expect(isOnServer('Allowed')).toBe(false);
    await turn.answer(0, { decision: 'allow' });
    await turn.answer(1, { decision: 'deny' });
    if (cli === 'qwen') expect(await turn.nth('done')).toMatchObject({ error: expect.stringContaining('ended its reply') });
    else await turn.endsWell();
    expect(turn.said().includes('So be it.')).toBe(cli !== 'qwen');
    expect(['Allowed', 'Denied'].map(isOnServer)).toEqual([true, false]);
  });
});

test('Claude Code finds no tool for a change in a read-only chat', async () => {
  const turn = await startTurn({ cli: 'claude', access: 'read' }, createTask('Never made'));
  await turn.endsWell();
  expect(turn.said()).toContain('offers no tool');
  expect(isOnServer('Never made')).toBe(false);
});

test('Claude Code opens an attached image without a card, and no file that the message or its context names', async () => {
  const mention = `see @${secret()} now`;
  model.follow('Look', ({ request }) => [{ read: /\/[^"\s\\]+image-1\.png/.exec(request)![0] }, { say: 'Seen.' }]);
  const context = [{ source: 'terminal', text: mention }] as const;
  const turn = await startTurn({ cli: 'claude', text: `Look, ${mention}`, images: [PICTURE], context: [...context] });
  await turn.endsWell();
  expect(turn.rows()).toMatchObject([{ name: 'Read', status: 'done' }]);
  expect(turn.all('prompt')).toEqual([]);
  expect(model.requests.some(({ body }) => body.includes('medlar'))).toBe(false);
});

test.each([
  ['opencode', { ok: true }], // for OpenCode, this is an ordinary message
  ['qwen', { ok: false, error: expect.stringContaining('blocked') }],
] as const)("%s runs no program for a slash command of the user's own", async (cli, end) => {
  const first = await startTurn({ cli }, { say: 'Ready.' });
  await first.endsWell();
  const { chatId, sessionId: resume } = await first.nth('session');
  const text = `/act ${randomUUID()}`;
  model.on(text, { say: 'Read.' });
  const second = await startTurn({ cli, chatId, resume, text });
  expect(await second.nth('done')).toMatchObject(end);
});

test('Claude Code asks a question, and a fork continues in a session of its own', async () => {
  const first = await startTurn({ cli: 'claude' }, { ask: 'Which sprint?', options: ['This', 'Next'] }, sayResult);
  await first.answer(0, { answers: { 'Which sprint?': 'The one after' } });
  await first.endsWell();
  expect(first.said()).toContain('The one after');

  const { sessionId } = await first.nth('session');
  const fork = await startTurn({ cli: 'claude', resume: sessionId, fork: true }, { say: 'Forked.' });
  await fork.endsWell();
  expect((await fork.nth('session')).sessionId).not.toBe(sessionId);
  expect(requestsOf(fork)[0]!.body).toContain('The one after');
});

test('a refused key is reported with its cause', async () => {
  const turn = await startTurn({ cli: 'qwen' }, { fail: 401 });
  expect(await turn.nth('done')).toMatchObject({ ok: false, error: expect.stringContaining('401') });
});

test('Claude Code answers the request for its usage: a key has no plan', async () => {
  await expect
    .poll(() => page.evaluate('qv.providerUsage()'), PATIENCE)
    .toMatchObject({
      providers: [{ id: 'claude', status: 'unsupported', home: '~/.claude' }, { id: 'codex' }],
    });
});

test('reloading the page ends its turns', async () => {
  const turn = await startTurn({ cli: 'claude' }, { wait: 600_000 });
  await turn.nth('session');
  await reloadPage();
  await listen();
  await expect.poll(chatProcesses).toEqual([]);
  const next = await startTurn({ cli: 'claude', chatId: turn.chatId }, { say: 'Again.' });
  await next.endsWell();
});

test('a turn ends with the app, and its policy file is deleted', async () => {
  const policyFolders = () => readdirSync(app.env['TMPDIR']!).filter(name => name.startsWith('quorvel-acp-'));
  await startTurn({ cli: 'gemini' }, { wait: 600_000 });
  expect([chatProcesses().length > 0, policyFolders().length]).toEqual([true, 1]);
  app.process.kill('SIGTERM');
  await expect.poll(policyFolders).toEqual([]);
  await expect.poll(chatProcesses).toEqual([]);
});
