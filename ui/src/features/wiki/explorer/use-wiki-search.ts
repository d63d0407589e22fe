/*
 * Searches the wiki on two servers side by side and keeps their answers apart. Each server has its
 * own debounced search, and whether either has found anything goes back into both as a flag on the
 * next render. A server outside the requested sources gets an empty text, because hooks cannot be
 * skipped.
 */
import { useState } from 'react';
import { SOURCE_DESKTOP, SOURCE_V4 } from '#contract/data.js';
import type { Source } from '../../../api/source.js';
import type { WikiHit } from '../../../api/wiki-records.js';
import { searchWiki } from '../../../api/wiki.js';
import { useSearch } from '../../../shared/search/use-search.js';
import { isSilent, type ServerAnswer } from './wiki-overview.js';

const SEARCH_DEBOUNCE_MS = 250;

interface Found extends ServerAnswer<readonly WikiHit[]> {
  searching: boolean;
}

function useServerSearch(source: Source, text: string, isAmongOthers: boolean): Found {
  const find = () => searchWiki(text, source);
  const { hits, error, searching } = useSearch(text, find, SEARCH_DEBOUNCE_MS, undefined, isAmongOthers);
  if (error) return { source, searching, error };
  // An empty list of hits is still a value, so finding nothing differs from not having answered.
  return { source, searching, ...(hits && { value: hits }) };
}

/** One answer per server. The previous results stay in sight until the first server has answered the new search. */
export function useWikiSearch(text: string, sources: readonly Source[]): ServerAnswer<readonly WikiHit[]>[] | null {
  const [hasHits, setHasHits] = useState(false);
  const textFor = (source: Source) => (sources.includes(source) ? text : '');
  const desktop = useServerSearch(SOURCE_DESKTOP, textFor(SOURCE_DESKTOP), hasHits);
  const v4 = useServerSearch(SOURCE_V4, textFor(SOURCE_V4), hasHits);
  const found = [desktop, v4].filter(({ source }) => sources.includes(source));
  const hasHitsNow = found.some(({ value = [] }) => value.length > 0);
  // Setting state while rendering makes React render again at once; the comparison keeps this from
  // looping.
  if (hasHitsNow !== hasHits) setHasHits(hasHitsNow);
  if (found.every(isSilent)) return null;
  const isAnswered = found.some(({ searching }) => !searching);
  // With desktop done and v4 still searching, v4 is cut down to its source, which isSilent counts
  // as silent.
  return found.map(answer => (isAnswered && answer.searching ? { source: answer.source } : answer));
}
