/*
 * Tests the wiki over HTTP: pages and their versions, links, rights, the explorer, comments,
 * action items, reviews and watches. Most tests use the shared desktop server with its three
 * clients, which is reset before each test, so page 1 in the book Alpha is a fixed starting point.
 * A test usually acts as one person and reads the effect as another, because notices, rights and
 * favourites depend on who asks. The last two tests start servers of their own and have to close
 * them.
 */
import { describe, expect, test } from 'vitest';
import { signIn, type Client } from './client.js';
import type {
  ActionItem,
  Attachment,
  LinkedDoc,
  Notice,
  Revision,
  ReviewEvent,
  SearchHit,
  WikiComment,
  WikiDoc,
  WikiLink,
  WikiNode,
} from './records.js';
import { startStandIn } from './stand-in.js';
import { ann, bo, cy, server } from './test-server.js';

const API = '/wiki/docs/api';

const doc = async (id: number, client = ann) => (await client.get<{ doc: WikiDoc; links: WikiLink[] }>(`${API}/doc/${id}`)).data;
/**
 * Makes a page at the top of book 1 unless the fields say otherwise, and returns just its id, so a
 * test has to read the page to learn more.
 */
const create = async (fields: object = {}) =>
  (await ann.post<{ id: number }>(`${API}/doc-create`, { space_id: 1, title: 'New', ...fields })).data.id;
/**
 * Reduces notices to type and summary, newest first, so that tests can compare them without ids
 * and times.
 */
const notices = async (client: Client) =>
  (await client.get<{ items: Notice[] }>(`${API}/notifications?limit=30`)).data.items.map(({ type, summary }) => [type, summary]);

describe('pages', () => {
  test('the page of task 4 comes with its link and its picture', async () => {
    const { doc: page, links } = await doc(1);
    expect(page).toMatchObject({ title: 'How signing in works', pub_state: 'published', review_state: '', author: 'Bo Ray' });
    // The text has no markup and its entities are decoded, so the sign stands here as a plain <
    // and not as &lt;.
    expect(page.content_text).toContain('session.started < account.passwordChanged');
    expect(links).toMatchObject([{ target_type: 'task', target_id: 4, case_no: 4, closed: false, status: 'Doing' }]);
    const { data } = await ann.get<{ attachments: Attachment[] }>(`${API}/attachments/1`);
    const [file] = data.attachments;
    const response = await fetch(server.url + file?.url, { headers: ann.headers });
    const bytes = Buffer.from(await response.arrayBuffer());
    expect([response.headers.get('content-type'), bytes.length]).toEqual(['image/png', file?.file_size]);
    // A PNG file starts with one byte that is not text, followed by the letters PNG, hence the
    // range from 1 up to 4.
    expect(bytes.subarray(1, 4).toString()).toBe('PNG');
  });

  test('a save that is based on an older text is refused, even when the clock is stopped', async () => {
    // With a stopped clock both saves happen at the same instant. A page's time still moves on by
    // at least one millisecond per change, so after the first save base_modified is out of date
    // and the second save gets a 409.
    server.clock({ freeze: true });
    const id = await create();
    expect((await doc(id)).doc).toMatchObject({ pub_state: 'draft', content: '', author: 'Ann Lee' });
    const base_modified = (await doc(id)).doc.modified;
    const save = (body: object) => bo.post(`${API}/doc-save/${id}`, body);
    expect((await save({ content: 'one', base_modified })).status).toBe(200);
    expect(await save({ content: 'two', base_modified })).toMatchObject({ status: 409, error: 'conflict' });
    expect((await doc(id)).doc).toMatchObject({ title: 'New', content: 'one', editor: 'Bo Ray' });
    // Without base_modified there is no check for a conflict, and a save with only a title leaves
    // the content alone.
    await save({ title: 'Newer' });
    expect((await doc(id)).doc).toMatchObject({ title: 'Newer', content: 'one' });
  });

  test('an older version is read and restored as a new one', async () => {
    const id = await create();
    await ann.post(`${API}/doc-save/${id}`, { content: '<script>alert(1)</script>' });
    await ann.post(`${API}/doc-append/${id}`, { content: '<p>more</p>' });
    // The content comes back exactly as it was sent, and appended text is joined to it with a line
    // break.
    expect((await doc(id)).doc.content).toBe('<script>alert(1)</script>\n<p>more</p>');
    const versions = async () => (await ann.get<{ revisions: Revision[] }>(`${API}/revisions/${id}`)).data.revisions;
    // Versions are listed newest first, so the last one is version 1. It holds the text of the
    // first save, since creating a page adds no version.
    const first = (await versions()).at(-1)?.id;
    const old = await ann.get(`${API}/revision-content/${first}`);
    expect(old.data).toMatchObject({ revision: { title: 'New', content: '<script>alert(1)</script>' } });
    await ann.post(`${API}/revision-restore/${first}`);
    // Restoring does not rewind the history: version 3 is added with the text of version 1, and
    // version 2 stays readable.
    expect((await versions()).map(version => [version.revision_no, version.note])).toEqual([
      [3, 'Restored version 1'],
      [2, ''],
      [1, ''],
    ]);
    expect((await doc(id)).doc.content).toBe('<script>alert(1)</script>');
  });

  test('a page accepts 200,000 characters at a time, where an emoji counts as one', async () => {
    server.grow('wikiPage', 200_000);
    // If the page is missing, the id of 0 leaves content undefined, and the next check fails
    // instead of the destructuring.
    const { id, content } = server.world.wiki.pages.find(page => page.title === '200000 characters') ?? { id: 0 };
    expect([content?.length, (await doc(id)).doc.content.length]).toEqual([200_000, 200_000]);
    // An emoji takes two units in a JavaScript string, so the first text has a length of 400,000
    // and still passes. One more emoji is refused. The limit holds for each call and not for the
    // page, which already has 200,000 characters.
    const sizes = ['😀'.repeat(200_000), '😀'.repeat(200_001)];
    const statuses = [];
    for (const text of sizes) statuses.push((await ann.post(`${API}/doc-append/${id}`, { content: text })).status);
    expect(statuses).toEqual([200, 400]);
  });

  test('pages link to each other, and quote parts of each other', async () => {
    const id = await create();
    // The section has paragraphs of its own, to show that an excerpt is everything between its
    // tags, without the section tag itself.
    const content = `<p><a data-docref="1">Sign-in</a></p><section data-excerpt="rule"><p>One</p><p>two</p></section>`;
    await ann.post(`${API}/doc-save/${id}`, { content });
    expect((await ann.get(`${API}/backlinks/1`)).data).toMatchObject({ backlinks: [{ id, title: 'New', space: 'Alpha' }] });
    expect((await ann.get(`${API}/excerpt/${id}?name=rule`)).data).toMatchObject({ content: '<p>One</p><p>two</p>' });
    expect((await ann.get(`${API}/excerpt/${id}?name=other`)).status).toBe(404);
    expect((await ann.get(`${API}/page-content/${id}`)).data).toMatchObject({ title: 'New', icon: '', content });
  });

  test('links to tasks and projects are found from both sides', async () => {
    const id = await create();
    const linked = async (query: string) => {
      const { data } = await ann.get<{ documents: LinkedDoc[] }>(`${API}/wiki-for-target?${query}`);
      return data.documents.map(page => [page.id, page.target_ids]);
    };
    // Task 6 is linked twice but appears once below, and the targets keep the order in which they
    // were first linked.
    for (const task_id of [6, 4, 6]) await ann.post(`${API}/link-task`, { document_id: id, task_id });
    await ann.post(`${API}/link`, { document_id: id, target_type: 'project', target_id: 11 });
    // The query selects pages that are linked to task 6 or 7, yet the answer gives all tasks of a
    // page found, so 4 is there too. The %2C is an encoded comma.
    expect(await linked('target_type=task&target_ids=6%2C7')).toEqual([[id, [6, 4]]]);
    expect(await linked('target_type=task&target_id=4')).toEqual([
      [1, [4]],
      [id, [6, 4]],
    ]);
    expect(await linked('target_type=project&target_id=11')).toEqual([[id, [11]]]);
    await ann.post(`${API}/unlink`, { document_id: id, target_type: 'task', target_id: 4 });
    // Deleting task 6 removes its link from the page, and task 4 was unlinked just before, so only
    // the project is left.
    await ann.post('/scrum/api/tasks/bulk-delete', { task_ids: [6] });
    expect((await doc(id)).links).toMatchObject([{ target_type: 'project', title: 'Alpha', case_no: null }]);
    // Builds the numbers 1 to 21, which is more than one request may ask for.
    const many = Array.from({ length: 21 }, (_, at) => at + 1).join('%2C');
    expect((await ann.get(`${API}/wiki-for-target?target_type=task&target_ids=${many}`)).status).toBe(400);
  });

  test('the project of a book decides who may read and write', async () => {
    // A null project makes a book that belongs to no project. Ann may create one, and Bo gets a
    // 403 below.
    const space = (name: string, project_id: number | null, client = ann) =>
      client.post<{ id: number }>(`${API}/spaces/save`, { name, project_id, description: '' });
    const closed = await create({ space_id: (await space('Beta', 12)).data.id });
    const company = await create({ space_id: (await space('Company', null)).data.id });
    expect((await space('Own', null, bo)).status).toBe(403);
    const read = async (id: number, client: Client) => (await client.get(`${API}/doc/${id}`)).error;
    // An empty error means that the page was read. Bo can open the book without a project, and Cy
    // can open neither of the two.
    expect([await read(closed, cy), await read(company, cy), await read(company, bo)]).toEqual(['forbidden', 'forbidden', '']);
    // A page that does not exist is told apart from one that the person may not see: not_found
    // here, forbidden above.
    expect(await ann.get(`${API}/doc/99`)).toMatchObject({ status: 404, error: 'not_found' });
    // The caps tell a client what to offer, and the server enforces them as well: the save on the
    // next line is refused.
    expect((await doc(1, cy)).doc.caps).toEqual({ edit: false, comment: true });
    expect((await cy.post(`${API}/doc-save/1`, { content: 'x' })).status).toBe(403);
    const books = async (client: Client) =>
      (await client.get<{ nodes: WikiNode[] }>(`${API}/explorer/roots`)).data.nodes.map(node => node.title);
    expect([await books(bo), await books(cy)]).toEqual([['Alpha', 'Beta', 'Company'], ['Alpha']]);
  });
});

describe('the explorer', () => {
  const nodes = async (path: string) => (await ann.get<{ nodes: WikiNode[] }>(`${API}/explorer/${path}`)).data.nodes;

  test('goes from a book down to a page, and back up', async () => {
    const below = await create({ title: 'Below', parent_id: 1 });
    const [book] = await nodes('roots');
    // Only direct children count. The book has page 1 and the new page lies below that, so the
    // count is 1 and not 2.
    expect(book).toMatchObject({ type: 'book', title: 'Alpha', has_children: true, child_count: 1 });
    expect(await nodes(`children?key=${book?.key}`)).toMatchObject([{ key: 'page:1', child_count: 1 }]);
    // The path lists what contains the page, from the book down, and leaves out the page itself.
    expect((await nodes(`path?key=page:${below}`)).map(node => node.key)).toEqual([book?.key, 'page:1']);
    expect((await ann.get(`${API}/explorer/children?key=page:99`)).status).toBe(404);
  });

  test('remembers favourites and the latest visits of each person', async () => {
    const id = await create();
    await ann.post(`${API}/explorer/favourite`, { key: 'page:1', on: true });
    // Page 1 is visited again after the new page. It moves to the front of the recent list and is
    // not listed twice.
    for (const key of ['page:1', `page:${id}`, 'page:1']) await ann.post(`${API}/explorer/visit`, { key });
    expect(await nodes('favourites')).toMatchObject([{ key: 'page:1', flags: { favourite: true } }]);
    expect((await nodes('recent?limit=15')).map(node => node.id)).toEqual([1, id]);
    expect((await bo.get(`${API}/explorer/recent?limit=15`)).data).toMatchObject({ nodes: [] });
    await ann.post(`${API}/explorer/favourite`, { key: 'page:1', on: false });
    expect(await nodes('favourites')).toEqual([]);
  });

  // The columns are the words, the hits of the explorer, and the relevance of the hits of the page
  // search. A match in the title counts 2 and one in the text 1. The page search does not return
  // books, so "alpha" gives it nothing although the explorer finds the book.
  test.each([
    ['SIGNING works', [['page:1', 'title']], [2]],
    ['30 days', [['page:1', 'content']], [1]],
    ['alpha', [['book:1', 'title']], []],
    // The name of a tag is not part of the text.
    ['data-lang', [], []],
  ])('finds %s', async (words, hits, relevance) => {
    const q = encodeURIComponent(words);
    const found = await ann.get<{ hits: { node: WikiNode; match: string }[] }>(`${API}/explorer/search?q=${q}&limit=50`);
    expect(found.data.hits.map(hit => [hit.node.key, hit.match])).toEqual(hits);
    const { data } = await ann.get<{ results: SearchHit[] }>(`${API}/search?q=${q}`);
    expect(data.results.map(hit => hit.relevance)).toEqual(relevance);
  });
});

describe('working together', () => {
  const mention = '<span class="wkd-mention user" data-user="8">@Bo Ray</span> please look';

  test('a comment notifies the people it mentions, every time', async () => {
    for (let times = 0; times < 2; times += 1) await ann.post(`${API}/comments/1/add`, { body: mention });
    await ann.post(`${API}/comments/1/add`, { body: 'Thanks, @Bo Ray' });
    expect(await notices(bo)).toEqual([
      ['mention', 'You are mentioned in "How signing in works"'],
      ['mention', 'You are mentioned in "How signing in works"'],
    ]);
    const unread = async () =>
      (await bo.get<{ items: Notice[] }>(`${API}/notifications?limit=30`)).data.items.filter(notice => !notice.is_read);
    const [latest] = await unread();
    // A notice belongs to its reader: for Ann, Bo's notice does not exist, hence 404 and not 403.
    expect((await ann.post(`${API}/notifications/read`, { id: latest?.id })).status).toBe(404);
    await bo.post(`${API}/notifications/read`, { id: latest?.id });
    expect(await unread()).toHaveLength(1);
  });

  test('comments are resolved, and get reactions that are counted by person', async () => {
    await ann.post(`${API}/comments/1/add`, { body: 'Why 30 days?' });
    const comments = async (client: Client) => (await client.get<{ comments: WikiComment[] }>(`${API}/comments/1`)).data.comments;
    const id = (await comments(ann))[0]?.id;
    // The same call adds a reaction and takes it back. Bo's first call brings the count to 2, and
    // his second returns it to 1 with mine false, as Ann's is still there.
    const react = (client: Client) => client.post(`${API}/comment-reaction/${id}`, { emoji: '👍' });
    await react(ann);
    expect((await react(bo)).data).toMatchObject({ reactions: [{ emoji: '👍', count: 2, mine: true }] });
    await react(bo);
    expect(await comments(bo)).toMatchObject([{ author: 'Ann Lee', reactions: [{ count: 1, mine: false }], is_resolved: false }]);
    const flip = async () => (await bo.post<{ is_resolved: boolean }>(`${API}/comment-resolve/${id}`)).data.is_resolved;
    // The calls run one after the other, because each await in the list finishes before the next
    // starts. The first resolves the comment and the second opens it again.
    expect([await flip(), await flip()]).toEqual([true, false]);
  });

  test('an action item is listed for its assignee until it is done', async () => {
    const add = (fields: object) =>
      ann.post<{ item: { id: number } }>(`${API}/action-items/save`, { document_id: 1, text: 'Ask support', ...fields });
    // No assignee and no date, as screens and as tools send them.
    await add({ assignee_id: null, due_date: null });
    // Empty strings have to mean the same as null. Both items are read back with a null
    // assignee_id and an empty due_date.
    await add({ assignee_id: '', due_date: '' });
    const { item } = (await add({ assignee_id: 8, due_date: '2026-05-10' })).data;
    const items = (await ann.get<{ items: ActionItem[] }>(`${API}/action-items/1`)).data.items;
    expect(items.map(({ assignee, assignee_id, due_date }) => [assignee, assignee_id, due_date])).toEqual([
      ['', null, ''],
      ['', null, ''],
      ['Bo Ray', 8, '2026-05-10'],
    ]);
    const work = async () =>
      (await bo.get<{ actions: { id: number }[] }>(`${API}/my-work`)).data.actions.map(action => action.id);
    // Bo has one piece of work, since the two items without an assignee are nobody's. Being given
    // an item by somebody else also brings him a notice.
    expect([await work(), (await notices(bo))[0]?.[0]]).toEqual([[item.id], 'action_item']);
    expect((await bo.post(`${API}/action-items/toggle/${item.id}`)).data).toMatchObject({ is_done: true });
    expect(await work()).toEqual([]);
    // Unlike my-work, this list keeps items that are done.
    const own = await bo.get(`${API}/my-action-items?scope=mine`);
    expect(own.data).toMatchObject({ items: [{ id: item.id, doc_title: 'How signing in works', is_done: true }] });
    await bo.post(`${API}/action-items/delete/${item.id}`);
    expect((await ann.get<{ items: [] }>(`${API}/action-items/1`)).data.items).toHaveLength(2);
  });

  test('a review goes to one person, who alone decides', async () => {
    const decide = (client: Client, action: string) => client.post(`${API}/review/1/decide`, { action, note: 'Fine' });
    const submit = () => ann.post(`${API}/review/1/submit`, { reviewer_id: 8, note: 'Is step 2 right?' });
    // Nothing has been submitted yet, so there is nothing to decide. The 409 is about the state of
    // the page; the 403 further down is about the person.
    expect((await decide(bo, 'approve')).status).toBe(409);
    await submit();
    // While a review is open, a second one cannot be requested.
    expect((await submit()).status).toBe(409);
    const state = { review_state: 'in_review', review: { reviewer: 'Bo Ray', is_reviewer: true, note: 'Is step 2 right?' } };
    expect((await doc(1, bo)).doc).toMatchObject(state);
    expect((await bo.get(`${API}/my-work`)).data).toMatchObject({ reviews: [{ id: 1, space: 'Alpha' }] });
    // Ann asked for the review and still cannot decide it, because only the chosen reviewer can.
    expect((await decide(ann, 'approve')).status).toBe(403);
    await decide(bo, 'request_changes');
    // A request for changes ends the round, so the page can be submitted again, and the events
    // keep both rounds.
    await submit();
    await decide(bo, 'approve');
    // The note is now the one from the decision, no longer the question. Ann reads the page here,
    // so is_reviewer is false.
    expect((await doc(1)).doc).toMatchObject({ review_state: 'approved', review: { is_reviewer: false, note: 'Fine' } });
    const { data } = await ann.get<{ events: ReviewEvent[] }>(`${API}/review/1/events`);
    expect(data.events.map(event => event.action)).toEqual(['submit', 'request_changes', 'submit', 'approve']);
    // Each decision notifies the person who submitted the page, and the latest comes first.
    expect((await notices(ann)).map(([type]) => type)).toEqual(['review', 'changes_requested']);
  });

  // The last two columns are the notices that Bo gets for an edit of page 1 and for an edit of the
  // page below it. Watching just the page leaves the lower one out, so its row has 1 and 0.
  test.each([
    ['page', 'a page', 1, 0],
    ['subtree', 'a page with all below it', 1, 1],
    ['space', 'the whole book', 1, 1],
  ])('%s watches %s', async (scope, _what, own, below) => {
    const child = await create({ parent_id: 1 });
    const { data } = await bo.post(`${API}/watch/1`, { scope, on: true, frequency: 'daily' });
    expect(data).toMatchObject({ watch: { page: scope === 'page' } });
    // Counts the difference, so notices from earlier edits do not matter. Ann does the editing
    // because nobody is notified of their own changes.
    const edit = async (id: number) => {
      const before = (await notices(bo)).length;
      await ann.post(`${API}/doc-save/${id}`, { content: 'x' });
      return (await notices(bo)).length - before;
    };
    expect([await edit(1), await edit(child)]).toEqual([own, below]);
    // Switching off names the same scope that was switched on, and the next edit must then bring
    // no notice.
    await bo.post(`${API}/watch/1`, { scope, on: false });
    expect(await edit(1)).toBe(0);
  });
});

test('the other server has the same page number with another text, and cannot add to a page', async () => {
  const v4 = await startStandIn({ kind: 'v4' });
  try {
    const far = await signIn(v4);
    expect(await far.post(`${API}/doc-append/1`, { content: 'x' })).toMatchObject({ status: 404, error: 'Not found.' });
    const page = (await doc(1, far)).doc;
    expect(page.title).toBe('How the map finds a van');
    // Since this server has no call for appending, text is added by saving the old content with
    // the new line after it. Sending base_modified lets the server refuse the save if somebody
    // else changed the page in between.
    const saved = await far.post(`${API}/doc-save/1`, { content: `${page.content}\nx`, base_modified: page.modified });
    expect(saved.status).toBe(200);
  } finally {
    // Closes the server even when a check above fails, so that it does not outlive the test.
    await v4.close();
  }
});

test('every page, task, file and excerpt that the sample books refer to exists', async () => {
  for (const kind of ['desktop', 'v4'] as const) {
    const demo = await startStandIn({ kind, sample: true });
    try {
      const client = await signIn(demo);
      const broken: string[] = [];
      // Collects failures instead of stopping at the first, so one run names every broken
      // reference with the page it is on.
      const check = async (title: string, path: string) => {
        const response = await fetch(demo.url + path, { headers: client.headers });
        // Reads the body to its end even though only the status matters, since an unread body can
        // keep its connection busy.
        await response.arrayBuffer();
        if (response.status !== 200) broken.push(`${title}: ${path}`);
      };
      for (const { id, title, content } of demo.world.wiki.pages) {
        await check(title, `${API}/explorer/path?key=page:${id}`);
        // Matches both data-doc and data-docref, so embedded and quoted pages are checked as well
        // as linked ones.
        for (const [, page] of content.matchAll(/data-doc(?:ref)?="(\d+)"/g)) await check(title, `${API}/doc/${page}`);
        for (const [, task] of content.matchAll(/data-task="(\d+)"/g)) await check(title, `/scrum/api/tasks/${task}/detail`);
        for (const [, file] of content.matchAll(/ src="([^"]+)"/g)) await check(title, file ?? '');
        // Finds an excerpt only where data-name directly follows data-doc. The name consists of
        // word characters, so it can go into the query without encoding.
        for (const [, page, name] of content.matchAll(/data-doc="(\d+)" data-name="(\w+)"/g)) {
          await check(title, `${API}/excerpt/${page}?name=${name}`);
        }
      }
      expect(broken).toEqual([]);
      const { data } = await client.get<{ items: Notice[] }>(`${API}/notifications?limit=30`);
      const times = data.items.map(notice => notice.created);
      // The times are ISO texts, which sort by date as plain strings. Both methods return copies,
      // so the original order is compared with a list sorted from new to old.
      expect(times).toEqual(times.toSorted().toReversed());
      expect((await client.get<{ reviews: unknown[] }>(`${API}/my-work`)).data.reviews).toHaveLength(1);
    } finally {
      await demo.close();
    }
  }
});
