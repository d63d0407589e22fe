import { useEffect } from 'react';
import { useAnswer, type Answer } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';

export interface PanelPage {
  docId: number;
  source: Source;
  /** How often the page has been reloaded. */
  reloads: number;
}

/** The list of a panel that stays mounted. It is read again with the page, and stays in sight meanwhile. */
export function usePanelList<T>(
  ask: (docId: number, source: Source) => Promise<T>,
  { docId, source, reloads }: PanelPage,
): Answer<T> {
  const list = useAnswer(() => ask(docId, source), [docId, source]);
  const { reload } = list;
  useEffect(() => {
    if (reloads > 0) reload();
  }, [reloads, reload]);
  return list;
}
