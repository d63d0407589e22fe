import { seesPage } from './access.js';
import { isoOf } from './core/clock.js';
import type { Call } from './core/route.js';
import { bookKey, pageKey, type PageAction, type PageComment, type ReviewStep, type Watch, type WikiPage } from './data/wiki.js';
import type { Html, Id } from './records.js';
import { mentioned } from './wiki-text.js';
import { WikiTree } from './wiki-tree.js';
import type { World } from './world.js';

/** Changes the text of a page. This adds a version, and a notice for everybody who watches the page. */
export function changePage(call: Call, page: WikiPage, change: { title?: string; content?: string }, note = ''): void {
  const { world, person, clock } = call;
  Object.assign(page, change);
  page.editor_id = person.id;
  // Otherwise two changes within one millisecond could not be told apart.
  page.modified = isoOf(Math.max(clock.now(), Date.parse(page.modified) + 1));
  world.wiki.revisions.add({
    document_id: page.id,
    revision_no: world.wiki.revisions.where(revision => revision.document_id === page.id).length + 1,
    title: page.title,
    content: page.content,
    user_id: person.id,
    note,
    created: page.modified,
  });
  for (const id of watchersOf(call, page)) if (id !== person.id) notify(call, id, 'edit', page, title => `${title} was edited`);
}

/** Who does something, and when. */
type Actor = Pick<Call, 'world' | 'person' | 'clock'>;

/** Adds a notice about a page for somebody who can open it. The summary has the page's name in double quotes. */
function notify({ world, person, clock }: Actor, user_id: Id, type: string, page: WikiPage, summary: (title: string) => string) {
  const reader = world.people.get(user_id);
  if (!reader || !seesPage({ world, person: reader }, page)) return;
  world.wiki.notices.add({
    user_id,
    type,
    summary: summary(`"${page.title}"`),
    actor_id: person.id,
    document_id: page.id,
    is_read: false,
    created: clock.iso(),
  });
}

/** Adds a comment, and notifies the people whom it mentions. */
export function addComment(actor: Actor, page: WikiPage, body: Html): PageComment {
  const { world, person, clock } = actor;
  const comment = { document_id: page.id, user_id: person.id, created: clock.iso(), body };
  for (const id of mentioned(body)) notify(actor, id, 'mention', page, title => `You are mentioned in ${title}`);
  return world.wiki.comments.add({ ...comment, is_resolved: false, anchor_text: '', reactions: [] });
}

export function addAction(
  actor: Actor,
  page: WikiPage,
  fields: Pick<PageAction, 'text' | 'assignee_id' | 'due_date'>,
): PageAction {
  const { assignee_id } = fields;
  if (assignee_id !== null && assignee_id !== actor.person.id) {
    notify(actor, assignee_id, 'action_item', page, title => `You have a new action item on ${title}`);
  }
  return actor.world.wiki.actions.add({ ...fields, document_id: page.id, is_done: false });
}

export const lastReview = ({ wiki }: World, page: WikiPage) => wiki.reviews.where(step => step.document_id === page.id).at(-1);

/** Requests a review, or decides one. The person who has to act next gets a notice. */
export function addReview(actor: Actor, page: WikiPage, step: Pick<ReviewStep, 'action' | 'reviewer_id' | 'note'>): void {
  const { world, person, clock } = actor;
  const next = step.action === 'submit' ? step.reviewer_id : (lastReview(world, page)?.user_id ?? page.author_id);
  world.wiki.reviews.add({ ...step, document_id: page.id, user_id: person.id, created: clock.iso() });
  const [type, summary] = {
    submit: ['review_request', (title: string) => `${title} waits for your review`] as const,
    approve: ['review', (title: string) => `${title} was approved`] as const,
    request_changes: ['changes_requested', (title: string) => `Changes are wanted in ${title}`] as const,
  }[step.action];
  notify(actor, next, type, page, summary);
}

export const watchKey = (scope: Watch['scope'], page: WikiPage) =>
  scope === 'space' ? bookKey(page.space_id) : pageKey(page.id);

function watchersOf(call: Call, page: WikiPage): Set<Id> {
  const tree = new WikiTree(call);
  const above = tree.above(tree.need(pageKey(page.id))).map(entry => entry.key);
  const covers = ({ scope, key }: Watch) => key === pageKey(page.id) || (scope !== 'page' && above.includes(key));
  return new Set(call.world.wiki.watches.where(covers).map(watch => watch.user_id));
}
