import { expect } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { testCalls, type ToolCall } from '../../../dev/tool-table.js';

const API = '/wiki/docs/api';
const person = (id: number) => `GET /users/api/member-detail?user_id=${id}`;
/**
 * The lookups of persons 8 and 9 run side by side, so either may be noted first. The pattern fits
 * both and stands twice in the row.
 */
const eitherPerson = expect.stringMatching(/member-detail\?user_id=[89]$/) as string;
/**
 * `setItemDone` reads the items before it decides, so this request comes first in every row of
 * that tool, even where no toggle follows.
 */
const ITEMS = `GET ${API}/action-items/1`;
const TOGGLE = `POST ${API}/action-items/toggle/1`;
/**
 * The item gets id 1 on page 1. With `is_done` false, a call for done has to read and toggle; with
 * true it may only read, as a toggle would open the item again.
 */
const withItem = (is_done: boolean) => (server: StandIn) =>
  void server.world.wiki.actions.add({ document_id: 1, text: 'Check it', assignee_id: 8, due_date: null, is_done });
/**
 * Fixes the toggle's reply, whatever the item's real state. `{}` reports no state and counts as
 * success after one toggle. `{ is_done: false }` comes back for the second toggle too, so the tool
 * gives up and answers false.
 */
const toggling = (answer: object) => (server: StandIn) => {
  // Without an item the tool would fail before its first toggle.
  withItem(false)(server);
  server.reply({ path: `${API}/action-items/toggle/1` }, 200, { success: true, ...answer });
};
/**
 * The escaped `&lt;30&gt;` has to reach the agent as `<30>`. The empty `anchor_text` means that no
 * passage is quoted.
 */
const withComment = (server: StandIn) => {
  const comment = { document_id: 1, user_id: 8, created: '2026-01-01T00:00:00.000Z', body: '<p>Why &lt;30&gt; days?</p>' };
  server.world.wiki.comments.add({ ...comment, is_resolved: false, anchor_text: '', reactions: [] });
};

/**
 * An expected answer may leave out fields: the search with an empty query lists only ids, though
 * the tool also returns names. `sent` shows how far a failing call came: "soon" is refused before
 * any request, person 99 after the lookup but before the comment is posted, and the review
 * decision only by the server's reply to the POST.
 */
const cases: ToolCall[] = [
  ['find_wiki_people', { query: 'bo' }, { sent: [`GET ${API}/mention?q=bo`], answer: [{ id: 8, name: 'Bo Ray' }] }],
  ['find_wiki_people', { query: '' }, { sent: [`GET ${API}/mention`], answer: [{ id: 7 }, { id: 8 }, { id: 9 }] }],
  [
    'list_wiki_comments',
    { page_id: 1 },
    {
      sent: [`GET ${API}/comments/1`],
      answer: [{ id: 1, author: 'Bo Ray', resolved: false, text: 'Why <30> days?' }],
    },
    withComment,
  ],
  [
    'add_wiki_comment',
    { page_id: 1, body: '**a** <b>\r\nc', mention_user_ids: [9, 9, 8] },
    {
      sent: [
        ...[eitherPerson, eitherPerson], // both are asked at the same time
        `POST ${API}/comments/1/add ${JSON.stringify({
          body: '<span class="wkd-mention user" data-user="9">@Cy &lt;3 Orr</span> <span class="wkd-mention user" data-user="8">@Bo Ray</span> <strong>a</strong> &lt;b&gt;<br>c',
        })}`,
      ],
      answer: { page_id: 1, mentioned: [9, 8] },
    },
    server => void (server.world.people.need(9).firstName = 'Cy <3'),
  ],
  [
    'add_wiki_comment',
    { page_id: 1, body: 'a', mention_user_ids: [99] },
    { sent: [person(99)], error: expect.any(String) as string },
  ],
  [
    'resolve_wiki_comment',
    { comment_id: 1 },
    { sent: [`POST ${API}/comment-resolve/1`], answer: { comment_id: 1, resolved: true } },
    withComment,
  ],
  [
    'list_wiki_action_items',
    { page_id: 1 },
    { sent: [ITEMS], answer: [{ id: 1, text: 'Check it', assignee: 'Bo Ray', assignee_id: 8, due_date: '', done: false }] },
    withItem(false),
  ],
  [
    'add_wiki_action_item',
    { page_id: 1, text: 'Do it' },
    {
      sent: [`POST ${API}/action-items/save {"document_id":1,"text":"Do it","assignee_id":"","due_date":""}`],
      answer: { id: 1, page_id: 1 },
    },
  ],
  [
    'add_wiki_action_item',
    { page_id: 1, text: 'Do it', due_date: 'soon' },
    { sent: [], error: expect.stringContaining('due_date') as string },
  ],
  [
    'set_wiki_action_item_done',
    { page_id: 1, item_id: 1, done: true },
    { sent: [ITEMS, TOGGLE], answer: { item_id: 1, done: true } },
    withItem(false),
  ],
  [
    'set_wiki_action_item_done',
    { page_id: 1, item_id: 1, done: true },
    { sent: [ITEMS], answer: { item_id: 1, done: true } },
    withItem(true),
  ],
  // An answer without a state counts as success. A state that stays wrong is reported.
  [
    'set_wiki_action_item_done',
    { page_id: 1, item_id: 1, done: true },
    { sent: [ITEMS, TOGGLE], answer: { item_id: 1, done: true } },
    toggling({}),
  ],
  [
    'set_wiki_action_item_done',
    { page_id: 1, item_id: 1, done: true },
    { sent: [ITEMS, TOGGLE, TOGGLE], answer: { item_id: 1, done: false } },
    toggling({ is_done: false }),
  ],
  [
    'set_wiki_action_item_done',
    { page_id: 1, item_id: 5, done: false },
    { sent: [ITEMS], error: 'Action item 5 is not on page 1. List them with list_wiki_action_items.' },
  ],
  [
    'watch_wiki_page',
    { page_id: 1, on: false },
    {
      sent: [`POST ${API}/watch/1 {"scope":"page","on":false,"frequency":"immediate"}`],
      answer: { page_id: 1, watch: { page: false } },
    },
  ],
  [
    'request_wiki_review',
    { page_id: 1, reviewer_id: 8 },
    {
      sent: [`POST ${API}/review/1/submit {"reviewer_id":8,"note":""}`],
      answer: { page_id: 1, reviewer_id: 8, requested: true },
    },
  ],
  [
    'decide_wiki_review',
    { page_id: 1, action: 'approve', note: 'Good' },
    { sent: [`POST ${API}/review/1/decide {"action":"approve","note":"Good"}`], error: 'This page is not in review.' },
  ],
];

// Rows count on records of their own: several add an item or a comment and each expects it to have
// id 1.
testCalls(cases);
