import { useEffect, useEffectEvent, useState } from 'react';
import { useNewest } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { whenPointerRests } from '../../api/user-busy.js';

interface Found<Hit> {
  /** Null before the first answer, and while the search is empty. */
  hits: readonly Hit[] | null;
  /** Why nothing was found: one sentence. */
  error?: string;
}

const NOTHING: Found<never> & { search: string } = { search: '', hits: null };

/**
 * Searches once the user stops typing. `search` identifies the request of `find`; nothing is requested while it is empty. Hits
 * stay in sight until the next answer. Where Enter takes the first one, `stillFits` keeps only those that fit the new text.
 * `isAmongOthers` says that the list also shows entries that are not from this search.
 */
export function useSearch<Hit>(
  search: string,
  find: () => Promise<readonly Hit[]>,
  delayMs: number,
  stillFits: (hit: Hit) => boolean = () => true,
  isAmongOthers = false,
) {
  const [kept, setLast] = useState<Found<Hit> & { search: string }>(NOTHING);
  const last = search ? kept : NOTHING;
  const searching = last.search !== search;
  const { error } = last;
  const hits = searching && last.hits ? last.hits.filter(stillFits) : last.hits;
  const { begin } = useNewest();
  const [atFirst] = useState(search);
  const mayPush = useEffectEvent(() => isAmongOthers || Boolean(hits?.length));
  useEffect(() => {
    const isNewest = begin();
    if (!search) {
      // An input method may take back what was typed and insert it again, such as a Korean one at Enter.
      const end = setTimeout(() => setLast(NOTHING), delayMs);
      return () => clearTimeout(end);
    }
    async function show(found: Found<Hit>): Promise<void> {
      // The user may be about to click an entry, but not in an empty list, nor in one that has just opened without any typing.
      if (search !== atFirst && mayPush()) await whenPointerRests();
      if (isNewest()) setLast({ search, ...found });
    }
    const timer = setTimeout(() => {
      find().then(
        hits => show({ hits }),
        (e: unknown) => show({ hits: [], error: sentenceOf(e) }),
      );
    }, delayMs);
    return () => clearTimeout(timer);
    // `find` is new at each render, but makes the same request as long as `search` is the same.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [search, delayMs]);

  /** What to say in place of the hits; nothing while there are some. */
  function emptyText(nothingFound: string): string | undefined {
    if (hits?.length) return undefined;
    return searching ? 'Searching...' : (error ?? nothingFound);
  }
  return { hits, error, searching, emptyText };
}
