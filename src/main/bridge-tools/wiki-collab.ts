// Tools for what people do with a wiki page: comments, action items, watches and reviews.
import { z } from 'zod';
import type { ToolClient } from './client.js';
import { day, text, whole } from './inputs.js';
import { inlineLines, plainLine } from './texts/new-wiki-text.js';
import { htmlToMarkdown } from './texts/page-markdown.js';
import { mentionChip, resolvePerson, type Person } from './people.js';
import { tool } from './tool.js';
import { actionItems, readWikiRows, setActionItemDone, writeWiki } from './wiki-pages.js';

/**
 * Measured on the Markdown that the agent writes. The HTML that is sent can be longer, through
 * mentions, tags and escapes.
 */
const COMMENT_MAX = 5000;
const ITEM_MAX = 500;
const NOTE_MAX = 2000;
const SEARCH_MAX = 120;

/**
 * One schema for the ids of pages, comments, items and people. Callbacks below that unpack a row's
 * own `id` hide it.
 */
const id = whole();
/**
 * May be left out or empty; both review tools then send an empty string.
 */
const note = text(0, NOTE_MAX).optional();

interface CommentRow {
  id: number;
  author?: string;
  created?: string;
  is_resolved?: unknown;
  anchor_text?: string | null;
  body?: string | null;
}

/**
 * Mentions come first, in the order of the ids, then the text, with a space between. `inlineLines`
 * escapes what is not Markdown: `**a** <b>` becomes `<strong>a</strong> &lt;b&gt;`, so an agent's
 * text cannot add tags. Without people only the text is left.
 */
const commentHtml = (body: string, people: Person[]) => [...people.map(mentionChip), inlineLines(body)].join(' ');

/** The wiki can only flip an item, so its state is read first. Returns the last state that the server reported. */
const setItemDone = (client: ToolClient, pageId: number, itemId: number, done: boolean): Promise<boolean> =>
  client.inTurn(`action item ${itemId}`, async () => {
    // The read belongs in the same turn as the flip. If two calls both read "open" and then both
    // flipped, the second would undo the first.
    const item = (await actionItems(client, pageId)).find(row => Number(row.id) === itemId);
    // Fails before anything is written, so the call can be repeated with another id.
    if (!item) throw new Error(`Action item ${itemId} is not on page ${pageId}. List them with list_wiki_action_items.`);
    // An item that already has the wanted state is left alone, since a flip would reverse it.
    // Otherwise the result is what the server reported, which can differ from `done`.
    return Boolean(item.is_done) === done ? done : setActionItemDone(client, itemId, done);
  });

export const wikiCollabTools = [
  tool({
    name: 'find_wiki_people',
    description:
      'Find company members by name or email, for mentions, action item assignees and reviewers. Returns user id and name.',
    input: { query: text(0, SEARCH_MAX) },
    async run({ query }, client) {
      // An empty query is allowed and lists people without a filter.
      const users = await readWikiRows<Person>(client, '/mention', 'users', { q: query });
      return users.map(({ id, name }) => ({ id, name }));
    },
  }),
  tool({
    name: 'list_wiki_comments',
    description:
      'Read the comments on a wiki page: author, time, text, whether resolved, and the quoted text of inline comments.',
    input: { page_id: id },
    async run({ page_id }, client) {
      const comments = await readWikiRows<CommentRow>(client, `/comments/${page_id}`, 'comments');
      // An empty or null `anchor_text` becomes undefined, which JSON leaves out, so only inline
      // comments show a quote.
      return comments.map(({ id, author, created, is_resolved, anchor_text, body }) => ({
        id,
        author,
        created,
        resolved: Boolean(is_resolved),
        quote: anchor_text || undefined,
        text: htmlToMarkdown(body ?? ''),
      }));
    },
  }),
  tool({
    name: 'add_wiki_comment',
    description:
      'Comment on a wiki page. Pass mention_user_ids to @mention people: each one gets an email and a notification now. Text is plain with inline Markdown (bold, italic, code, links).',
    input: { page_id: id, body: text(1, COMMENT_MAX), mention_user_ids: z.array(id).max(10).optional() },
    async run({ page_id, body, mention_user_ids = [] }, client) {
      // A repeated id would mean a second lookup and a second mention: [9, 9, 8] becomes [9, 8],
      // in the order given.
      const mentioned = [...new Set(mention_user_ids)];
      // Everybody is looked up before the comment is posted. One unknown id rejects the whole call
      // with nothing written, so a repeat does not leave the comment twice.
      const people = await Promise.all(mentioned.map(user => resolvePerson(client, String(user))));
      await writeWiki(client, `/comments/${page_id}/add`, { body: commentHtml(body, people) });
      return { page_id, mentioned };
    },
  }),
  tool({
    name: 'resolve_wiki_comment',
    description: 'Resolve a wiki page comment once it is answered, or reopen a resolved one (the call switches it).',
    input: { comment_id: id },
    async run({ comment_id }, client) {
      // The request has no wanted state, it only switches. So the answer's `is_resolved` tells
      // which way it went, and a second call for the same comment turns it back.
      const { is_resolved } = await writeWiki<{ is_resolved?: unknown }>(client, `/comment-resolve/${comment_id}`);
      return { comment_id, resolved: Boolean(is_resolved) };
    },
  }),
  tool({
    name: 'list_wiki_action_items',
    description: 'Read the action items on a wiki page: id, text, assignee, due date and done.',
    input: { page_id: id },
    // Uses the same `actionItems` as `setItemDone`, so the ids listed here are those it can find.
    run: async ({ page_id }, client) =>
      (await actionItems(client, page_id)).map(({ id, text, assignee, assignee_id, due_date, is_done }) => ({
        id,
        text,
        assignee: assignee || null,
        assignee_id,
        due_date,
        done: Boolean(is_done),
      })),
  }),
  tool({
    name: 'add_wiki_action_item',
    description:
      'Add an action item to a wiki page, optionally assigned to a person (user id from find_wiki_people) with a due date. It shows in their wiki home under their action items.',
    input: { page_id: id, text: text(1, ITEM_MAX), assignee_id: id.optional(), due_date: day.optional().describe('YYYY-MM-DD') },
    // Both fields are sent even if they were not given, with an empty string for "none". `text` is
    // the input here and hides the imported function.
    async run({ page_id, text, assignee_id = '', due_date = '' }, client) {
      const body = { document_id: page_id, text: plainLine(text), assignee_id, due_date };
      const { item } = await writeWiki<{ item?: { id: number } }>(client, '/action-items/save', body);
      // The item is saved by now. An answer without it gives a null id instead of an error, which
      // would lead the agent to add the item again.
      return { id: item?.id ?? null, page_id };
    },
  }),
  tool({
    name: 'set_wiki_action_item_done',
    description: 'Mark an action item on a wiki page done, or open again.',
    input: { page_id: id, item_id: id, done: z.boolean() },
    async run({ page_id, item_id, done }, client) {
      // Answers with the state that was reached, not the one asked for: if the server keeps saying
      // "open", the agent reads `done: false`.
      return { item_id, done: await setItemDone(client, page_id, item_id, done) };
    },
  }),
  tool({
    name: 'watch_wiki_page',
    description:
      'Watch a wiki page (or its subpages, or its whole book) to be notified of edits, or stop watching. frequency sets the emails: immediate, daily, weekly or off.',
    input: {
      page_id: id,
      on: z.boolean(),
      scope: z.enum(['page', 'subtree', 'space']).optional(),
      frequency: z.enum(['immediate', 'daily', 'weekly', 'off']).optional(),
    },
    // Each request carries scope, switch and frequency. What the agent leaves out is sent as
    // "page" and "immediate", also when it stops watching.
    async run({ page_id, on, scope = 'page', frequency = 'immediate' }, client) {
      const { watch } = await writeWiki<{ watch?: unknown }>(client, `/watch/${page_id}`, { scope, on, frequency });
      return { page_id, watch };
    },
  }),
  tool({
    name: 'request_wiki_review',
    description:
      'Ask a person to review a wiki page (user id from find_wiki_people). They are notified and the page shows as in review until they approve or request changes.',
    input: { page_id: id, reviewer_id: id, note },
    async run({ page_id, reviewer_id, note = '' }, client) {
      // The server's answer is not used: a refusal makes `writeWiki` throw, so `requested: true`
      // is reached only after success.
      await writeWiki(client, `/review/${page_id}/submit`, { reviewer_id, note: plainLine(note) });
      return { page_id, reviewer_id, requested: true };
    },
  }),
  tool({
    name: 'decide_wiki_review',
    description: "As the page's reviewer, approve it or request changes, with a note.",
    input: { page_id: id, action: z.enum(['approve', 'request_changes']), note },
    async run({ page_id, action, note = '' }, client) {
      // Nothing is checked beforehand. For a page that is not in review the server refuses the
      // POST, and its message becomes the tool's error.
      await writeWiki(client, `/review/${page_id}/decide`, { action, note: plainLine(note) });
      return { page_id, decision: action };
    },
  }),
];
