import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { connectAgent } from '../../../dev/bridge.js';
import { table } from '../../../dev/tool-table.js';
import { TERMINAL_HEADER } from '../bridge/info.js';
import { mergeTexts } from './known-texts.js';

test.each<[old: string, theirs: string, mine: string, merged: string | undefined]>([
  ['a\nb', 'a\nb\nc', 'A\nb', 'A\nb\nc'],
  ['a\nb', 'a\nc\nb', 'A\nB', 'A\nc\nB'],
  ['a\nb', 'A\nb', 'a\nB', 'A\nB'],
  ['a', 'c\na', 'A', 'c\nA'],
  ['a', 'a\nb', 'a\n\nc', 'a\nb\n\nc'],
  ['', 'a', 'b', 'a\nb'],
  ['a\nb\nc', 'a\nc', 'a\nb\nC', 'a\nC'],
  ['a\nb', 'A\nb\nc', 'A\nb\nc', 'A\nb\nc'],
  ['a\nb', 'a\nb!', 'a\nb?', undefined],
  ['a\nb', 'a', 'a\nB', undefined],
  ['a\nb\nc', 'a\nb\nd\nc', 'e', undefined],
])('%j, changed to %j and to %j, becomes %j', (old, theirs, mine, merged) => {
  expect(mergeTexts(old, theirs, mine)).toBe(merged);
});

const TASK = { task_id: '4' };
const COMMENT = { ...TASK, comment_id: 2 };

async function newAgent(terminal: string) {
  const { mcpUrl, token } = table.bridge.bridgeInfo()!;
  const { call } = await connectAgent(mcpUrl, { Authorization: `Bearer ${token}`, [TERMINAL_HEADER]: terminal });
  return {
    call,
    read: async () => (await call('get_task', TASK)) as { description: string; recent_comments: { body: string }[] },
    write: (description: string) => call('update_task', { ...TASK, description }),
  };
}
/** The task's description, or its last comment, with a new text. */
function withDescription(message: string) {
  table.server.reset();
  return Object.assign(table.server.world.tasks.need(4), { message });
}
function withComment(body: string) {
  table.server.reset();
  return Object.assign(table.server.world.comments.need(2), { body });
}

function withPage(content: string) {
  table.server.reset();
  return Object.assign(table.server.world.wiki.pages.need(1), { content });
}

const LINES = Array.from({ length: 3000 }, (_, n) => `<p>Line <b>${n}</b></p>`).join('');
const WORDS = Array.from({ length: 3000 }, (_, n) => `word${n}`).join(' ');

test.each<[what: string, stored: string, edit: (read: string) => string, saved: string]>([
  ['a corrected word', LINES, read => read.replace('Line', 'Step'), LINES.replace('Line', 'Step')],
  ['a corrected word of one long line', WORDS, read => read.replace('word5', 'step5'), WORDS.replace('word5', 'step5')],
  ['no dots', LINES, read => read.replace(/\n\.\.\.$/, ''), LINES],
  ['a section behind the dots', LINES, read => `${read}\r\n\r\n## More`, `${LINES}<h2>More</h2>`],
  ['a new text', WORDS, () => '<p>New</p>', `New\n${WORDS.slice(20_000)}`],
])('the end of a long description that an agent has not read stays if it writes %s', async (_, stored, edit, saved) => {
  const task = withDescription(stored);
  const agent = await newAgent(randomUUID());
  const note = 'What you had not read of the text was kept. See get_task.';
  expect(await agent.write(edit((await agent.read()).description))).toMatchObject({ note });
  expect(task.message).toBe(saved);
});

test('an agent corrects a long comment of which it has read the beginning, or all, or which it has written', async () => {
  const comment = withComment(LINES);
  const agent = await newAgent(randomUUID());
  const write = (body: string) => agent.call('update_task_comment', { ...COMMENT, body });
  await write((await agent.read()).recent_comments[0]!.body.replace('**1**', '**one**'));
  expect(comment.body).toBe(LINES.replace('<b>1</b>', '<strong>one</strong>'));

  const { body } = (await agent.call('get_task_comment', COMMENT)) as { body: string };
  await agent.read();
  await write(body.replace('**2999**', 'the end'));
  expect(comment.body).toMatch(/<p>Line the end<\/p>$/);
  await write(WORDS);
  await agent.read();
  await write('Short');
  expect(comment.body).toBe('<p>Short</p>');
});

test('what colleagues and other agents write while an agent works stays, and what it has written itself can go', async () => {
  const task = withDescription('<p>Plan</p><ul><li>Build</li></ul>');
  const [one, other] = [await newAgent(randomUUID()), await newAgent(randomUUID())];
  expect((await one.read()).description).toBe((await other.read()).description);
  await Promise.all([one.write('Plan\n- Build\n- Test'), other.write('The plan\n- Build')]);
  expect(task.message).toBe('<p>The plan</p><ul><li>Build</li><li>Test</li></ul>');
  task.message += '<p>Ask <span data-user="8">@Bo</span></p>';
  await one.write('Plan\n- Build');
  expect(task.message).toBe('<p>The plan</p><ul><li>Build</li></ul><p>Ask <span data-user="8">@Bo</span></p>');

  await expect(one.write('My plan\n- Build')).rejects.toThrow(
    'The text changed since you read it. Read it again with get_task, merge your change and retry.',
  );
  await one.read();
  await one.write('My plan');
  expect(task.message).toBe('<p>My plan</p>');
});

test('a wiki page that an agent replaces keeps what others have added, and its end if the agent could not read it', async () => {
  const page = withPage('<p>a</p>');
  const { call } = await newAgent(randomUUID());
  const replace = (content: string) => call('update_wiki_page', { page_id: 1, content });
  const read = async () => ((await call('get_wiki_page', { page_id: 1 })) as { content: string }).content;
  await read();
  page.content += '<table><tr><td>b</td></tr></table>';
  expect(await replace('A')).toMatchObject({ updated: ['content'], note: expect.any(String) });
  expect(page.content).toBe('<p>A</p><table><tbody><tr><td>b</td></tr></tbody></table>');

  page.content = LINES;
  const beginning = await read();
  await expect(replace(beginning)).rejects.toThrow('over the agent wiki page limit');
  table.settings.set({ agentWikiPageLimit: 200_000 });
  await replace(beginning);
  expect(page.content).toContain('<p>Line <b>2999</b></p>');
});
