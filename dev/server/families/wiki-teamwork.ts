/*
 * Handles what people do around a page: comments with reactions, action items, reviews, watches
 * and notices. Seeing the page is enough to comment, react, watch or add an action item, while
 * submitting for review and deleting an action item need the right to edit. Comments and action
 * items named by their own id are checked through the page they belong to. Reviews are a growing
 * list of events of which the last is the state: submit opens a review and decide closes it.
 */
import { editablePage, pageFor, seesPage } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { fullName } from '../data/people.js';
import type { PageAction, PageComment, Watch } from '../data/wiki.js';
import type { ActionItem, Id, Notice, ReviewEvent, WikiComment } from '../records.js';
import { addAction, addComment, addReview, lastReview, watchKey } from '../wiki-changes.js';

/** Comments, action items, reviews and watches of a page, and the notices about them. */
export const wikiTeamwork: Family = {
  answers: 'flat',
  routes: [
    get('/wiki/docs/api/comments/#id', call => ({
      comments: ofPage(call, call.world.wiki.comments).map(comment => commentRow(call, comment)),
    })),
    post('/wiki/docs/api/comments/#id/add', call => {
      addComment(call, pageFor(call, call.ids.id), call.body.line('body'));
    }),
    post('/wiki/docs/api/comment-resolve/#id', call => {
      const found = onPage(call, call.world.wiki.comments.need(call.ids.id));
      // Flips the stored value, so sending the same call twice brings back the first state; the
      // answer tells which one holds now.
      found.is_resolved = !found.is_resolved;
      return { is_resolved: found.is_resolved };
    }),
    post('/wiki/docs/api/comment-reaction/#id', react),

    get('/wiki/docs/api/action-items/#id', call => ({
      items: ofPage(call, call.world.wiki.actions).map(item => actionRow(call, item)),
    })),
    get('/wiki/docs/api/my-action-items', ownActions),
    post('/wiki/docs/api/action-items/save', saveAction),
    post('/wiki/docs/api/action-items/toggle/#id', call => {
      const item = onPage(call, call.world.wiki.actions.need(call.ids.id));
      item.is_done = !item.is_done;
      return { is_done: item.is_done };
    }),
    post('/wiki/docs/api/action-items/delete/#id', call => {
      const item = call.world.wiki.actions.need(call.ids.id);
      // Deleting asks for the right to edit the page, while ticking an item off needs just access
      // to it.
      editablePage(call, item.document_id);
      call.world.wiki.actions.remove(item.id);
    }),

    get('/wiki/docs/api/review/#id/events', reviewEvents),
    post('/wiki/docs/api/review/#id/submit', submit),
    post('/wiki/docs/api/review/#id/decide', decide),

    get('/wiki/docs/api/watch/#id', watchState),
    post('/wiki/docs/api/watch/#id', watch),
    get('/wiki/docs/api/notifications', notices),
    post('/wiki/docs/api/notifications/read', ({ body, world, person }) => {
      const notice = world.wiki.notices.need(body.id('id'));
      if (notice.user_id !== person.id) throw new Refusal(404, 'Notification not found.');
      notice.is_read = true;
    }),
  ],
};

type PageCall = Call & { ids: { id: Id } };

const nameOf = ({ world }: Call, id: Id) => fullName(world.people.need(id));

/** The records of the page that a call names, oldest first. */
function ofPage<T extends { document_id: Id }>(call: PageCall, table: { where(test: (row: T) => boolean): T[] }): T[] {
  // The page is checked before the table is read. The table is typed by its where method alone, so
  // comments, action items and reviews all fit.
  const page = pageFor(call, call.ids.id);
  return table.where(row => row.document_id === page.id);
}

/** The record, if this person sees its page. */
function onPage<T extends { document_id: Id }>(call: Call, record: T): T {
  pageFor(call, record.document_id);
  return record;
}

function commentRow(call: Call, comment: PageComment): WikiComment {
  const { id, user_id, created, is_resolved, anchor_text, body } = comment;
  return { id, author: nameOf(call, user_id), created, is_resolved, anchor_text, body, reactions: reactionsOf(call, comment) };
}

/**
 * The Set keeps the order in which each emoji first came. If users 1 and 2 left one emoji and user
 * 1 another, user 2 gets count 2 with mine true, then count 1 with mine false.
 */
function reactionsOf({ person }: Call, { reactions }: PageComment): WikiComment['reactions'] {
  return [...new Set(reactions.map(reaction => reaction.emoji))].map(emoji => {
    const users = reactions.filter(reaction => reaction.emoji === emoji).map(reaction => reaction.user_id);
    return { emoji, count: users.length, mine: users.includes(person.id) };
  });
}

function react(call: PageCall) {
  const { body, world, person } = call;
  const found = onPage(call, world.wiki.comments.need(call.ids.id));
  const emoji = body.line('emoji', 20);
  // Takes out this person's own reaction with this emoji, if there is one. Equal lengths then mean
  // that nothing was taken out, so the call adds it; otherwise the call has removed it.
  const others = found.reactions.filter(reaction => reaction.emoji !== emoji || reaction.user_id !== person.id);
  const added = others.length === found.reactions.length;
  found.reactions = added ? [...others, { emoji, user_id: person.id }] : others;
  return { reactions: reactionsOf(call, found) };
}

function actionRow(call: Call, { id, document_id, text, assignee_id, due_date, is_done }: PageAction): ActionItem {
  const assignee = assignee_id === null ? '' : nameOf(call, assignee_id);
  const doc_title = call.world.wiki.pages.need(document_id).title;
  return { id, document_id, doc_title, text, assignee, assignee_id, due_date: due_date ?? '', is_done };
}

function ownActions(call: Call) {
  const { query, world, person } = call;
  // The result is not used: the call is there to refuse any other scope.
  query.one('scope', ['mine']);
  return { items: world.wiki.actions.where(item => item.assignee_id === person.id).map(item => actionRow(call, item)) };
}

function saveAction(call: Call) {
  const { body, world } = call;
  const page = pageFor(call, body.id('document_id'));
  // Screens and tools send "nobody" in different ways.
  const assignee = body.raw('assignee_id') === '' ? null : body.optionalId('assignee_id');
  // A null assignee stays null. An id is looked up first, so an unknown person stops the call
  // before the item is added.
  const { id } = addAction(call, page, {
    text: body.line('text', 500),
    assignee_id: assignee && world.people.need(assignee).id,
    due_date: body.day('due_date'),
  });
  return { item: { id } };
}

function reviewEvents(call: PageCall): { events: ReviewEvent[] } {
  const events = ofPage(call, call.world.wiki.reviews).map(({ user_id, action, reviewer_id, note, created }) => {
    return { actor: nameOf(call, user_id), action, reviewer: nameOf(call, reviewer_id), note, created };
  });
  return { events };
}

const NOTE_MAX = 2000;

function submit(call: PageCall) {
  const { body, world } = call;
  const page = editablePage(call, call.ids.id);
  const reviewer = world.people.need(body.id('reviewer_id'));
  // Asks on behalf of the reviewer, not the caller, because decide needs access to the page and a
  // reviewer without it could not answer.
  if (!seesPage({ world, person: reviewer }, page)) throw new Refusal(400, 'The reviewer does not have access to this page.');
  // One open review at a time: after a decision the last action is no longer submit, and the page
  // can be submitted again.
  if (lastReview(world, page)?.action === 'submit') throw new Refusal(409, 'This page is in review already.');
  addReview(call, page, { action: 'submit', reviewer_id: reviewer.id, note: body.text('note', NOTE_MAX) });
}

function decide(call: PageCall) {
  const { body, world, person } = call;
  // Access to the page is enough here, since a reviewer need not have the right to edit.
  const page = pageFor(call, call.ids.id);
  const action = body.one('action', ['approve', 'request_changes']);
  const asked = lastReview(world, page);
  // Also covers a page without a review, where asked is undefined. The decision added below
  // becomes the last event, so a second one ends here with 409.
  if (asked?.action !== 'submit') throw new Refusal(409, 'This page is not in review.');
  if (asked.reviewer_id !== person.id) throw new Refusal(403, 'Only the reviewer can decide about this page.');
  addReview(call, page, { action, reviewer_id: person.id, note: body.text('note', NOTE_MAX) });
}

const SCOPES = ['page', 'subtree', 'space'] as const;

function watchState(call: PageCall) {
  const { world, person, ids } = call;
  const page = pageFor(call, ids.id);
  const on = (scope: Watch['scope']) =>
    world.wiki.watches.find(item => item.user_id === person.id && item.scope === scope && item.key === watchKey(scope, page)) !==
    undefined;
  return { watch: { page: on('page'), subtree: on('subtree'), space: on('space') } };
}

function watch(call: PageCall) {
  const { body, world, person } = call;
  const scope = body.one('scope', SCOPES);
  const key = watchKey(scope, pageFor(call, call.ids.id));
  // How often e-mails go out; there are none here.
  if (body.has('frequency')) body.one('frequency', ['immediate', 'daily', 'weekly', 'off']);
  const on = body.flag('on');
  // Removing first keeps a single watch per person, scope and key, however often on is sent. With
  // on false, removing is all that happens.
  world.wiki.watches.removeWhere(item => item.user_id === person.id && item.scope === scope && item.key === key);
  if (on) world.wiki.watches.add({ user_id: person.id, scope, key });
  // Answers with all three scopes, read again after the change.
  return watchState(call);
}

function notices(call: Call): { items: Notice[] } {
  const { query, world, person } = call;
  // Reversed before the limit is applied, so the oldest notices are the ones that are cut.
  const own = world.wiki.notices.where(notice => notice.user_id === person.id).toReversed();
  return {
    items: own.slice(0, query.id('limit')).map(({ id, type, summary, actor_id, document_id, is_read, created }) => {
      return { id, type, summary, actor: nameOf(call, actor_id), document_id, is_read, created };
    }),
  };
}
