// What the explorer shows first. Each server is asked separately, so that one that does not answer hides nothing of the other.
import { useMemo, useRef } from 'react';
import { SOURCE_DESKTOP, SOURCE_V4 } from '#contract/data.js';
import { useAnswerInSight, type Answer } from '../../../api/answer.js';
import { anyOf } from '../../../api/known-changes.js';
import { isNotConnected } from '../../../api/request.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { Source } from '../../../api/source.js';
import { whenPointerRests } from '../../../api/user-busy.js';
import type { WikiMyWork, WikiNode } from '../../../api/wiki-records.js';
import { wikiExplorerRoots, wikiFavouritesAndRecent, wikiMyWork } from '../../../api/wiki.js';

export const wikiSourceLabel = (source: Source): string => (source === SOURCE_V4 ? 'v4 production' : 'Desktop server');

/** What one server answered, or why it did not. It has both when a reload has failed, and neither before the first answer. */
export interface ServerAnswer<T> {
  source: Source;
  value?: T;
  error?: string;
}

export const isSilent = ({ value, error }: ServerAnswer<unknown>): boolean => value === undefined && error === undefined;

/** After a failure, the last known value stays. Null when the user has not connected the server. */
const answerOf = <T>(source: Source, question: Promise<T>, known?: ServerAnswer<T>): Promise<ServerAnswer<T> | null> =>
  question.then(
    value => ({ source, value }),
    (e: unknown) => (isNotConnected(e) ? null : { ...known, source, error: sentenceOf(e) }),
  );

type ServerWiki = {
  shelf: ServerAnswer<WikiNode[]>;
  pages: ServerAnswer<Pick<WikiOverview, 'favourites' | 'recent'>>;
  work: ServerAnswer<WikiMyWork>;
} | null;

async function loadServerWiki(source: Source, known: ServerWiki | undefined): Promise<ServerWiki> {
  const [shelf, pages, work] = await Promise.all([
    answerOf(source, wikiExplorerRoots(source), known?.shelf),
    answerOf(source, wikiFavouritesAndRecent(source), known?.pages),
    answerOf(source, wikiMyWork(source), known?.work),
  ]);
  return shelf && pages && work && { shelf, pages, work };
}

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
  /** A server has not answered yet, so an empty list may not be empty. */
  waiting: boolean;
}

/** What is known so far; undefined before a server has answered. */
function overviewOf(desktop: ServerWiki | undefined, v4: ServerWiki | undefined): WikiOverview | undefined {
  if (!desktop && !v4) return undefined;
  const both: { source: Source; wiki: ServerWiki | undefined }[] = [
    { source: SOURCE_DESKTOP, wiki: desktop },
    { source: SOURCE_V4, wiki: v4 },
  ];
  const servers = both.filter(({ wiki }) => wiki !== null);
  const pages = servers.map(({ source, wiki }) => wiki?.pages ?? { source });
  const work = servers.map(({ source, wiki }) => wiki?.work ?? { source });
  return {
    shelves: servers.map(({ source, wiki }) => wiki?.shelf ?? { source }),
    favourites: valuesOf(pages).flatMap(({ favourites }) => favourites),
    recent: valuesOf(pages).flatMap(({ recent }) => recent),
    pagesProblem: problemOf(pages),
    drafts: valuesOf(work).flatMap(({ drafts }) => drafts),
    reviews: valuesOf(work).flatMap(({ reviews }) => reviews),
    actions: valuesOf(work).flatMap(({ actions }) => actions),
    workProblem: problemOf(work),
    waiting: servers.some(({ wiki }) => !wiki),
  };
}

export type OwnAction = WikiMyWork['actions'][number];

function useServerWiki(source: Source): Answer<ServerWiki> {
  const known = useRef<ServerWiki>(undefined);
  async function ask(): Promise<ServerWiki> {
    const isFirst = known.current === undefined;
    known.current = await loadServerWiki(source, known.current);
    // The page from which the user comes back is now the first of the recent ones, and moves the one to click next.
    if (!isFirst) await whenPointerRests();
    return known.current;
  }
  return useAnswerInSight(ask, [source], { isAbout: anyOf('wiki', source) });
}

export function useWikiOverview() {
  const desktop = useServerWiki(SOURCE_DESKTOP);
  const v4 = useServerWiki(SOURCE_V4);
  const value = useMemo(() => overviewOf(desktop.value, v4.value), [desktop.value, v4.value]);
  return {
    value,
    loading: desktop.loading || v4.loading,
    reload() {
      desktop.reload();
      v4.reload();
    },
  };
}
