import { useAnswerInSight, type Answer } from '../../../api/answer.js';
import { anyOf } from '../../../api/known-changes.js';
import type { Source } from '../../../api/source.js';

export interface PanelPage {
  docId: number;
  source: Source;
  /** How often the page has been reloaded. */
  reloads: number;
}

/** The list of a panel. It is loaded again with the page, and stays in sight meanwhile. */
export function usePanelList<T>(
  ask: (docId: number, source: Source) => Promise<T>,
  { docId, source, reloads }: PanelPage,
): Answer<T> {
  return useAnswerInSight(() => ask(docId, source), [docId, source], {
    reloadOn: reloads,
    isAbout: anyOf('wiki', source),
  });
}
