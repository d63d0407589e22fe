// Reads and writes wiki pages for the wiki, teamwork and handoff tools.
import { flipTo } from '../../contract/flip-to.js';
import { requireRecord, ServerError, type ToolClient } from './client.js';
import { htmlToMarkdown } from './texts/page-markdown.js';
import { showText } from './known-texts.js';

const BASE = '/wiki/docs/api';
/**
 * Caps the spaces named in the error of findOrCreateSpace: of 25 visible spaces, only the first 10
 * are listed.
 */
const SPACE_HINT_LIMIT = 10;
const NOT_FOUND = 404;

export interface WikiDoc {
  id: number;
  title?: string;
  space_id?: number;
  /** HTML. Some pages have only `content_text`. */
  content?: string | null;
  /**
   * Read by textOfPage only when `content` is empty, null or absent. A page that has only this
   * text can be shown, but appendSection refuses to save over it.
   */
  content_text?: string | null;
  modified?: string;
}
export interface WikiSpace {
  id: number;
  name?: string;
  title?: string;
  description?: string | null;
  project_id?: number | null;
}
export interface LinkedDoc {
  id: number;
  title?: string;
  space_id?: number;
  space?: string;
  url?: string;
}
export interface ActionItem {
  id: number;
  text?: string;
  assignee?: string | null;
  assignee_id?: number | null;
  due_date?: string | null;
  is_done?: unknown;
  document_id?: number;
  doc_title?: string;
}

/**
 * The type is asserted by the caller and not checked at run time, so callers still guard against
 * missing fields.
 */
const readWiki = <T>(client: ToolClient, path: string, query: Record<string, unknown> = {}) =>
  client.lab<T>({ path: `${BASE}${path}`, query });

/** Returns the rows in one field of the answer. */
export async function readWikiRows<Row>(client: ToolClient, path: string, rows: string, query: Record<string, unknown> = {}) {
  const answer = await client.lab<Record<string, Row[] | null | undefined>>({ path: `${BASE}${path}`, query });
  // An absent or null field gives an empty list, so callers can filter and map without a check.
  return answer[rows] ?? [];
}

/**
 * Without a body, the key is left out altogether instead of being sent as undefined, as in the
 * toggle request below.
 */
export const writeWiki = <T>(client: ToolClient, path: string, body?: object) =>
  client.lab<T>({ method: 'POST', path: `${BASE}${path}`, ...(body && { body }) });

export async function readPage(client: ToolClient, id: number): Promise<WikiDoc> {
  const { doc } = await readWiki<{ doc?: WikiDoc | null }>(client, `/doc/${id}`);
  // An answer can succeed and still carry no page. After this check, callers can count on a page
  // with an id that is not 0.
  if (!doc?.id) throw new Error(`Wiki page ${id} was not found.`);
  return doc;
}

/**
 * The HTML wins and is converted. An empty or null `content` falls through to `content_text`, and
 * a page with neither gives an empty string.
 */
export const textOfPage = ({ content, content_text }: WikiDoc) => (content ? htmlToMarkdown(content) : (content_text ?? ''));

/** The text of a page for an agent, which is given no more of it than `limit`. */
export function showPage(client: ToolClient, page: WikiDoc, limit = Infinity): string {
  const text = textOfPage(page);
  // Notes the text under the same reader and id that replaceText in wiki.ts hands to saveText, so
  // the two must stay alike. The whole text is returned: cutting it to the limit is left to the
  // caller.
  showText(client, { reader: 'get_wiki_page', id: page.id }, text, limit);
  return text;
}

export async function linkedPages(client: ToolClient, type: 'task' | 'project', id: number): Promise<LinkedDoc[]> {
  const query = { target_type: type, target_id: id };
  return readWikiRows<LinkedDoc>(client, '/wiki-for-target', 'documents', query);
}

export async function actionItems(client: ToolClient, pageId: number): Promise<ActionItem[]> {
  return readWikiRows<ActionItem>(client, `/action-items/${pageId}`, 'items');
}

/**
 * The route toggles the item and does not set a state. So flipTo gets the wanted state and a
 * function that toggles once and returns the state which the server then reports.
 */
export const setActionItemDone = (client: ToolClient, itemId: number, done: boolean): Promise<boolean> =>
  flipTo(done, async () => (await writeWiki<{ is_done?: unknown }>(client, `/action-items/toggle/${itemId}`)).is_done);

/** The project's own space. If there is none, it is created, provided that the user may do so. */
export const projectSpaceId = (client: ToolClient, projectId: number): Promise<number> =>
  client.inTurn(`space of ${projectId}`, () => findOrCreateSpace(client, projectId));

async function findOrCreateSpace(client: ToolClient, projectId: number): Promise<number> {
  const answer = await readWiki<{
    spaces?: WikiSpace[];
    permissions?: { manageSpaces?: unknown } | null;
  }>(client, '/spaces');
  const spaces = answer.spaces ?? [];
  // A space without a project never matches: Number(null) is 0 and Number(undefined) is NaN.
  const existing = spaces.find(space => Number(space.project_id) === projectId);
  if (existing) return Number(existing.id);
  // A missing `permissions` object counts as not being allowed.
  if (!answer.permissions?.manageSpaces) {
    const hints = spaces.slice(0, SPACE_HINT_LIMIT).map(space => `${space.id} ${space.name || space.title}`);
    throw new Error(
      `This project has no wiki space and you cannot create one. Pass space_id for one of: ${hints.join(', ') || 'none available'}; or ask an admin to create a space for the project.`,
    );
  }
  // The name only serves as a label, so a project that is not in the list, or has an empty name,
  // becomes "Project 11" instead of an error.
  const name = (await client.projects()).find(project => Number(project.id) === projectId)?.name || `Project ${projectId}`;
  const description = `Shared docs for ${name}: specs, screens, decisions and how-tos.`;
  const made = await writeWiki<{ id: number }>(client, '/spaces/save', { name, project_id: projectId, description });
  return Number(requireRecord(made).id);
}

export interface PageTargets {
  taskId?: number | undefined;
  projectId?: number | undefined;
}

/**
 * The links are two requests, the task first. If the second fails, the first stays. An id that is
 * undefined or 0 is skipped.
 */
export async function linkPage(client: ToolClient, id: number, { taskId, projectId }: PageTargets): Promise<void> {
  if (taskId) await writeWiki(client, '/link-task', { document_id: id, task_id: taskId });
  if (projectId) await writeWiki(client, '/link', { document_id: id, target_type: 'project', target_id: projectId });
}

/** Creates, fills and links a page. If a later step fails, the earlier ones are kept. */
export async function createPage(
  client: ToolClient,
  page: { space_id: number; title: string; parent_id?: number | undefined },
  content: string,
  targets: PageTargets,
): Promise<number> {
  const made = await writeWiki<{ id?: number; doc?: { id: number } }>(client, '/doc-create', page);
  // The new id can stand at the top of the answer or inside `doc`; the one at the top is
  // preferred.
  const id = Number(made.id || requireRecord(made.doc).id);
  // The create request carries no text, so the page stays empty until this second request.
  await writeWiki(client, `/doc-save/${id}`, { title: page.title, content });
  showPage(client, { id, content }); // the agent knows what it has written
  await linkPage(client, id, targets);
  return id;
}

interface PageChange {
  title?: string;
  content?: string;
  /** The server refuses to save if the page has changed since then. */
  base_modified?: string;
}

export async function saveGuarded(client: ToolClient, id: number, change: PageChange): Promise<void> {
  try {
    await writeWiki(client, `/doc-save/${id}`, change);
  } catch (e) {
    // Only a conflict is put into advice for the agent. Other failures go on unchanged.
    if ((e as Error).message !== 'conflict') throw e;
    throw new Error(
      'The page changed since you read it. Read it again with get_wiki_page, merge your change and retry with the new modified value.',
      { cause: e },
    );
  }
}

export async function appendSection(client: ToolClient, id: number, section: string): Promise<void> {
  try {
    await writeWiki(client, `/doc-append/${id}`, { content: section });
  } catch (e) {
    // A 404 can also mean that the page itself is missing. Then readPage below throws, and nothing
    // is saved.
    if (!(e instanceof ServerError) || e.status !== NOT_FOUND) throw e;
    // v4 production cannot append.
    await client.inTurn(`page ${id}`, async () => {
      // Read within the turn for this page, so that two appends do not both start from the same
      // old text, where the later save would drop the earlier section.
      const { content, content_text, modified } = await readPage(client, id);
      // A page that is empty in both fields passes, and the section becomes its text.
      if (!content && content_text)
        throw new Error('Nothing was added: the server gives no editable text of this page, so a save would replace it.', {
          cause: e,
        });
      // The time of the text just read guards the save, so a change made in between ends in the
      // conflict error and is not overwritten. With "<p>a</p>" on the page and "<p>b</p>" to add,
      // both are sent, joined by a line break.
      await saveGuarded(client, id, {
        content: `${content || ''}\n${section}`,
        ...(modified && { base_modified: modified }),
      });
    });
  }
}
