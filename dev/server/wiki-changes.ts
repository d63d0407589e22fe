import { seesPage } from './access.js';
import { isoOf } from './core/clock.js';
import type { Call } from './core/route.js';
import { bookKey, pageKey, type Watch, type WikiPage } from './data/wiki.js';
import type { Id } from './records.js';
import { WikiTree } from './wiki-tree.js';

/** Changes the text of a page: a new version, and a notice for everybody who watches it. */
export function changePage(call: Call, page: WikiPage, change: { title?: string; content?: string }, note = ''): void {
  const { world, person, clock } = call;
  Object.assign(page, change);
  page.editor_id = person.id;
  // Two changes within a millisecond would otherwise not tell each other apart.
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

/** Tells somebody about a page, if they can open it. The summary names the page in double quotes. */
export function notify(
  { world, person, clock }: Call,
  user_id: Id,
  type: string,
  page: WikiPage,
  summary: (title: string) => string,
): void {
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

export const watchKey = (scope: Watch['scope'], page: WikiPage) =>
  scope === 'space' ? bookKey(page.space_id) : pageKey(page.id);

function watchersOf(call: Call, page: WikiPage): Set<Id> {
  const tree = new WikiTree(call);
  const above = tree.above(tree.need(pageKey(page.id))).map(entry => entry.key);
  const covers = ({ scope, key }: Watch) => key === pageKey(page.id) || (scope !== 'page' && above.includes(key));
  return new Set(call.world.wiki.watches.where(covers).map(watch => watch.user_id));
}
