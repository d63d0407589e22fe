// What the explorer asks of all connected servers at once. One server's failure never hides the other's wiki.
import { SOURCE_V4 } from '#contract/data.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { Source } from '../../../api/source.js';
import type { WikiMyWork, WikiNode } from '../../../api/wiki-records.js';
import { connectedSources, searchWiki, wikiExplorerRoots, wikiFavouritesAndRecent, wikiMyWork } from '../../../api/wiki.js';

export const wikiSourceLabel = (source: Source): string => (source === SOURCE_V4 ? 'v4 production' : 'Desktop server');

/** What one server answered, or why it did not. */
export interface ServerAnswer<T> {
  source: Source;
  value?: T;
  error?: string;
}

const askEach = <T>(sources: readonly Source[], ask: (source: Source) => Promise<T>): Promise<ServerAnswer<T>[]> =>
  Promise.all(
    sources.map(source =>
      ask(source).then(
        value => ({ source, value }),
        (e: unknown) => ({ source, error: sentenceOf(e) }),
      ),
    ),
  );

const valuesOf = <T>(answers: readonly ServerAnswer<T>[]): T[] =>
  answers.flatMap(({ value }) => (value === undefined ? [] : [value]));

/** Why the merged answers are incomplete; undefined when every server has answered. */
export function problemOf(answers: readonly ServerAnswer<unknown>[]): string | undefined {
  const named = answers.length > 1;
  const problems = answers.filter(answer => answer.error);
  return problems.map(({ source, error }) => (named ? `${wikiSourceLabel(source)}: ${error}` : error)).join(' ') || undefined;
}

export interface WikiOverview extends WikiMyWork {
  /** The books of each connected server. */
  shelves: ServerAnswer<WikiNode[]>[];
  favourites: WikiNode[];
  recent: WikiNode[];
  /** Why drafts, reviews and actions are incomplete. */
  workProblem: string | undefined;
  /** Why the favourites and the recent pages are incomplete. */
  pagesProblem: string | undefined;
}

export async function loadWikiOverview(): Promise<WikiOverview> {
  const sources = await connectedSources();
  const [shelves, pages, work] = await Promise.all([
    askEach(sources, wikiExplorerRoots),
    askEach(sources, wikiFavouritesAndRecent),
    askEach(sources, wikiMyWork),
  ]);
  return {
    shelves,
    favourites: valuesOf(pages).flatMap(({ favourites }) => favourites),
    recent: valuesOf(pages).flatMap(({ recent }) => recent),
    pagesProblem: problemOf(pages),
    drafts: valuesOf(work).flatMap(({ drafts }) => drafts),
    reviews: valuesOf(work).flatMap(({ reviews }) => reviews),
    actions: valuesOf(work).flatMap(({ actions }) => actions),
    workProblem: problemOf(work),
  };
}

export const searchAllWikis = (text: string, sources: readonly Source[]) => askEach(sources, source => searchWiki(text, source));
