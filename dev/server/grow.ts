/*
 * Fills a world with generated records until a list, page or file has the size that the caller
 * asks for. The entries for lists count what is there and add only the difference, so a repeated
 * call with the same size adds nothing. The entries for a wiki page and for files add one record
 * at every call and use the size as its length. The records hang from fixed ids, which the world
 * has to hold beforehand.
 */
import type { Clock } from './core/clock.js';
import { uid } from './data/kind.js';
import { SESSION_STATUSES } from './data/agents.js';
import { addPastSession } from './data/sample-agents.js';
import { blankDefect } from './data/test-lab.js';
import { bookKey, emptyPage } from './data/wiki.js';
import type { Id } from './records.js';
import { newTask } from './task-changes.js';
import type { World } from './world.js';

type Grower = (world: World, size: number, clock: Clock) => void;

const PROJECT = 11;
const TASK = 4;
const EPIC_TASK = 1;

/** Each entry adds records until there are `size` of them. */
const table = {
  /** In project 11; three of ten are Ann's. */
  tasks(world, size, clock) {
    // Rows made by epicRows are in this project too, so they count here and leave fewer to add.
    const before = world.tasks.where(task => task.project_id === PROJECT);
    let own = before.filter(task => task.assign_to === 7).length;
    for (let count = before.length + 1; count <= size; count += 1) {
      // Ann gets a task whenever she has fewer than three tenths, rounded down. From an empty
      // project those are tasks 4, 7 and 10: at 4 the share is floor(1.2) = 1 and she has 0. If
      // she starts above her share, user 8 gets the new tasks until the share catches up.
      const mine = own < Math.floor(count * 0.3);
      if (mine) own += 1;
      const assign_to = mine ? 7 : 8;
      // The status goes round with the count: 1 gives 2, 2 gives 3 and 3 gives 1.
      world.tasks.put(
        newTask(world, clock.iso(), {
          project_id: PROJECT,
          title: `Task ${count}`,
          type_id: 2,
          assign_to,
          custom_status_id: (count % 3) + 1,
        }),
      );
    }
  },
  /** Under epic 1. */
  epicRows(world, size, clock) {
    for (let count = world.tasks.where(task => task.epic_id === EPIC_TASK).length + 1; count <= size; count += 1) {
      world.tasks.put(
        newTask(world, clock.iso(), { project_id: PROJECT, title: `Part ${count}`, type_id: 2, epic_id: EPIC_TASK }),
      );
    }
  },
  /** Of task 4. */
  comments(world, size, clock) {
    for (let count = world.comments.where(comment => comment.task_id === TASK).length + 1; count <= size; count += 1) {
      world.comments.add({ task_id: TASK, user_id: 8, body: `Comment ${count}`, created: clock.iso() });
    }
  },
  /** Of task 4. */
  defects(world, size, clock) {
    for (let count = world.defectLinks.where(link => link.task_id === TASK).length + 1; count <= size; count += 1) {
      // The number counts the defects of the whole world, but the title counts those of task 4, so
      // the two can differ.
      const fields = {
        ...blankDefect(clock.iso()),
        project_id: PROJECT,
        defect_no: world.defects.size + 1,
        title: `Defect ${count}`,
      };
      // The inner add runs first, because the link needs the id of the new defect.
      world.defectLinks.add({ defect_id: world.defects.add(fields).id, task_id: TASK });
    }
  },
  /** Ann's, on task 4; a new day after every fourth. */
  timeLogs(world, size, clock) {
    // Counts the logs of the whole world, whatever their user or task.
    while (world.timeLogs.size < size) {
      // Read before the add, so it starts at 0 in an empty world: logs 0 to 3 fall on day 0 and
      // logs 4 to 7 on day -1.
      const at = world.timeLogs.size;
      world.timeLogs.add({
        user_id: 7,
        project_id: PROJECT,
        task_id: TASK,
        task_date: clock.day(-Math.floor(at / 4)),
        start_time: '00:00:00',
        end_time: '23:59:00',
        total_hours: 3600,
        break_time: 0,
        is_billable: 1,
        description: `Log ${at + 1}`,
      });
    }
  },
  /** On the Agent Board, in every status, all of the last week. */
  sessions(world, size, clock) {
    const tasks = world.tasks.where(task => task.project_id === PROJECT);
    while (world.agentSessions.size < size) {
      const at = world.agentSessions.size;
      // The fifth argument runs from 0 to 99 / 16 = 6.1875 and starts again with every hundredth
      // session, so it stays below 7 at any size. Session 103 gets 3 / 16 and the status at index
      // 3.
      addPastSession(world, clock, tasks, at, (at % 100) / 16, SESSION_STATUSES[at % 5] ?? 'idle');
    }
  },
  projects(world, size) {
    const model = world.projects.need(PROJECT);
    while (world.projects.size < size) {
      // Read anew in each round, since unique id, name and short name are built from it too.
      // Fields not set below come from project 11. Id 20 gives "Project 20", "P20" and an inactive
      // project.
      const id = world.projects.nextId;
      const isActive = id % 10 === 0 ? 0 : 1;
      world.projects.put({
        ...model,
        id,
        uniqId: uid(world.kind, 'project', id),
        name: `Project ${id}`,
        shortName: `P${id}`,
        isActive,
      });
    }
  },
  checklistTemplates(world, size) {
    for (let count = world.checklistTemplates.size + 1; count <= size; count += 1) {
      const items = [`First step of ${count}`, `Second step of ${count}`];
      world.checklistTemplates.add({ name: `Template ${count}`, groupId: 1, autoAttach: false, active: true, items });
    }
  },
  /** One more page in the book of project 11, with that many characters. */
  wikiPage(world, size, clock) {
    const content = '<p>A long page is read in parts, saved as a whole and searched to its end.</p>\n';
    // repeat drops the fraction and padEnd fills the rest with dots, which makes the length exact.
    // The sentence has 79 characters, so a size of 200 gives two copies (158) and 42 dots, and a
    // size of 50 gives dots alone.
    const page = world.wiki.pages.add({
      ...emptyPage(8, clock.iso()),
      space_id: 1,
      parent: bookKey(1),
      title: `${size} characters`,
      content: content.repeat(size / content.length).padEnd(size, '.'),
    });
    return page.id;
  },
  /** One more file of task 4, with that many bytes. */
  file: (world, size, clock) => addFile(world, size, clock, false),
  /** The same, sent without its length. */
  unsizedFile: (world, size, clock) => addFile(world, size, clock, true),
} satisfies Record<string, Grower>;

/**
 * Because the table is checked with satisfies and not annotated, its exact names survive and form
 * this union.
 */
export type Growth = keyof typeof table;

/**
 * Gives every entry the same signature. Its result is void, so callers do not see the ids that
 * wikiPage and the file entries return.
 */
export const growers: Record<Growth, Grower> = table;

/**
 * The bytes are all zero: only their number matters, and the name repeats it.
 */
function addFile(world: World, size: number, clock: Clock, unsized: boolean): Id {
  return world.files.add({
    task_id: TASK,
    name: `${size}.png`,
    type: 'image/png',
    bytes: Buffer.alloc(size),
    user_id: 8,
    created: clock.iso(),
    comment_id: null,
    unsized,
  }).id;
}
