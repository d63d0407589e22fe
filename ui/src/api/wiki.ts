// Requests for the wiki's tree and pages. Comments, reviews and action items are in wiki-teamwork.ts.
import { isRecord, listOf, recordOf, textOf } from '#contract/values.js';
import { ApiError } from './request.js';
import type { Source } from './source.js';
import {
  readAttachment,
  readDraft,
  readLink,
  readNode,
  readOwnAction,
  readPage,
  readPageContent,
  readPageInSpace,
  readRevision,
  readRevisionContent,
  type WikiAttachment,
  type WikiBacklink,
  type WikiHit,
  type WikiLink,
  type WikiMyWork,
  type WikiNode,
  type WikiPage,
  type WikiRevision,
} from './wiki-records.js';
import { idInPath, wikiGet, wikiPost, wikiRows, wikiTell } from './wiki-request.js';

const SEARCH_LIMIT = 50;
const RECENT_LIMIT = 15;

export const wikiPageKey = (docId: number): string => `page:${docId}`;

const tagged = <T>(entries: readonly unknown[], read: (entry: unknown) => T, source: Source) =>
  entries.map(entry => ({ ...read(entry), source }));

const nodes = async (list: string, source: Source, query?: Record<string, unknown>): Promise<WikiNode[]> =>
  tagged(await wikiRows(`explorer/${list}`, 'nodes', source, query), readNode, source);

export const wikiExplorerRoots = (source: Source) => nodes('roots', source);
export const wikiExplorerChildren = (key: string, source: Source) => nodes('children', source, { key });
/** The ancestors of a node, from the top down, without the node itself. */
export const wikiExplorerPath = (key: string, source: Source) => nodes('path', source, { key });

export async function searchWiki(query: string, source: Source): Promise<WikiHit[]> {
  const hits = await wikiRows('explorer/search', 'hits', source, { q: query, limit: SEARCH_LIMIT });
  return hits.map(recordOf).map(({ node, match }) => ({ node: { ...readNode(node), source }, match: textOf(match) }));
}

export async function wikiFavouritesAndRecent(source: Source): Promise<{ favourites: WikiNode[]; recent: WikiNode[] }> {
  const [favourites, recent] = await Promise.all([nodes('favourites', source), nodes('recent', source, { limit: RECENT_LIMIT })]);
  return { favourites, recent };
}

export async function setWikiFavourite(key: string, on: boolean, source: Source): Promise<void> {
  await wikiPost('explorer/favourite', source, { key, on });
}

export async function recordWikiVisit(docId: number, source: Source): Promise<void> {
  await wikiTell('explorer/visit', source, { key: wikiPageKey(docId) });
}

export async function wikiMyWork(source: Source): Promise<WikiMyWork> {
  const { drafts, reviews, actions } = await wikiGet('my-work', source);
  return {
    drafts: tagged(listOf(drafts), readDraft, source),
    reviews: tagged(listOf(reviews), readPageInSpace, source),
    actions: tagged(listOf(actions), readOwnAction, source),
  };
}

export async function wikiDoc(docId: number, source: Source): Promise<{ doc: WikiPage; links: WikiLink[] }> {
  const { doc, links } = await wikiGet(`doc/${idInPath(docId)}`, source);
  if (!isRecord(doc)) throw new ApiError('not_found', 404);
  return { doc: readPage(doc), links: listOf(links).map(readLink) };
}

export async function wikiPageContent(docId: number, source: Source): Promise<{ title: string; icon: string; content: string }> {
  return readPageContent(await wikiGet(`page-content/${idInPath(docId)}`, source));
}

export async function wikiExcerpt(docId: number, name: string, source: Source): Promise<{ content: string }> {
  const { content } = await wikiGet(`excerpt/${idInPath(docId)}`, source, { name });
  return { content: textOf(content) };
}

/** Newest first. */
export async function wikiRevisions(docId: number, source: Source): Promise<WikiRevision[]> {
  return (await wikiRows(`revisions/${idInPath(docId)}`, 'revisions', source)).map(readRevision);
}

export async function wikiRevisionContent(revisionId: number, source: Source): Promise<{ title: string; content: string }> {
  const { revision } = await wikiGet(`revision-content/${idInPath(revisionId)}`, source);
  return readRevisionContent(revision);
}

export async function restoreWikiRevision(revisionId: number, source: Source): Promise<void> {
  await wikiPost(`revision-restore/${idInPath(revisionId)}`, source);
}

export async function wikiAttachments(docId: number, source: Source): Promise<WikiAttachment[]> {
  return (await wikiRows(`attachments/${idInPath(docId)}`, 'attachments', source)).map(readAttachment);
}

/** The path for the main process, which loads the file with the user's session. */
export const wikiAttachmentPath = ({ id }: { id: number }): string => `/wiki/docs/attachments/file/${idInPath(id)}`;

export async function wikiBacklinks(docId: number, source: Source): Promise<WikiBacklink[]> {
  return (await wikiRows(`backlinks/${idInPath(docId)}`, 'backlinks', source)).map(readPageInSpace);
}

/** Adds a section of HTML to the end of a page. */
export async function appendToWikiDoc(docId: number, content: string, source: Source): Promise<void> {
  const id = idInPath(docId);
  try {
    await wikiPost(`doc-append/${id}`, source, { content });
  } catch (e) {
    if (!(e instanceof ApiError && e.status === 404)) throw e;
    // This server cannot append. With `base_modified`, it refuses the save if somebody has changed the page meanwhile.
    const { doc } = await wikiDoc(id, source);
    await wikiPost(`doc-save/${id}`, source, { content: `${doc.content}\n${content}`, base_modified: doc.modified });
  }
}
