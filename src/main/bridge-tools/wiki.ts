// The wiki, where agents keep what the team should know: specs, screens, decisions and conventions.
import { cut } from '../../contract/text.js';
import { effectiveWikiPageLimit } from './agent-settings.js';
import type { ToolClient } from './client.js';
import { htmlToMarkdown } from './texts/page-markdown.js';
import { PROJECT_REF, projectRef, TASK_REF, taskRef, text, whole } from './inputs.js';
import { saveText } from './known-texts.js';
import { markdownToHtml } from './texts/new-wiki-text.js';
import { rewriteWikiText } from './texts/rewrite-text.js';
import { tool, type ToolDefinition } from './tool.js';
import {
  appendSection,
  createPage,
  linkedPages,
  linkPage,
  projectSpaceId,
  readPage,
  readWikiRows,
  saveGuarded,
  showPage,
  textOfPage,
  type LinkedDoc,
  type WikiSpace,
} from './wiki-pages.js';

/**
 * Bounds the Markdown that one call may bring. The HTML made from it can be longer, so sectionOf
 * measures an append again after converting it.
 */
const WRITE_MAX = 200_000;
/** The server's limit for one append. It counts characters, not UTF-16 units. */
const APPEND_MAX_CHARS = 200_000;

/** Without this, agents write tables, and people see lines of "|". It belongs to the inputs, since `find_tools` cuts descriptions. */
const MARKS =
  'Shown are headings, flat lists, bold, italic, code, web links, collapsed sections (<details>, <summary>) and tabs (<tabs>, <tab title="...">), but no tables, tick boxes or quotes';

const title = text(1, 255);
const markdown = text(1, WRITE_MAX);
const pageId = whole();

/**
 * An empty or null space or url becomes undefined, which JSON leaves out of the answer.
 */
const pageView = ({ id, title, space_id, space, url }: LinkedDoc) => ({
  id,
  title,
  space_id,
  space: space || undefined,
  url: url || undefined,
});

/**
 * Turns a reference such as "11" or "p-beta" into the numeric id. Without one, nothing is looked
 * up, and the undefined result later tells linkPage to make no link.
 */
const projectOf = async (client: ToolClient, ref: string | undefined) => (ref ? client.projectId(ref) : undefined);
const taskOf = async (client: ToolClient, ref: string | undefined) => (ref ? client.taskId(ref) : undefined);

function sectionOf(append: string): string {
  const section = markdownToHtml(append);
  // Spreading a string counts code points. An emoji outside the basic plane is 1 here but 2 in
  // `length`, so using `length` would refuse text that the server still takes.
  const size = [...section].length;
  // The tags count as well: 199994 letters pass the input check, but with <p> and </p> around them
  // they are 200001 characters and are refused.
  if (size > APPEND_MAX_CHARS)
    throw new Error(
      `The text to append is too long (${size} characters of HTML, at most ${APPEND_MAX_CHARS}). Split it into smaller updates.`,
    );
  return section;
}

export interface WikiToolOptions {
  /** The stored setting, read at each call. */
  wikiPageLimit: () => unknown;
}

export const wikiTools = ({ wikiPageLimit }: WikiToolOptions): ToolDefinition[] => {
  // A function, so that a changed setting holds from the next call. The tools are built once, and
  // a value taken here would stay as it was then.
  const pageLimit = () => effectiveWikiPageLimit(wikiPageLimit());

  /** Replaces the text of a page. Fails if the agent could not read all that the new one would delete. */
  async function replaceText<Answer extends object>(
    client: ToolClient,
    id: number,
    written: string,
    save: (html: string) => Promise<Answer>,
  ) {
    // Reads the page as it is now, which may differ from what the agent was shown earlier.
    const load = async () => {
      const page = await readPage(client, id);
      const text = textOfPage(page);
      const limit = pageLimit();
      // Measures the Markdown, as get_wiki_page does when it cuts. A page of exactly the limit was
      // shown whole and can be replaced; with a limit of 20000, one of 20001 characters cannot.
      if (text.length > limit)
        throw new Error(
          `This page is ${text.length} characters, over the agent wiki page limit of ${limit}, so you could not have read all of it and replacing it would drop the rest. Use append to add to it, or ask the user to raise "Agent wiki page limit" in Settings > Agents.`,
        );
      // Empty for a page that has only `content_text`, so then there is no old markup for the
      // rewrite to take over.
      const html = page.content ?? '';
      return { text, html, rewrite: (now: string) => rewriteWikiText(html, now), read: htmlToMarkdown };
    };
    // Reader and id are the same as in showPage, which ties this save to what the agent was shown
    // of the page. The result is that of `save`, so the tool can go on with its list of updated
    // fields.
    return saveText(client, { reader: 'get_wiki_page', id }, { written, load, save });
  }

  return [
    tool({
      name: 'list_wiki_spaces',
      description:
        "List the wiki (Knowledge Base) spaces you can see: id, name, description and the project a space belongs to. Pass project_id for that project's spaces only.",
      input: { project_id: projectRef.optional() },
      async run({ project_id }, client) {
        const projectId = await projectOf(client, project_id);
        const spaces = await readWikiRows<WikiSpace>(client, '/spaces', 'spaces');
        // Without a project, all spaces stay. Number() makes an id that arrives as a string equal
        // to the numeric one.
        return spaces
          .filter(space => !projectId || Number(space.project_id) === projectId)
          .map(({ id, name, title, description, project_id }) => ({
            id,
            name: name || title,
            description: description || undefined,
            project_id: project_id || undefined,
          }));
      },
    }),
    tool({
      name: 'search_wiki',
      description:
        'Search wiki pages by words (task key, feature name, screen, decision...), optionally within one space. Returns page id, space id, title and relevance; read a page with get_wiki_page.',
      input: { query: text(2), space_id: whole().optional() },
      async run({ query, space_id }, client) {
        // The rows go to the agent as the server gives them, unlike spaces and linked pages, whose
        // fields are picked.
        return readWikiRows(client, '/search', 'results', { q: query, space_id });
      },
    }),
    tool({
      name: 'get_wiki_page',
      description:
        "Read one wiki page as Markdown, with its title, space and last change. Pages longer than the user's agent wiki page limit come back cut, with truncated: true and the full length; such a page can only be appended to, not replaced.",
      input: { page_id: pageId },
      async run({ page_id }, client) {
        const doc = await readPage(client, page_id);
        const { id, title, space_id, modified } = doc;
        // Taken once for the note of what was shown, the cut and the reported limit, so that the
        // three agree.
        const limit = pageLimit();
        // The text is still whole here, so its full length can be told: 25000 characters with a
        // limit of 20000 give 20000 of content and a full_length of 25000.
        const all = showPage(client, doc, limit);
        return {
          id,
          title,
          space_id,
          modified,
          content: cut(all, limit),
          ...(all.length > limit && { truncated: true, full_length: all.length, limit }),
        };
      },
    }),
    tool({
      name: 'list_task_wiki_pages',
      description:
        'List the wiki pages linked to a task (specs, screens, decisions written for it). Read them before working on the task.',
      input: { task_id: taskRef },
      run: async ({ task_id }, client) => (await linkedPages(client, 'task', await client.taskId(task_id))).map(pageView),
    }),
    tool({
      name: 'list_project_wiki_pages',
      description: 'List the wiki pages linked to a project (its overview, conventions and shared docs).',
      input: { project_id: projectRef },
      run: async ({ project_id }, client) =>
        (await linkedPages(client, 'project', await client.projectId(project_id))).map(pageView),
    }),
    tool({
      name: 'create_wiki_page',
      description:
        "Write a new wiki page in Markdown: in the given space, or else in the project's own wiki space (created for the project when it has none and you may create spaces), optionally under a parent page. Link it to the task you work on (task_id) and/or the project, so the team finds it from there. Use it for specs, screen descriptions, decisions, how-tos and release notes.",
      input: {
        title,
        content: markdown.describe(`Page text in Markdown. ${MARKS}`),
        space_id: whole().optional(),
        project_id: projectRef
          .optional()
          .describe(`${PROJECT_REF}; its wiki space is used when space_id is not given, and the page is linked to it`),
        parent_id: whole().optional().describe('Parent page id'),
        task_id: taskRef.optional().describe(`${TASK_REF} to link the page to`),
      },
      async run({ title, content, space_id, project_id, parent_id, task_id }, client) {
        // Both references are resolved before anything is written, so one that cannot be resolved
        // leaves no half-made page or new space behind.
        const projectId = await projectOf(client, project_id);
        const taskId = await taskOf(client, task_id);
        if (!space_id && !projectId) throw new Error('Give space_id or project_id, so the page lands in the right wiki space.');
        // A given space wins, and the project then only gets a link. The "!" holds because the
        // check above lets no call through that has neither.
        const spaceId = space_id ?? (await projectSpaceId(client, projectId!));
        const page = { space_id: spaceId, title, parent_id };
        // The text is converted before createPage starts, so Markdown with an unclosed <details>
        // is refused before a page exists.
        const id = await createPage(client, page, markdownToHtml(content), { taskId, projectId });
        return { id, title, space_id: spaceId, linked_task_id: taskId, linked_project_id: projectId };
      },
    }),
    tool({
      name: 'update_wiki_page',
      description:
        "Change a wiki page: a new title, new content (replaces the page), or append (adds Markdown at the end, e.g. a dated update; safe alongside other editors). Content is Markdown. When replacing content you read with get_wiki_page, pass its modified value as base_modified so a page someone changed meanwhile is not overwritten. Pages longer than the user's agent wiki page limit cannot be replaced, only appended to.",
      input: {
        page_id: pageId,
        title: title.optional(),
        content: markdown
          .optional()
          .describe(`New page text in Markdown, replacing the old (never empty). ${MARKS}, except those of the old text`),
        append: markdown.optional().describe(`Markdown to add at the end of the page. ${MARKS}`),
        base_modified: text(0, 64)
          .optional()
          .describe('The modified value from get_wiki_page; the replace is refused if the page changed since'),
      },
      async run({ page_id, title, content, append, base_modified }, client) {
        // Compared with undefined, so that an empty text counts as given and cannot slip through
        // as a missing input.
        if (title === undefined && content === undefined && append === undefined)
          throw new Error('Give title, content or append.');
        if (content !== undefined && append !== undefined) throw new Error('Give content or append, not both.');
        // The input check only looks at the length, which " \n" passes with 2 characters, so blank
        // text is caught here.
        if ((content ?? append)?.trim() === '')
          throw new Error('Content cannot be empty: it would wipe the page. Pass the full new text, or use append.');
        // Done before the title is saved. An append that is too long thus leaves the title alone
        // too.
        const section = append === undefined ? undefined : sectionOf(append);
        // Serves every kind of update. Called without HTML, it saves the title or, for an append
        // alone, sends nothing and gives an empty list. From replaceText it gets the new HTML, so
        // title and content go out in one request.
        const save = async (html?: string) => {
          const change = { ...(title !== undefined && { title }), ...(html !== undefined && { content: html }) };
          const updated = Object.keys(change);
          // `base_modified` joins only after the keys were taken, so it is not reported as
          // updated. An empty one is dropped, and the save is then unguarded.
          if (updated.length > 0) await saveGuarded(client, page_id, { ...change, ...(base_modified && { base_modified }) });
          return { id: page_id, updated };
        };
        const done = content === undefined ? await save() : await replaceText(client, page_id, content, save);
        // The append is a request of its own after the title. If it fails, the new title stays and
        // the call reports the error.
        if (section !== undefined) {
          await appendSection(client, page_id, section);
          // Added only once the append has worked, so a title and an append give ["title",
          // "append"].
          done.updated.push('append');
        }
        return done;
      },
    }),
    tool({
      name: 'link_wiki_page',
      description:
        'Link an existing wiki page to a task and/or a project, so it shows on them and agents working on them read it.',
      input: { page_id: pageId, task_id: taskRef.optional(), project_id: projectRef.optional() },
      async run({ page_id, task_id, project_id }, client) {
        // Checked before the references are looked up, so an empty call sends no request.
        if (!task_id && !project_id) throw new Error('Give task_id, project_id or both.');
        const taskId = await taskOf(client, task_id);
        const projectId = await projectOf(client, project_id);
        await linkPage(client, page_id, { taskId, projectId });
        return { page_id, linked_task_id: taskId, linked_project_id: projectId };
      },
    }),
  ];
};
