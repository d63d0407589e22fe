// Requests for the wiki pages of tasks.
import { listOf, numberOf, recordOf } from '#contract/values.js';
import { flagOf } from './readers.js';
import type { Source } from './source.js';
import type { TaskDetail } from './task-detail.js';
import { saveKeepingRows } from './user-busy.js';
import { readLinkedPage, readPageHit, readSpace, type LinkedPage, type PageHit, type WikiSpace } from './wiki-records.js';
import { wikiGet, wikiPost, wikiRows } from './wiki-request.js';

/** The pages of one task, or of up to 20 tasks. A page that belongs to several of them is returned only once. */
export async function fetchTaskWikiPages(tasks: number | readonly number[], source: Source): Promise<LinkedPage[]> {
  const target = typeof tasks === 'number' ? { target_id: tasks } : { target_ids: tasks.join(',') };
  return (await wikiRows('wiki-for-target', 'documents', source, { target_type: 'task', ...target })).map(readLinkedPage);
}

export async function searchWikiPages(text: string, source: Source): Promise<PageHit[]> {
  return (await wikiRows('search', 'results', source, { q: text })).map(readPageHit);
}

export const linkWikiPage = (pageId: number, taskId: number, source: Source) =>
  wikiPost('link-task', source, { document_id: pageId, task_id: taskId });

export const unlinkWikiPage = (pageId: number, taskId: number, source: Source) =>
  saveKeepingRows(() => wikiPost('unlink', source, { document_id: pageId, target_type: 'task', target_id: taskId }));

export interface SpaceChoices {
  /** The spaces of the task's project, which are listed first. */
  own: WikiSpace[];
  others: WikiSpace[];
  /** The project has no space, and the user may create one. */
  offersNew: boolean;
}

export async function fetchSpaceChoices({ project, source }: TaskDetail): Promise<SpaceChoices> {
  const answer = await wikiGet('spaces', source);
  const spaces = listOf(answer['spaces']).map(readSpace);
  const isOwn = (space: WikiSpace) => space.project_id === Number(project.id);
  const own = spaces.filter(isOwn);
  const others = spaces.filter(space => !isOwn(space));
  return { own, others, offersNew: own.length === 0 && flagOf(recordOf(answer['permissions'])['manageSpaces']) };
}

function createdId(answer: Record<string, unknown>): number {
  const id = numberOf(answer['id'] ?? recordOf(answer['doc'])['id']);
  if (id === null) throw new Error('The wiki did not say what it has created.');
  return id;
}

/** Returns the id of the project's space. It is created only if there is none: an earlier try may have lost its answer. */
export async function projectWikiSpace(task: TaskDetail): Promise<number> {
  const { own, offersNew } = await fetchSpaceChoices(task);
  if (own[0]) return own[0].id;
  if (!offersNew)
    throw new Error('This project has no wiki space, and you cannot create one. Ask an admin to add a space for it.');
  const { project, source } = task;
  const description = `Shared docs for ${project.name}: specs, screens, decisions and how-tos.`;
  return createdId(await wikiPost('spaces/save', source, { name: project.name, project_id: project.id, description }));
}

/** Returns the id of the new page. */
export const createWikiPage = async (spaceId: number, title: string, source: Source): Promise<number> =>
  createdId(await wikiPost('doc-create', source, { space_id: spaceId, title }));
