import type { Source } from '../../api/source.js';
import { useWorkbench } from '../../stores/workbench.js';
import { openServerPage } from './open-server-page.js';

interface WikiPageRef {
  id: number;
  title: string;
}

/** Opens the page for reading. A tab that already shows it comes to the front. */
export const openWikiPageTab = ({ id, title }: WikiPageRef, source: Source): string =>
  useWorkbench.getState().openTab({ kind: 'wiki-page', title, params: { docId: id, source } });

/** Opens the page on the server's own wiki, where pages are edited. */
export const openWikiInWeb = ({ id, title }: WikiPageRef, source: Source, edit = false): Promise<void> =>
  openServerPage({ path: `/wiki/docs#/doc/${id}${edit ? '?edit=1' : ''}`, title, source });
