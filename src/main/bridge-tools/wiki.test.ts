import { expect, test } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

const API = '/wiki/docs/api';
const READ = `GET ${API}/doc/1`;
const SPACES = `GET ${API}/spaces`;
/**
 * Takes space 1 away from its project, so that findOrCreateSpace finds nothing for project 11 and
 * has to create a space.
 */
const withoutSpace = (server: StandIn) => void (server.world.wiki.spaces.need(1).project_id = null);
/**
 * Puts HTML straight into the stored page, past the tools, so a row can start from text that no
 * agent has read or written.
 */
const withText = (content: string) => (server: StandIn) => void (server.world.wiki.pages.need(1).content = content);
/**
 * The 404 is what sends appendSection to its second way, reading the page and saving it whole.
 */
const cannotAppend = (server: StandIn) => server.fail({ path: `${API}/doc-append/*` }, { status: 404, error: 'Not found.' });
/**
 * Called without an argument, it gives a successful answer that has no page, which readPage must
 * report as not found. Appending is blocked as well, which makes no difference to the rows that
 * only read.
 */
const docIs = (doc?: object) => (server: StandIn) => {
  cannotAppend(server);
  server.reply({ path: `${API}/doc/1` }, 200, { success: true, doc });
};
/**
 * Tools pass this value on without parsing it, so it need not be a date. The server refuses both
 * saves that carry it, which is how these rows reach the conflict error.
 */
const modified = 'an hour ago';
const TOLD = '<p>Tell <span class="wkd-mention user" data-user="8">@Bo Ray</span></p>';

/**
 * Rows must not see each other's changes: both rows that create a page expect it to get id 2. In
 * `sent`, the order of requests counts too, so a row also fixes that a page is created, then
 * filled, then linked to the task and last to the project. Where `sent` is empty, the call has to
 * be refused before anything reaches the server.
 */
const cases: ToolCall[] = [
  ['list_wiki_spaces', {}, { sent: [SPACES], answer: [{ id: 1, name: 'Alpha', project_id: 11 }] }],
  [
    'list_wiki_spaces',
    { project_id: 'p-beta' },
    { sent: ['GET /scrum/api/projects/resolve?uniq_id=p-beta', SPACES], answer: [] },
  ],
  [
    'search_wiki',
    { query: 'signing', space_id: 1 },
    { sent: [`GET ${API}/search?q=signing&space_id=1`], answer: [{ id: 1, title: 'How signing in works', relevance: 2 }] },
  ],
  [
    'get_wiki_page',
    { page_id: 1 },
    { sent: [READ], answer: { id: 1, space_id: 1, content: '## a\n\n**b**' } },
    withText('<h2>a</h2><b>b</b>'),
  ],
  [
    'get_wiki_page',
    { page_id: 1 },
    { sent: [READ], answer: { truncated: true, full_length: 25_000, limit: 20_000, content: 'x'.repeat(20_000) } },
    withText('x'.repeat(25_000)),
  ],
  ['get_wiki_page', { page_id: 1 }, { sent: [READ], error: 'Wiki page 1 was not found.' }, docIs()],
  ['get_wiki_page', { page_id: 99 }, { sent: [`GET ${API}/doc/99`], error: 'not_found' }],
  [
    'list_task_wiki_pages',
    { task_id: '4' },
    {
      sent: [`GET ${API}/wiki-for-target?target_type=task&target_id=4`],
      answer: [{ id: 1, title: 'How signing in works', space_id: 1, space: 'Alpha', url: '/wiki/docs#/doc/1' }],
    },
  ],
  [
    'list_project_wiki_pages',
    { project_id: '11' },
    { sent: [`GET ${API}/wiki-for-target?target_type=project&target_id=11`], answer: [] },
  ],
  [
    'create_wiki_page',
    { title: 'T', content: '# a', project_id: '11', task_id: '4', parent_id: 1 },
    {
      sent: [
        SPACES,
        `POST ${API}/doc-create {"space_id":1,"title":"T","parent_id":1}`,
        `POST ${API}/doc-save/2 {"title":"T","content":"<h1>a</h1>"}`,
        `POST ${API}/link-task {"document_id":2,"task_id":4}`,
        `POST ${API}/link {"document_id":2,"target_type":"project","target_id":11}`,
      ],
      answer: { id: 2, title: 'T', space_id: 1, linked_task_id: 4, linked_project_id: 11 },
    },
  ],
  [
    'create_wiki_page',
    {
      title: 'T',
      content: '<details><summary>**a**</summary>\nb\n</details>\n<tabs>\n<tab title="c">\nd\n</tab>\n</tabs>',
      space_id: 1,
    },
    {
      sent: [
        expect.any(String) as string,
        `POST ${API}/doc-save/2 ${JSON.stringify({
          title: 'T',
          content:
            '<details data-open="0">\n<summary><strong>a</strong></summary>\n<p>b</p>\n</details>\n<div class="wkd-tabs">\n<div class="wkd-tab" data-title="c">\n<p>d</p>\n</div>\n</div>',
        })}`,
      ],
    },
  ],
  ...['create_wiki_page', 'update_wiki_page', 'create_handoff'].map((tool): ToolCall => {
    // There is one start tag and one end tag of <details>, so a check that only counted them would
    // pass this text. It has to notice that the end tag comes first and that a </tab> cannot close
    // the open <details>.
    const text = '</details>\n<details>\n<summary>a</summary>\nb\n</tab>';
    // One set of inputs serves three tools, each of which takes the fields it knows. The faulty
    // text is given as `content` for the page tools and as `summary` for the handoff.
    const inputs = { title: 'T', space_id: 1, content: text, page_id: 1, task_id: '4', state: 'done', summary: text };
    const error = 'A <details>, <tabs> or <tab> has no end tag. Write it in a line of its own, and retry.';
    // Reading before the refusal is allowed, so the row only demands that no POST is among the
    // requests.
    return [tool, inputs, { sent: expect.not.arrayContaining([expect.stringMatching(/^POST/)]) as string[], error }];
  }),
  [
    'create_wiki_page',
    { title: 'T', content: 'a', task_id: '4' },
    { sent: [], error: 'Give space_id or project_id, so the page lands in the right wiki space.' },
  ],
  [
    'create_wiki_page',
    { title: 'T', content: 'a', project_id: '11' },
    {
      sent: [SPACES],
      error:
        'This project has no wiki space and you cannot create one. Pass space_id for one of: 1 One, 2 Two; or ask an admin to create a space for the project.',
    },
    server => {
      // One space has a name and the other only a title, so that the hint shows both forms: "1
      // One, 2 Two". Neither belongs to a project, so project 11 matches none.
      const spaces = [
        { id: 1, name: 'One' },
        { id: 2, title: 'Two' },
      ];
      // With `manageSpaces` true, the same list would lead to a POST to /spaces/save instead of
      // the error.
      server.reply({ path: `${API}/spaces` }, 200, { success: true, spaces, permissions: { manageSpaces: false } });
    },
  ],
  [
    'update_wiki_page',
    { page_id: 1, title: 'T', content: 'Tell @Bo Ray', base_modified: modified },
    {
      sent: [READ, `POST ${API}/doc-save/1 ${JSON.stringify({ title: 'T', content: TOLD, base_modified: modified })}`],
      error:
        'The page changed since you read it. Read it again with get_wiki_page, merge your change and retry with the new modified value.',
    },
    withText(TOLD.replace('Tell', 'Ask')),
  ],
  [
    'update_wiki_page',
    { page_id: 1, title: 'T', append: 'a' },
    {
      sent: [`POST ${API}/doc-save/1 {"title":"T"}`, `POST ${API}/doc-append/1 {"content":"<p>a</p>"}`],
      answer: { id: 1, updated: ['title', 'append'] },
    },
  ],
  // An agent can add to text that it could not read, but not replace it.
  [
    'update_wiki_page',
    { page_id: 1, content: 'short' },
    {
      sent: [READ],
      error: expect.stringMatching(/^This page is 25000 characters, over the agent wiki page limit of 20000, /) as string,
    },
    withText('x'.repeat(25_000)),
  ],
  // Who has not read a page removes no diagram.
  [
    'update_wiki_page',
    { page_id: 1, content: '## New' },
    { sent: [READ, `POST ${API}/doc-save/1 ${JSON.stringify({ content: '<h2>New</h2><div class="wkd-mermaid"></div>' })}`] },
    withText('<p>a</p><div class="wkd-mermaid"></div><ul><li><input type="checkbox"> b</li></ul>'),
  ],
  ['update_wiki_page', { page_id: 1, append: 'a' }, { sent: [expect.any(String)] as string[] }, withText('x'.repeat(25_000))],
  ['update_wiki_page', { page_id: 1 }, { sent: [], error: 'Give title, content or append.' }],
  ['update_wiki_page', { page_id: 1, content: 'a', append: 'b' }, { sent: [], error: 'Give content or append, not both.' }],
  [
    'update_wiki_page',
    { page_id: 1, title: 'T', content: ' \n' },
    { sent: [], error: 'Content cannot be empty: it would wipe the page. Pass the full new text, or use append.' },
  ],
  [
    'update_wiki_page',
    { page_id: 1, append: 'a'.repeat(199_994) },
    {
      sent: [],
      error: 'The text to append is too long (200001 characters of HTML, at most 200000). Split it into smaller updates.',
    },
  ],
  // v4 production cannot append. So the page is read and saved, unless it could lose text.
  [
    'update_wiki_page',
    { page_id: 1, append: 'b' },
    {
      sent: [
        `POST ${API}/doc-append/1 {"content":"<p>b</p>"}`,
        READ,
        `POST ${API}/doc-save/1 {"content":"<p>a</p>\\n<p>b</p>","base_modified":"${modified}"}`,
      ],
      error: expect.stringMatching(/^The page changed since you read it\. /) as string,
    },
    docIs({ id: 1, content: '<p>a</p>', content_text: 'a', modified }),
  ],
  [
    'update_wiki_page',
    { page_id: 1, append: 'b' },
    {
      sent: [expect.any(String), READ] as string[],
      error: 'Nothing was added: the server gives no editable text of this page, so a save would replace it.',
    },
    docIs({ id: 1, content: '', content_text: 'a', modified }),
  ],
  [
    'update_wiki_page',
    { page_id: 1, append: 'b' },
    { sent: [expect.any(String), READ] as string[], error: 'Wiki page 1 was not found.' },
    docIs(),
  ],
  [
    'link_wiki_page',
    { page_id: 1, project_id: '11' },
    {
      sent: [`POST ${API}/link {"document_id":1,"target_type":"project","target_id":11}`],
      answer: { page_id: 1, linked_project_id: 11 },
    },
  ],
  ['link_wiki_page', { page_id: 1 }, { sent: [], error: 'Give task_id, project_id or both.' }],
];

testCalls(cases);

test('a project without a space gets one if the user may create it', async () => {
  const { sent, answer } = await table.run('create_wiki_page', { title: 'T', content: 'a', project_id: '11' }, withoutSpace);
  // Looks for this one request only, since those that create, fill and link the page are sent as
  // well. The project's name appears twice, as the name of the space and within its description.
  expect(sent).toContain(
    `POST ${API}/spaces/save {"name":"Alpha","project_id":11,"description":"Shared docs for Alpha: specs, screens, decisions and how-tos."}`,
  );
  // Space 1 still exists without its project, so the new space gets id 2, and the page has to land
  // there.
  expect(answer).toMatchObject({ space_id: 2 });
});

test('a new page limit holds from the next call', async () => {
  const length = async () => {
    // Plain letters stay the same when converted to Markdown, so the length of the answer shows
    // the cut and nothing else.
    const { answer } = await table.run('get_wiki_page', { page_id: 1 }, withText('x'.repeat(6000)));
    return (answer as { content: string }).content.length;
  };
  // Set between calls on the same table, without a restart, because the tools ask for the limit
  // anew in each call.
  table.settings.set({ agentWikiPageLimit: 5000 });
  expect(await length()).toBe(5000);
  // The text is now exactly as long as the limit and comes back whole, since only longer text is
  // cut.
  table.settings.set({ agentWikiPageLimit: 6000 });
  expect(await length()).toBe(6000);
});
