import type { Clock } from '../core/clock.js';
import type { Id } from '../records.js';
import { newTask } from '../task-changes.js';
import type { World } from '../world.js';
import { addAgentWork } from './sample-agents.js';
import { SAMPLE_TASKS, type SampleTask } from './sample-tasks.js';
import { addTestWork } from './sample-test-lab.js';
import { addTimeLogs } from './sample-time-logs.js';
import { addWiki } from './sample-wiki.js';

/** More of everything, for people to look at. */
export function addSample(world: World, clock: Clock): void {
  world.statuses.put({ id: 4, name: 'In review', color: 'b7791f', status_master_id: 2, seq: 3 });
  world.types.put({ id: 3, name: 'Change request', short_name: 'cr', listed: true });
  world.types.put({ id: 4, name: 'Research', short_name: 'rnd', listed: true });
  world.types.put({ id: 5, name: 'QA', short_name: 'qa', listed: true });
  addTasks(world, clock, 11, SAMPLE_TASKS[world.kind][11]);
  addTasks(world, clock, 12, SAMPLE_TASKS[world.kind][12]);
  addNotes(world, clock);
  addWiki(world, clock);
  addTestWork(world, clock);
  addTimeLogs(world, clock);
  if (world.kind === 'desktop') addAgentWork(world, clock);
}

function addTasks(world: World, clock: Clock, project_id: Id, samples: SampleTask[]): void {
  for (const [at, sample] of samples.entries()) {
    // The later in the list, the younger, and touched the more recently.
    const age = (samples.length - at) / 2;
    const epic = world.tasks.find(task => task.project_id === project_id && task.title === sample.epic);
    const task = newTask(world, clock.iso(-age - 3), {
      project_id,
      title: sample.title,
      type_id: sample.type ?? 2,
      message: sample.text ?? '',
      custom_status_id: sample.status ?? 1,
      priority: sample.priority ?? 1,
      assign_to: sample.who ?? null,
      milestone_id: sample.sprint ?? null,
      epic_id: epic?.id ?? null,
      due_date: sample.due === undefined ? null : clock.day(sample.due),
      estimated_hours: (sample.hours ?? 0) * 3600,
      story_point: sample.points ?? 0,
      starred: sample.starred ? [7] : [],
      updated: clock.iso(-age / 3),
    });
    world.tasks.put(task);
    world.activities.add({ task_id: task.id, user_id: sample.who ?? 7, action: 'created the task', at: task.created });
    for (const [user_id, body] of sample.comments ?? []) {
      world.comments.add({ task_id: task.id, user_id, body, created: clock.iso(-age / 3) });
    }
  }
}

const PRICES = `article,price
Basic,9.00
Team,29.00
Company,99.00
`;

/** Ann's own list, what agents are told, and a file that can be read in a preview. */
function addNotes(world: World, clock: Clock): void {
  const file = { task_id: 8, name: 'old-prices.csv', type: 'text/csv', bytes: Buffer.from(PRICES), user_id: 8 };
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
  const labels = ['Answer Cy about the order numbers', 'Book a room for the review', 'Read the notes of the last retrospective'];
  for (const [at, label] of labels.entries()) {
    const done = at === 1;
    world.todos.add({
      user_id: 7,
      label,
      is_completed: done,
      completed_at: done ? clock.iso(-0.1) : null,
      created: clock.iso(-1),
      position: at + 1,
    });
  }
}
