// What the explorer starts with, from all connected servers. One server's failure never hides the other's wiki.
import { SOURCE_V4 } from '#contract/data.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { Source } from '../../../api/source.js';
import type { WikiHit, WikiMyWork, WikiNode } from '../../../api/wiki-records.js';
import { connectedSources, searchWiki, wikiExplorerRoots, wikiFavouritesAndRecent, wikiMyWork } from '../../../api/wiki.js';

export const wikiSourceLabel = (source: Source): string => (source === SOURCE_V4 ? 'v4 production' : 'Desktop server');

interface Shelf {
  source: Source;
  books: WikiNode[];
  error?: string;
}

export interface WikiOverview extends WikiMyWork {
  /** One for each connected server. */
  shelves: Shelf[];
  favourites: WikiNode[];
  recent: WikiNode[];
}

/** The answers of those servers that give one, in the order of `sources`. */
async function fromEach<T>(sources: readonly Source[], ask: (source: Source) => Promise<T>): Promise<T[]> {
  const answers = await Promise.allSettled(sources.map(source => ask(source)));
  return answers.filter(answer => answer.status === 'fulfilled').map(answer => answer.value);
}

const loadShelf = (source: Source): Promise<Shelf> =>
  wikiExplorerRoots(source).then(
    books => ({ source, books }),
    (e: unknown) => ({ source, books: [], error: sentenceOf(e) }),
  );

export async function loadWikiOverview(): Promise<WikiOverview> {
  const sources = await connectedSources();
  const [shelves, lists, work] = await Promise.all([
    fromEach(sources, loadShelf),
    fromEach(sources, wikiFavouritesAndRecent),
    fromEach(sources, wikiMyWork),
  ]);
  return {
    shelves,
    favourites: lists.flatMap(({ favourites }) => favourites),
    recent: lists.flatMap(({ recent }) => recent),
    drafts: work.flatMap(({ drafts }) => drafts),
    reviews: work.flatMap(({ reviews }) => reviews),
    actions: work.flatMap(({ actions }) => actions),
  };
}

export const searchAllWikis = async (text: string, sources: readonly Source[]): Promise<WikiHit[]> =>
  (await fromEach(sources, source => searchWiki(text, source))).flat();
