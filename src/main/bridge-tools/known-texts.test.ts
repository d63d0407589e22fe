import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { connectAgent } from '../../../dev/bridge.js';
import { table } from '../../../dev/tool-table.js';
import { writtenText } from '../../contract/html-text.js';
import { promptData } from '../../contract/prompt-data.js';
import { TERMINAL_HEADER } from '../bridge/info.js';

const TASK = { task_id: '4' };
const COMMENT = { ...TASK, comment_id: 2 };

/**
 * Connects as one terminal. The bridge remembers known texts per caller, so a random terminal id
 * gives an agent that has read nothing yet, and two such agents do not share what they know.
 */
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
  // Object.assign returns the record itself, not a copy. So the result shows what the bridge saves
  // later, and a test can change it without the agents noticing.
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

/**
 * Has to stay word for word what saveText throws.
 */
const changed = (reader: string) => `The text changed since you read it. Read it again with ${reader}, and retry.`;

/**
 * These 2,000 paragraphs, 44,890 characters of HTML, are more than get_task shows. Each one reads
 * as a line of its own, so the cut falls at a line break and the dots get their own line. The
 * numbers reveal a paragraph that is lost or doubled.
 */
const LINES = Array.from({ length: 2000 }, (_, n) => `<p>Line <b>${n}</b></p>`).join('');
const TYPED_TAG = `<p>&lt;span&gt;Total&lt;/span&gt;</p>${LINES}`;
/**
 * The 9,000 lines of 5 characters make 45,000, so the cut falls inside the code, and the agent
 * sees neither its end nor the paragraph behind it.
 */
const CODE = `<p>a</p><pre>${'line\n'.repeat(9000)}end</pre><p>b</p>`;
const SECTION = `<p>a</p><details><summary>b</summary>${LINES}</details><p>c</p>`;
const TABS = `<div class="wkd-tabs"><div class="wkd-tab" data-title="a">${LINES}</div></div><p>c</p>`;
/**
 * One line without a break, so it is cut at exactly 20,000 characters. The first 1,000 words take
 * 7,890 with their spaces and each later one takes 9, so the cut falls within word2345, and the
 * unread end begins with "345".
 */
const WORDS = Array.from({ length: 3000 }, (_, n) => `word${n}`).join(' ');

// An end tag or closing fence that the agent adds at the cut counts as part of the cut and gives
// way to the stored end. So of an end tag, dots and "d", only "d" is left to follow the whole
// text. A fence with words on the very next line opens new code instead, and is kept. The last row
// has nothing in common with the old beginning, so the unread end follows on a new line.
test.each<[what: string, stored: string, edit: (read: string) => string, saved: string]>([
  ['a corrected word', LINES, read => read.replace('Line', 'Step'), LINES.replace('Line', 'Step')],
  ['a tag that somebody has typed', TYPED_TAG, read => read.replace('Line', 'Step'), TYPED_TAG.replace('Line', 'Step')],
  ['a corrected word of one long line', WORDS, read => read.replace('word5', 'step5'), WORDS.replace('word5', 'step5')],
  ['no dots', LINES, read => read.replace(/\n\.\.\.$/, ''), LINES],
  ['a section behind the dots', LINES, read => `${read}\r\n\r\n## More`, `${LINES}<h2>More</h2>`],
  ['the end of the code in which it was cut', CODE, read => read.replace(/\n\.\.\.$/, '\n```'), CODE],
  ['that and a section', CODE, read => `${read}\n\`\`\`\n\n## More`, `${CODE}<h2>More</h2>`],
  ['the end tag of the section in which it was cut', SECTION, read => read.replace(/\n\.\.\.$/, '\n</details>'), SECTION],
  ['that and the dots', SECTION, read => read.replace(/\n\.\.\.$/, '\n</details>\n...\n\nd'), `${SECTION}<p>d</p>`],
  ['the end tags of the tabs in which it was cut', TABS, read => read.replace(/\n\.\.\.$/, '\n</tab>\n</tabs>'), TABS],
  ['code behind the dots', LINES, read => `${read}\n\`\`\`\nnew\n\`\`\``, `${LINES}<pre><code>new\n</code></pre>`],
  ['a new text', WORDS, () => '<p>New</p>', `New\n${WORDS.slice(20_000)}`],
])('the end of a long description that an agent has not read stays if it writes %s', async (_, stored, edit, saved) => {
  const task = withDescription(stored);
  const agent = await newAgent(randomUUID());
  const note = 'What you had not read of the text was kept. See get_task.';
  expect(await agent.write(edit((await agent.read()).description))).toMatchObject({ note });
  expect(task.message).toBe(saved);
  await expect(agent.write('Short')).rejects.toThrow(changed('get_task')); // it cannot know where the end is now
});

test('an agent corrects a long comment of which it has read the beginning, or all, or which it has written', async () => {
  const comment = withComment(LINES);
  const agent = await newAgent(randomUUID());
  const write = (body: string) => agent.call('update_task_comment', { ...COMMENT, body });
  // The dots in this body give way to the stored end, so the comparison below covers all 2,000
  // paragraphs.
  await write((await agent.read()).recent_comments[0]!.body.replace('**1**', '**one**'));
  expect(comment.body).toBe(LINES.replace('<b>1</b>', '<b>one</b>'));

  const { body } = (await agent.call('get_task_comment', COMMENT)) as { body: string };
  await agent.read();
  await write(body.replace('**1999**', 'the end'));
  expect(comment.body).toMatch(/<p>Line the end<\/p>$/);
  await write(WORDS);
  await write((await agent.read()).recent_comments[0]!.body.replace('word5', 'step5'));
  expect(comment.body).toBe(`<p>${WORDS.replace('word5', 'step5')}</p>`);
  await write('Short');
  expect(comment.body).toBe('<p>Short</p>');

  await write(LINES.slice(0, LINES.indexOf('<p>Line <b>400<')));
  // The last 20 characters before the cut are not found again: lastIndexOf gives -1, cutAt becomes
  // 19, which is below TAIL, and the line of dots alone marks the place of the end.
  await write((await agent.read()).recent_comments[0]!.body.replaceAll('Line', 'Zeile')); // with the dots, but in other words
  expect(comment.body).toMatch(/^<p>Zeile <b>0<.*<p>Line <b>399<\/b><\/p>$/);

  await agent.read();
  // Once "Short" is saved, nothing is unread, so the dots of the second text are its own and stay.
  for (const text of ['Short', 'Deploying now...']) await write(text);
  expect(comment.body).toBe('<p>Deploying now...</p>');
  const log = `${'Line\n'.repeat(799)}... and 12 more lines\nEnd`; // it has its own dots where lists cut it
  await write(log);
  await agent.read();
  // The unread end itself starts with dots, so dots at that place do not mark a cut. If they did,
  // the end would be put in before " and 12 more lines", and that line would be there twice.
  await write(log.replace('End', 'The end'));
  expect(comment.body.match(/12 more/g)).toHaveLength(1);
});

test('of two agents, only the first can save: the other reads again first, and nothing else of its call is saved', async () => {
  const task = withDescription('<p>Plan</p>');
  const [one, other] = [await newAgent(randomUUID()), await newAgent(randomUUID())];
  await one.read();
  await other.read();
  await one.write('The plan');
  // Needs no new read, since a text that was saved as written counts as known to its writer.
  await one.write('Our plan');
  const late = () => other.call('update_task', { ...TASK, title: 'Mine', description: 'My plan' });
  await expect(late()).rejects.toThrow(changed('get_task'));
  expect(task).toMatchObject({ message: '<p>Our plan</p>', title: expect.not.stringMatching('Mine') });
  await other.read();
  await late();
  expect(task).toMatchObject({ message: '<p>My plan</p>', title: 'Mine' });

  task.message = '<p>Our plan</p>'; // somebody has taken it back
  // The agent has read this very text, but its successful save left only the hash of "My plan".
  // With the older hash still there, the colleague's change would be overwritten.
  await expect(other.write('My plan, too')).rejects.toThrow(changed('get_task'));
  await (await newAgent(randomUUID())).write('Who has read nothing may write');
});

test('an agent can repeat a call that has saved its text and then failed', async () => {
  const task = withDescription('<p>Plan</p>');
  const { call, read, write } = await newAgent(randomUUID());
  await read();
  await expect(call('update_task', { ...TASK, description: 'My plan', status: 'Nowhere' })).rejects.toThrow('Unknown status');
  // The hashes of the old and the new text are both noted before saving, so this passes whichever
  // of them the server holds after the failure.
  await write('My plan!');
  expect(task.message).toBe('<p>My plan!</p>');
});

const text = { project_id: '11', title: 'New', description: 'Plan\n- Build' };
test.each<[tool: string, args: object]>([
  ['create_task', text],
  ['create_subtask', { ...text, parent_task_id: '4' }],
  ['create_subtask', { title: 'New', parent_task_id: '4' }],
  ['create_epic', text],
  ['create_feature', { ...text, epic_id: 1 }],
])('after %s %j, an agent can correct its description until a colleague changes it', async (tool, args) => {
  table.server.reset();
  const { call } = await newAgent(randomUUID());
  const { id } = (await call(tool, { ...args })) as { id: number };
  const write = (description: string) => call('update_task', { task_id: String(id), description });
  // Passes only if a text noted at creation matches what the server's copy reads as, also where no
  // description was given.
  await write('The plan');
  table.server.world.tasks.need(id).message += '\nAsk Bo';
  await expect(write('My plan')).rejects.toThrow(changed('get_task'));
});

test('a comment and a wiki page that an agent has written are saved only while nobody else changes them', async () => {
  table.server.reset();
  const { call } = await newAgent(randomUUID());
  const { id: comment_id } = (await call('add_task_comment', { ...TASK, body: WORDS })) as { id: number };
  const { id: page_id } = (await call('create_wiki_page', { space_id: 1, title: 'T', content: '# a\n- b' })) as { id: number };
  const comment = (body: string) => call('update_task_comment', { ...TASK, comment_id, body });
  const page = (change: object) => call('update_wiki_page', { page_id, ...change });
  await comment('Short');
  await page({ content: '# a\n- c' });
  table.server.world.comments.need(comment_id).body += ' and more';
  await page({ append: 'd' });
  await expect(comment('Long')).rejects.toThrow(changed('get_task_comment'));
  // Its own append has changed the page too, but the agent has not seen the result, so it must
  // read before it replaces the content. The title of the refused call is not saved either.
  await expect(page({ title: 'Mine', content: 'e' })).rejects.toThrow(changed('get_wiki_page'));
  expect(table.server.world.wiki.pages.need(page_id)).toMatchObject({ title: 'T', content: expect.stringMatching('<p>d</p>') });
});

/**
 * Each item has dots of its own, so dots alone do not prove that a text was cut there.
 */
const STEPS = Array.from(
  { length: 100 },
  (_, n) => `<li>Step <b>${n}</b>: open <a href="https://x.y/${n}">page ${n}</a>, wait... and go on</li>`,
).join('');

test('an agent that knows the beginning of a description from its first prompt has to read the rest before it writes', async () => {
  const task = withDescription(`<ul>${STEPS}</ul>`);
  const agent = await newAgent(randomUUID());
  const words = writtenText(task.message);
  // The third limit cuts inside a link, just before its label "page 30".
  for (const limit of [1500, 2000, words.indexOf('page 30')]) {
    const shown = JSON.parse(promptData(words, limit)) as string;
    await expect(agent.write(shown.replace('Step', 'First step'))).rejects.toThrow(
      'The text goes on where you wrote "...". Read it with get_task, and retry.',
    );
  }
  const { description } = await agent.read();
  await agent.write(description.replace('Step', 'First step'));
  expect(task.message).toBe(`<ul>${STEPS.replace('Step', 'First step')}</ul>`);
  // Nothing is unread now, so these dots are plain words and bring back no old steps.
  await agent.write('First step 0: open the page...');
  expect(task.message).not.toContain('go on');
});

test('a wiki page that an agent replaces keeps its end if the agent could not read it', async () => {
  const page = withPage(LINES);
  const { call } = await newAgent(randomUUID());
  const replace = (content: string) => call('update_wiki_page', { page_id: 1, content });
  const read = async () => ((await call('get_wiki_page', { page_id: 1 })) as { content: string }).content;
  const beginning = await read();
  await expect(replace(beginning)).rejects.toThrow('over the agent wiki page limit');
  table.settings.set({ agentWikiPageLimit: 200_000 });
  // Needs no new read: the failed save left the hash of the old text among the known ones.
  await replace(beginning);
  expect(page.content).toContain('<p>Line <b>1999</b></p>');
});

test('an agent that has read a text can remove its pictures, and is told so', async () => {
  const text = '<p>Top</p><p><img src="/a.png" alt="A"></p><div class="wkd-mermaid" data-src="b"></div>';
  const task = withDescription(text);
  const [writer, reader] = [await newAgent(randomUUID()), await newAgent(randomUUID())];
  // The writer has read nothing, so the pictures it cannot know of are put back. Its own first
  // save does not end that, hence the second word.
  for (const word of ['New', 'Newer']) await writer.write(word);
  expect(task.message).toBe(text.replace('Top', 'Newer'));
  const { description } = await reader.read();
  expect(await reader.write('Text')).toMatchObject({ note: 'Removed: 2 pictures.' });
  // This description was read before the pictures were removed. Writing it again restores the
  // image, but not the diagram, which the note counts as left out.
  expect(await reader.write(description)).toMatchObject({ note: 'Not in this text, so left out: 1 picture.' });
  expect(task.message).toBe('<p>Newer</p><p><img src="/a.png" alt="A" /></p>');
});
