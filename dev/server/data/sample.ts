/*
 * Extends a started world with sample records, beginning with the statuses and types that tasks
 * refer to. Tasks come next, because the wiki, the test work and the time logs look them up in the
 * world. Within a list of tasks, references are made by title and resolved to ids while the list
 * is worked through, so a task can only refer to one that is already stored.
 */
import type { Clock } from '../core/clock.js';
import type { Id, Iso } from '../records.js';
import { newTask } from '../task-changes.js';
import type { World } from '../world.js';
import { addAgentWork } from './sample-agents.js';
import { SAMPLE_TASKS, type SampleTask } from './sample-tasks.js';
import { addTestWork } from './sample-test-lab.js';
import { addTimeLogs } from './sample-time-logs.js';
import { addWiki } from './sample-wiki.js';

/** Adds more of everything, for people to look at. */
export function addSample(world: World, clock: Clock): void {
  // It shares master status 2 with other work under way, which addTasks uses to date the last
  // change.
  world.statuses.put({ id: 4, name: 'In review', color: 'b7791f', status_master_id: 2, seq: 3 });
  world.types.put({ id: 3, name: 'Change request', short_name: 'cr', listed: true });
  world.types.put({ id: 4, name: 'Research', short_name: 'rnd', listed: true });
  world.types.put({ id: 5, name: 'QA', short_name: 'qa', listed: true });
  // Must run before addWiki, which throws if a task that it names is not there, and before
  // addTestWork, which would leave defects out.
  addTasks(world, clock, 11, SAMPLE_TASKS[world.kind][11]);
  addTasks(world, clock, 12, SAMPLE_TASKS[world.kind][12]);
  addNotes(world, clock);
  addWiki(world, clock);
  addTestWork(world, clock);
  addTimeLogs(world, clock);
  if (world.kind === 'desktop') addAgentWork(world, clock);
}

function addTasks(world: World, clock: Clock, project_id: Id, samples: SampleTask[]): void {
  // Turns a title into an id within the same project. No title gives null, but an unknown one
  // throws, which also happens when the list names a task before its own entry.
  const named = (title: string | undefined): Id | null => {
    if (title === undefined) return null;
    const task = world.tasks.find(item => item.project_id === project_id && item.title === title);
    if (!task) throw new Error(`There is no sample task yet that is called ${title}`);
    return task.id;
  };
  for (const [at, sample] of samples.entries()) {
    // Tasks later in the list are newer. Work that is under way was changed within the last day.
    const age = (samples.length - at) / 2;
    const status = world.statuses.need(sample.status ?? 1);
    // An age of 5 gives 0.2 days for work under way and about 1.7 days otherwise. Both are less
    // than the age, so the change comes after the creation, which lies three days further back.
    const touched = status.status_master_id === 2 ? age / 25 : age / 3;
    const after = named(sample.after);
    const task = newTask(world, clock.iso(-age - 3), {
      project_id,
      title: sample.title,
      type_id: sample.type ?? 2,
      message: sample.text ?? '',
      custom_status_id: status.id,
      priority: sample.priority ?? 1,
      assign_to: sample.who ?? null,
      milestone_id: sample.sprint ?? null,
      epic_id: named(sample.epic),
      parent_task_id: named(sample.part),
      labels: sample.labels ?? [],
      dependencies: after ? [{ type: 'FS', task_id: after }] : [],
      due_date: sample.due === undefined ? null : clock.day(sample.due),
      estimated_hours: (sample.hours ?? 0) * 3600,
      story_point: sample.points ?? 0,
      starred: sample.starred ? [7] : [],
      updated: clock.iso(-touched),
    });
    world.tasks.put(task);
    // User 7 stands in as the one who acted if the task is assigned to nobody.
    const did = (action: string, time: Iso) =>
      world.activities.add({ task_id: task.id, user_id: sample.who ?? 7, action, at: time });
    did('created the task', task.created);
    // Status 1 is where a task starts, so there is no change to report.
    if (status.id !== 1) did(`changed the status to ${status.name}`, task.updated);
    const like = named(sample.like);
    if (like) world.links.add({ task_id: task.id, target_id: like, type: 'related-to' });
    // Comments lie 0.3, 0.15 and 0.1 days before the last change, so they are in order and none is
    // later than the change.
    for (const [nth, [user_id, body]] of (sample.comments ?? []).entries()) {
      world.comments.add({ task_id: task.id, user_id, body, created: clock.iso(-touched - 0.3 / (nth + 1)) });
    }
    if (sample.steps) addChecklist(world, task.id, sample.steps);
  }
}

function addChecklist({ checklistGroups, checklistItems }: World, work_item_id: Id, steps: string[]): void {
  const owner = { work_item_type: 'task', work_item_id, checklist_group_id: null };
  const { id } = checklistGroups.add({ ...owner, name: 'To do', required: false });
  for (const step of steps) {
    // A leading "x " marks a step as done and is cut from the label: "x Call them" becomes a
    // ticked "Call them".
    checklistItems.add({ group_id: id, label: step.replace(/^x /, ''), is_checked: step.startsWith('x ') });
  }
}

const PRICES = `article,price
Basic,9.00
Team,29.00
Company,99.00
`;

/** Ann's own list, what agents are told, and a file that can be read in a preview. */
function addNotes(world: World, clock: Clock): void {
  // Task 8 is one of the tasks that the world starts with, not one from the sample lists.
  const file = {
    task_id: 8,
    name: world.kind === 'desktop' ? 'old-prices.csv' : 'old-tariffs.csv',
    type: 'text/csv',
    bytes: Buffer.from(PRICES),
    user_id: 8,
  };
  world.files.add({ ...file, created: clock.iso(-9), comment_id: null });
  world.contextEntries.add({
    title: 'How we write',
    body: 'Short sentences. Say what happened, then what to do about it. British spelling.',
    project_id: null,
    is_active: true,
  });
  world.contextEntries.add({
    title: 'Tests',
    body: 'Every bug fix brings a test that fails without it. Run the whole suite before you hand a task on.',
    project_id: 11,
    is_active: true,
  });
  const labels = [
    'Answer Cy about the order numbers',
    'Book a room for the review',
    'Read the notes of the last retrospective',
    'Send the receipts of the trip to York',
    'Renew the parking permit',
    'Ask Bo which backup he restored',
  ];
  for (const [at, label] of labels.entries()) {
    // Ticks the second and the fifth of the six entries.
    const done = at % 3 === 1;
    // Entries were created half a day apart, from 3 days to 0.5 days ago. Completion at 0.1 days
    // ago is therefore later than any creation.
    world.todos.add({
      user_id: 7,
      label,
      is_completed: done,
      completed_at: done ? clock.iso(-0.1) : null,
      created: clock.iso((at - labels.length) / 2),
      position: at + 1,
    });
  }
}
