/*
 * Answers two lookups over the tasks of a world and changes nothing in it. A search gives a flat
 * list of matching tasks, while a resolve gives an object keyed by the refs that were asked for.
 * Both take key and title from itemRef, so a search matches the same text that it sends back.
 */
import { projectByUid, seenProjects, taskByName } from '../access.js';
import { isStory, itemRef, storyOf } from '../agent-rows.js';
import { Refusal } from '../core/refusal.js';
import { get, type Call, type Family } from '../core/route.js';
import type { Task } from '../data/tasks.js';
import type { ResolvedItem, WorkItem } from '../records.js';
import { isEpic, isFeature } from '../task-rows.js';

/** Finding the task that a session belongs to. */
export const workItems: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [get('/agent-board/api/work-items/search', search), get('/agent-board/api/work-items/resolve', resolve)],
};

/**
 * A task that isFeature accepts is left out of "task" and has no entry of its own, so it may turn
 * up only in a search without a kind.
 */
const KINDS: Record<string, (task: Task) => boolean> = {
  task: task => !isEpic(task) && !isStory(task) && !isFeature(task),
  story: isStory,
  epic: isEpic,
};

function search(call: Call): WorkItem[] {
  const { query, world } = call;
  const text = query.text('q').trim().toLowerCase();
  // The length is taken after trimming, so " a " counts as one character and is refused.
  if (text.length < 2) throw new Refusal(400, 'Type at least 2 characters.');
  const isKind = query.has('kind') ? KINDS[query.one('kind', Object.keys(KINDS))] : () => true;
  const projects = query.has('project') ? [projectByUid(call, query.line('project'))] : seenProjects(call);
  // This map is also the filter: a task whose project is not in it is dropped below.
  const names = new Map(projects.map(({ id, name }) => [id, name]));
  return [...world.tasks].flatMap(task => {
    const project_name = names.get(task.project_id);
    if (project_name === undefined || !isKind?.(task)) return [];
    const item = itemRef(world, task);
    if (!item.title.toLowerCase().includes(text) && !item.key.toLowerCase().includes(text)) return [];
    const type_short_name = world.types.need(task.type_id).short_name;
    return [{ ...item, uniq_id: task.uniq_id, type_short_name, project_name }];
  });
}

/**
 * A ref that names no task is left out of the answer and does not fail the others, and a ref sent
 * twice gives one entry.
 */
function resolve(call: Call): Record<string, ResolvedItem> {
  const { query, world } = call;
  const refOf = (task: Task | undefined) => (task ? itemRef(world, task) : null);
  const found = query.joined('refs').flatMap((ref): [string, ResolvedItem][] => {
    const task = taskByName(call, ref);
    if (!task) return [];
    const project = world.projects.need(task.project_id);
    const { key, title } = itemRef(world, task);
    const epic = refOf(world.tasks.get(task.epic_id));
    const story = refOf(storyOf(world, world.tasks.get(task.parent_task_id)));
    return [[ref, { key, title, project_name: project.name, project_uniq_id: project.uniqId, epic, story }]];
  });
  return Object.fromEntries(found);
}
