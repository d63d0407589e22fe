// The suggestions after an "@" at the start of a word: projects, tasks, wiki pages and files.
import { useState } from 'react';
import { MAX_FILE_QUERY_CHARS, MAX_FILE_RESULTS } from '#contract/chat.js';
import { cut, searchFor } from '#contract/text.js';
import { textOf } from '#contract/values.js';
import { findByNumber, searchWorkItems } from '../../../api/agent-board.js';
import type { WorkItem } from '../../../api/agent-board-records.js';
import type { ProjectSummary } from '../../../api/projects.js';
import { anyText, integer, list, record } from '../../../api/readers.js';
import type { Source } from '../../../api/source.js';
import { wikiRows } from '../../../api/wiki-request.js';
import { wikiMentionText } from '../../../shared/markup/wiki-refs.js';
import { useSearch } from '../../../shared/search/use-search.js';
import { useWorkbench } from '../../../stores/workbench.js';
import type { MenuItem } from './SuggestionMenu.js';

const MENTION_PATTERN = /(?:^|\s)@([^\s@]*)$/;
const MAX_PROJECT_MENTIONS = 3;
const MAX_WIKI_MENTIONS = 5;
const MIN_SEARCH_CHARS = 2;
const SEARCH_DELAY_MS = 250;

export interface MentionItem extends MenuItem {
  /** Replaces the "@" and the query. */
  insert: string;
}

/** The text between an "@" and the cursor, and the position of that "@". */
export function mentionQuery(text: string, caret: number): { query: string; start: number } | null {
  const before = text.slice(0, caret);
  const query = MENTION_PATTERN.exec(before)?.[1];
  return query === undefined ? null : { query, start: before.length - query.length - 1 };
}

const readWikiHits = list(record({ id: integer, title: anyText, space: textOf }));

/** The tasks of the chat's own project come first: agents call ALP-12 "#12", which may be another project's key. */
async function findTasks(q: string, project: ProjectSummary | undefined): Promise<MentionItem[]> {
  const [numbered, found] = await Promise.all([project ? findByNumber(q, project) : [], searchWorkItems({ q })]);
  const others = found.filter(({ id }) => id !== numbered[0]?.id);
  const isOwn = ({ project_name }: WorkItem) => project_name === project?.name;
  const items = [...numbered, ...others.filter(isOwn), ...others.filter(item => !isOwn(item))];
  return items.map(({ id, key, title, project_name }) => {
    const label = `${key} ${title}`;
    return { key: `task:${id}`, label, description: project_name, insert: label };
  });
}

async function findWikiPages(q: string, source: Source): Promise<MentionItem[]> {
  const results = await wikiRows('search', 'results', source, { q });
  return readWikiHits(results.slice(0, MAX_WIKI_MENTIONS)).map(page => ({
    key: `wiki:${page.id}`,
    label: page.title,
    description: page.space ? `Wiki, ${page.space}` : 'Wiki page',
    insert: wikiMentionText(page),
  }));
}

async function findFiles(projectId: string, query: string): Promise<MentionItem[]> {
  const { files } = await window.qv.chat.files(projectId, cut(query, MAX_FILE_QUERY_CHARS));
  return files
    .slice(0, MAX_FILE_RESULTS)
    .map(path => ({ key: `file:${path}`, label: path, description: 'File', insert: `@${path}` }));
}

export interface MentionScope {
  projectId: string | undefined;
  /** The server for wiki pages, since a reference does not name its server. */
  source: Source;
}

/** `status` is the line below the items. It is used only if the search for tasks has failed. */
export function useMentionSearch(query: string | null, { projectId, source }: MentionScope) {
  const allProjects = useWorkbench(state => state.projects);
  const typed = query ?? '';
  const serverQuery = typed.length >= MIN_SEARCH_CHARS ? typed : '';
  const stillFits = ({ label }: MentionItem) => searchFor(typed)(label);
  const [hasItems, setHasItems] = useState(false);
  const project = allProjects.find(({ uniqId }) => uniqId === projectId);
  // In a project whose tasks are called ALP-12, only other projects' keys contain "#12". Enter must not take one of them meanwhile.
  const taskStillFits = (task: MentionItem) => !(project?.shortName && typed.startsWith('#')) && stillFits(task);
  const tasks = useSearch(serverQuery, () => findTasks(typed, project), SEARCH_DELAY_MS, taskStillFits, hasItems);
  const wikiQuery = serverQuery && `${source} ${serverQuery}`;
  const pages = useSearch(wikiQuery, () => findWikiPages(typed, source), SEARCH_DELAY_MS, stillFits, hasItems);
  const fileQuery = typed && projectId ? `${projectId} ${typed}` : '';
  const files = useSearch(fileQuery, () => findFiles(projectId!, typed), SEARCH_DELAY_MS, stillFits, hasItems);
  if (query === null) return { items: [], status: undefined };

  const projects = allProjects
    .filter(({ name, shortName }) => searchFor(query)(name, shortName))
    .slice(0, MAX_PROJECT_MENTIONS)
    .map(({ uniqId, name }) => ({ key: `project:${uniqId}`, label: name, description: 'Project', insert: `project ${name}` }));
  const items: MentionItem[] = [projects, tasks.hits, pages.hits, files.hits].flatMap(hits => hits ?? []);
  if (hasItems !== items.length > 0) setHasItems(!hasItems);

  function statusLine() {
    if (tasks.error) return tasks.error;
    if (!serverQuery) return `Type ${MIN_SEARCH_CHARS} or more characters to search tasks.`;
    if ([tasks, pages, files].some(({ searching }) => searching)) return 'Searching...';
    return items.length === 0 ? 'No matches.' : undefined;
  }
  return { items, status: statusLine() };
}
