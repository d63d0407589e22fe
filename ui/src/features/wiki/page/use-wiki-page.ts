import { useEffect, useState } from 'react';
import { useAnswerInSight } from '../../../api/answer.js';
import { anyOf } from '../../../api/known-changes.js';
import type { Source } from '../../../api/source.js';
import { setWikiWatch, wikiWatch } from '../../../api/wiki-teamwork.js';
import {
  recordWikiVisit,
  setWikiFavourite,
  wikiDoc,
  wikiExplorerChildren,
  wikiExplorerPath,
  wikiPageKey,
} from '../../../api/wiki.js';
import { toast } from '../../../kit/toaster.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { hasDraftsOf, useDrafts } from '../../../stores/drafts.js';
import { useWorkbench } from '../../../stores/workbench.js';

/** The server's codes for a page that cannot be shown. */
const WIKI_PAGE_ERRORS = new Map([
  ['not_found', 'This page no longer exists, or it was archived.'],
  ['forbidden', "You don't have access to this page."],
]);

/** Whether a page is a favourite is only known from its entry in the list of its parent's children. */
async function placeInTree(docId: number, source: Source) {
  const key = wikiPageKey(docId);
  const ancestors = await wikiExplorerPath(key, source);
  const parent = ancestors.at(-1);
  const siblings = parent ? await wikiExplorerChildren(parent.key, source) : [];
  const entry = siblings.find(node => node.key === key);
  return { ancestors, title: entry?.title, favourite: entry?.flags.favourite };
}

/** A page with its place in the tree. `favourite` and `watching` are undefined while they are not known. */
export function useWikiPage(tabId: string, docId: number, source: Source) {
  const isAbout = anyOf('wiki', source);
  const page = useAnswerInSight(() => wikiDoc(docId, source), [docId, source], { isAbout });
  const place = useAnswerInSight(() => placeInTree(docId, source), [docId, source], { isAbout });
  const watch = useAnswerInSight(() => wikiWatch(docId, source), [docId, source]);
  const [reloads, setReloads] = useState(0);
  const [, saveFavourite] = useSaving();
  const [, saveWatch] = useSaving();

  useEffect(() => {
    recordWikiVisit(docId, source).catch(() => {}); // a failure only leaves it out of the list of recent pages
  }, [docId, source]);

  const loadedTitle = page.value?.doc.title;
  useEffect(() => {
    if (loadedTitle) useWorkbench.getState().renameTab(tabId, loadedTitle);
  }, [tabId, loadedTitle]);

  const favourite = place.value?.favourite;
  const watching = watch.value?.page;
  // After any other failure of a reload the page stays. So does a deleted page while it has unsaved text beside it, so that the
  // user can copy the text.
  const gone = WIKI_PAGE_ERRORS.get(page.error ?? '');
  const hasUnsavedText = useDrafts(() => hasDraftsOf(`page ${source} ${docId}`));
  const known = gone && !hasUnsavedText ? undefined : page.value;

  return {
    page: { ...page, value: known, error: gone ?? page.error },
    ancestors: place.value?.ancestors ?? [],
    title: loadedTitle || place.value?.title || 'Wiki page',
    favourite,
    watching,
    toggleFavourite: () =>
      saveFavourite(async () => {
        await setWikiFavourite(wikiPageKey(docId), !favourite, source);
        place.patch(known => ({ ...known, favourite: !favourite }));
      }),
    toggleWatch: () =>
      saveWatch(async () => {
        const saved = await setWikiWatch(docId, 'page', !watching, source);
        watch.patch(() => saved);
        toast.success(saved.page ? 'You will be notified when this page changes.' : 'You stopped watching this page.');
      }),
    reloads,
    reload() {
      setReloads(count => count + 1);
      for (const answer of [page, place, watch]) answer.reload();
    },
  };
}
