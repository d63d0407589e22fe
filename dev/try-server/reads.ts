// Everything that the workbench reads from a project server. The ids come from the answers before.
import { taskKeyOf } from '../../src/contract/task.js';
import { SOURCE_DESKTOP, type Source } from '../../src/contract/data.js';
import * as agents from '../../ui/src/api/agent-board.js';
import { fetchAgentReport } from '../../ui/src/api/agent-report.js';
import { fetchBacklog } from '../../ui/src/api/backlog.js';
import { handoffsForTasks, myOpenHandoffs } from '../../ui/src/api/handoffs.js';
import { myTasksPage } from '../../ui/src/api/my-tasks.js';
import { fetchMyProfile } from '../../ui/src/api/profile.js';
import { fetchProjects, resolveProject, type ProjectDetail, type ProjectSummary } from '../../ui/src/api/projects.js';
import type { TaskDetail } from '../../ui/src/api/task-detail.js';
import { fetchSprints, fetchStatuses, fetchTaskDetail, fetchTaskTypes } from '../../ui/src/api/tasks.js';
import { wikiNotices } from '../../ui/src/api/wiki-notices.js';
import { fetchSpaceChoices, fetchTaskWikiPages, searchWikiPages } from '../../ui/src/api/wiki-tasks.js';
import * as teamwork from '../../ui/src/api/wiki-teamwork.js';
import type { WikiNode } from '../../ui/src/api/wiki-records.js';
import * as wiki from '../../ui/src/api/wiki.js';
import { ALL, fetchSprintBoard } from '../../ui/src/features/board/board-page.js';
import { loadDueTasks } from '../../ui/src/features/home/widgets/due-tasks.js';
import { projectMembers } from '../../ui/src/features/task/project-members.js';
import { listTodos } from '../../ui/src/features/todos/todos.js';

/** How many records of each kind are read, as not every record has all fields. */
const PROJECTS = 5;
const TASKS = 10;
const PAGES = 20;
const DAYS = 30;

/** Runs one request. A failure is noted, and gives undefined. */
export type Attempt = <T>(ask: () => Promise<T>) => Promise<T | undefined>;

async function readTask(attempt: Attempt, task: TaskDetail): Promise<void> {
  const { id, source } = task;
  await attempt(() => fetchTaskWikiPages(id, source));
  await attempt(() => fetchSpaceChoices(task));
  if (source !== SOURCE_DESKTOP) return;
  await attempt(() => agents.fetchTaskAgent(taskKeyOf(task)));
  await attempt(() => agents.fetchTaskThread(taskKeyOf(task)));
}

async function readProject(attempt: Attempt, summary: ProjectSummary, project: ProjectDetail): Promise<void> {
  const { id, uniqId, source } = project;
  for (const ask of [fetchTaskTypes, fetchSprints, fetchStatuses, projectMembers]) await attempt<unknown>(() => ask(id, source));
  await attempt(() => fetchSprintBoard(project, { sprint: ALL, search: '', assignee: ALL, hideClosed: false }));
  await attempt(() => myTasksPage(summary));
  const backlog = await attempt(() => fetchBacklog({ project_id: id, group_by: 'none', page_size: TASKS }, source));
  const tasks = Object.values(backlog?.tasksByGroup ?? {}).flat();
  const ids = tasks.slice(0, TASKS).map(task => task.id);
  for (const taskId of ids) {
    const task = await attempt(() => fetchTaskDetail(taskId, source));
    if (task) await readTask(attempt, task);
  }
  await attempt(() => handoffsForTasks(ids, source));
  if (source !== SOURCE_DESKTOP) return;
  await attempt(() => agents.fetchBoard(uniqId, DAYS));
  await attempt(() => fetchAgentReport({ project: uniqId, scope: 'all', days: DAYS }));
  await attempt(() => agents.fetchTaskAgents(ids));
  await attempt(() => agents.fetchTaskQaAgents(ids));
  await attempt(() => agents.fetchTaskAgentRights(ids));
}

async function readPage(attempt: Attempt, id: number, source: Source): Promise<void> {
  const asked = [
    wiki.wikiDoc,
    wiki.wikiPageContent,
    wiki.wikiAttachments,
    wiki.wikiBacklinks,
    teamwork.wikiComments,
    teamwork.wikiReviewEvents,
    teamwork.wikiActionItems,
    teamwork.wikiWatch,
  ];
  for (const ask of asked) await attempt<unknown>(() => ask(id, source));
  await attempt(() => wiki.wikiExplorerPath(wiki.wikiPageKey(id), source));
  const revisions = await attempt(() => wiki.wikiRevisions(id, source));
  const [newest] = revisions ?? [];
  if (newest) await attempt(() => wiki.wikiRevisionContent(newest.id, source));
}

async function readWiki(attempt: Attempt, source: Source): Promise<void> {
  await attempt(() => wiki.wikiFavouritesAndRecent(source));
  await attempt(() => wiki.wikiMyWork(source));
  await attempt(() => wikiNotices(source));
  await attempt(() => myOpenHandoffs(source));
  await attempt(() => teamwork.wikiMentionUsers('', source));
  const waiting = (await attempt(() => wiki.wikiExplorerRoots(source))) ?? [];
  const pages: WikiNode[] = [];
  while (waiting.length > 0 && pages.length < PAGES) {
    const node = waiting.shift()!;
    if (node.type === 'page') pages.push(node);
    if (node.has_children) waiting.push(...((await attempt(() => wiki.wikiExplorerChildren(node.key, source))) ?? []));
  }
  for (const { id } of pages) await readPage(attempt, id, source);
  const [first] = pages;
  if (!first) return;
  await attempt(() => wiki.searchWiki(first.title, source));
  await attempt(() => searchWikiPages(first.title, source));
}

async function readDesktopOnly(attempt: Attempt): Promise<void> {
  await attempt(fetchMyProfile);
  await attempt(listTodos);
  await attempt(agents.fetchAgentProfiles);
  await attempt(() => agents.fetchThreads({ days: DAYS }));
}

export async function readEverything(attempt: Attempt, source: Source): Promise<void> {
  if (source === SOURCE_DESKTOP) await readDesktopOnly(attempt);
  await attempt(() => loadDueTasks(source));
  const { projects = [] } = (await attempt(() => fetchProjects(source))) ?? {};
  for (const summary of projects.slice(0, PROJECTS)) {
    const project = await attempt(() => resolveProject(summary.uniqId, source));
    if (project) await readProject(attempt, summary, project);
  }
  await readWiki(attempt, source);
}
