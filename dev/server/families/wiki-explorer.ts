/*
 * Finds wiki pages by tree, by words, by linked work and by what waits for a person, and also
 * keeps favourites and visits and adds spaces. The explorer routes build a WikiTree for the call,
 * pick entries from it and turn them into nodes. Favourites and visits share one form, a list of
 * keys per person with the newest first, written by putOnShelf and read by shelf. Both word
 * searches use wordTest on the same joined text, but they rank and answer differently.
 */
import { projectFor, seesBook, seesPage } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { fullName } from '../data/people.js';
import type { WikiPage } from '../data/wiki.js';
import type { Id, LinkedDoc, SearchHit } from '../records.js';
import { lastReview } from '../wiki-changes.js';
import { plainText } from '../wiki-text.js';
import { WikiTree } from '../wiki-tree.js';

/** Finding pages: the tree of books, searches, links from tasks, and what waits for the person. */
export const wikiExplorer: Family = {
  answers: 'flat',
  routes: [
    get('/wiki/docs/api/explorer/roots', call => within(call, tree => tree.in(null))),
    get('/wiki/docs/api/explorer/children', call => within(call, tree => tree.in(keyOf(call, tree)))),
    get('/wiki/docs/api/explorer/path', call => within(call, tree => tree.above(tree.need(keyOf(call, tree))))),
    get('/wiki/docs/api/explorer/search', exploreWords),
    get('/wiki/docs/api/explorer/favourites', call => shelf(call, 'favourites')),
    post('/wiki/docs/api/explorer/favourite', call => putOnShelf(call, 'favourites', call.body.flag('on'))),
    get('/wiki/docs/api/explorer/recent', call => shelf(call, 'visits', call.query.id('limit'))),
    post('/wiki/docs/api/explorer/visit', call => putOnShelf(call, 'visits', true)),
    get('/wiki/docs/api/my-work', myWork),
    get('/wiki/docs/api/search', search),
    get('/wiki/docs/api/spaces', call => ({
      spaces: call.world.wiki.spaces.where(space => seesBook(call, space)),
      permissions: { manageSpaces: call.person.admin },
    })),
    post('/wiki/docs/api/spaces/save', saveSpace),
    get('/wiki/docs/api/wiki-for-target', linkedPages),
    get('/wiki/docs/api/mention', people),
  ],
};

type Entries = ReturnType<WikiTree['all']>;

function within(call: Call, pick: (tree: WikiTree) => Entries) {
  const tree = new WikiTree(call);
  return { nodes: tree.nodes(pick(tree)) };
}

const keyOf = ({ query }: Call, tree: WikiTree) => tree.need(query.line('key')).key;

function shelf(call: Call, name: 'favourites' | 'visits', limit = Infinity) {
  // A person without an entry yet gets an empty list. The limit counts what named returns, not the
  // stored keys.
  const keys = call.world.wiki[name].get(call.person.id) ?? [];
  return { nodes: new WikiTree(call).named(keys).slice(0, limit) };
}

function putOnShelf(call: Call, name: 'favourites' | 'visits', on: boolean) {
  const { body, world, person } = call;
  const { key } = new WikiTree(call).need(body.line('key'));
  // Taking the key out first keeps it unique and moves a repeated visit to the front: visiting C
  // with [A, B, C] stored gives [C, A, B]. With on false it just stays out.
  const others = (world.wiki[name].get(person.id) ?? []).filter(item => item !== key);
  world.wiki[name].set(person.id, on ? [key, ...others] : others);
}

/** Whether a text has all words of a query, in any order and letter case. */
function wordTest(query: string): (text: string) => boolean {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return text => {
    const lower = text.toLowerCase();
    // The length test is needed because every is true for an empty list, so a blank query would
    // match all texts. Words also match inside longer ones: 'plan road' fits 'Roadmap planning'.
    return words.length > 0 && words.every(word => lower.includes(word));
  };
}

function exploreWords(call: Call) {
  const { query, world } = call;
  const fits = wordTest(query.text('q'));
  const tree = new WikiTree(call);
  const titled = tree.all().filter(entry => fits(entry.title));
  // Pages whose title fits are left out here, so that none is listed twice. The text tested
  // includes the title, so a page called Budget that mentions 2024 in its content is found by
  // 'budget 2024'.
  const inText = tree
    .all()
    .filter(({ type, id, title }) => type === 'page' && !fits(title) && fits(wholeText(world.wiki.pages.need(id))));
  const hits = [
    ...tree.nodes(titled).map(node => ({ node, match: 'title' })),
    ...tree.nodes(inText).map(node => ({ node, match: 'content' })),
  ];
  // Title hits come first, so the limit cuts content hits before them.
  return { hits: hits.slice(0, query.id('limit')) };
}

const wholeText = ({ title, content }: WikiPage) => `${title}\n${plainText(content)}`;

function search(call: Call): { results: SearchHit[] } {
  const { query, world } = call;
  const fits = wordTest(query.text('q'));
  const space = query.optionalId('space_id');
  const results = world.wiki.pages
    .where(page => (!space || page.space_id === space) && seesPage(call, page) && fits(wholeText(page)))
    .map(({ id, title, space_id }) => {
      return { id, title, space_id, space: world.wiki.spaces.need(space_id).name, relevance: fits(title) ? 2 : 1 };
    });
  // The sort is stable, so pages of equal relevance keep the order they were found in.
  return { results: results.sort((one, other) => other.relevance - one.relevance) };
}

function myWork(call: Call) {
  const { world, person } = call;
  const { pages, actions, spaces } = world.wiki;
  const seen = pages.where(page => seesPage(call, page));
  const waits = (page: WikiPage) => {
    const last = lastReview(world, page);
    // A decision adds a later review that is not a submit, which takes the page off the reviewer's
    // list.
    return last?.action === 'submit' && last.reviewer_id === person.id;
  };
  return {
    drafts: seen
      .filter(page => page.pub_state === 'draft' && page.author_id === person.id)
      .map(({ id, title, icon, modified }) => ({ id, title, icon, modified })),
    reviews: seen.filter(waits).map(({ id, title, icon, space_id }) => ({ id, title, icon, space: spaces.need(space_id).name })),
    actions: actions
      .where(item => item.assignee_id === person.id && !item.is_done)
      .map(({ id, text, document_id }) => ({ id, text, document_id, doc_title: pages.need(document_id).title })),
  };
}

function saveSpace(call: Call) {
  const { body, world, person } = call;
  if (!person.admin) throw new Refusal(403, 'You do not have permission to create spaces.');
  // Stays null for a space without a project; a given one must pass projectFor before the space is
  // added.
  const project = body.optionalId('project_id');
  return {
    id: world.wiki.spaces.add({
      name: body.line('name', 255),
      description: body.text('description'),
      project_id: project && projectFor(call, project).id,
    }).id,
  };
}

function linkedPages(call: Call): { documents: LinkedDoc[] } {
  const { query, world } = call;
  const type = query.one('target_type', ['task', 'project']);
  // When both are sent, target_ids wins over target_id.
  const asked = new Set(query.has('target_ids') ? query.joinedIds('target_ids', 20) : [query.id('target_id')]);
  // Collects all targets of the asked type for each page, not just the asked ones: a page linked
  // to tasks 4 and 9 answers a question about 4 with target_ids [4, 9].
  const targets = new Map<Id, Id[]>();
  for (const link of world.wiki.links) {
    if (link.target_type === type) targets.set(link.document_id, [...(targets.get(link.document_id) ?? []), link.target_id]);
  }
  const documents = [...targets].flatMap(([id, target_ids]) => {
    const page = world.wiki.pages.need(id);
    if (!target_ids.some(target => asked.has(target)) || !seesPage(call, page)) return [];
    const { title, space_id, modified } = page;
    return {
      id,
      title,
      space_id,
      space: world.wiki.spaces.need(space_id).name,
      url: `/wiki/docs#/doc/${id}`,
      modified,
      target_ids,
    };
  });
  return { documents };
}

function people({ query, world }: Call) {
  // Matched as one piece, unlike wordTest, so several words must appear together and in this
  // order. A blank q lists everybody.
  const search = query.text('q').trim().toLowerCase();
  const users = [...world.people].map(person => ({ id: person.id, name: fullName(person) }));
  return { users: users.filter(({ name }) => name.toLowerCase().includes(search)) };
}
