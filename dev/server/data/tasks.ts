/*
 * Defines the records around a task and builds the tables that a world starts with. The wording
 * depends on the kind of world, while ids, people and relations are the same in both. Task 4 is
 * the centre: the comments, the file, the activities and the checklist all belong to it. Times are
 * given relative to the clock, so the data keeps its age whenever a server is started.
 */
import type { Clock } from '../core/clock.js';
import { screenshot } from '../core/picture.js';
import { Table } from '../core/table.js';
import type { Day, Dependency, Html, Id, Iso, Uid } from '../records.js';
import { uid, type Kind } from './kind.js';
import { EPIC, FEATURE, STORY } from './projects.js';

/**
 * Relations to other records are held as ids, with null where there is none.
 */
export interface Task {
  id: Id;
  uniq_id: Uid;
  /**
   * In the starting tasks this equals the id.
   */
  case_no: number;
  project_id: Id;
  title: string;
  message: Html;
  type_id: Id;
  custom_status_id: Id;
  /**
   * A blank task has 1, the middle value.
   */
  priority: 0 | 1 | 2;
  assign_to: Id | null;
  /** The agent that the task is given to. */
  agent_profile_id: Id | null;
  milestone_id: Id | null;
  /**
   * Epic, feature and parent are themselves tasks in the same table, told apart by their type_id.
   */
  epic_id: Id | null;
  feature_id: Id | null;
  parent_task_id: Id | null;
  start_date: Day | null;
  /**
   * A day without a time, unlike the two timestamps below.
   */
  due_date: Day | null;
  /** In seconds. */
  estimated_hours: number;
  story_point: number;
  team_id: Id | null;
  labels: Id[];
  /** Who starred it. */
  starred: Id[];
  /** The tasks that this one waits for. */
  dependencies: { type: Dependency['type']; task_id: Id }[];
  created: Iso;
  /**
   * Equal to "created" on a blank task until something sets it.
   */
  updated: Iso;
}

/** A new task, without the values that differ between tasks. */
export const blankTask = (created: Iso) => ({
  message: '',
  custom_status_id: 1,
  priority: 1 as const,
  assign_to: null,
  agent_profile_id: null,
  milestone_id: null,
  epic_id: null,
  feature_id: null,
  parent_task_id: null,
  start_date: null,
  due_date: null,
  estimated_hours: 0,
  story_point: 0,
  team_id: null,
  labels: [],
  starred: [],
  dependencies: [],
  created,
  updated: created,
});

export interface TaskComment {
  id: Id;
  task_id: Id;
  user_id: Id;
  /**
   * Unlike the message of a task this is not HTML: the samples mark bold text with asterisks.
   */
  body: string;
  created: Iso;
}

/**
 * The content is kept in memory together with the record.
 */
export interface StoredFile {
  id: Id;
  task_id: Id;
  name: string;
  type: string;
  bytes: Buffer;
  user_id: Id;
  created: Iso;
  /** The comment that it came with. */
  comment_id: Id | null;
  /** Sent without saying how long it is. */
  unsized?: boolean;
}

export interface Activity {
  id: Id;
  task_id: Id;
  user_id: Id;
  /**
   * Worded to follow the name of the person, as in "created the task".
   */
  action: string;
  at: Iso;
}

/**
 * Runs from task_id to target_id, so the two are not interchangeable for a type such as "blocks".
 */
export interface Link {
  id: Id;
  task_id: Id;
  target_id: Id;
  type: string;
}

/** The possible relations of a link. The first one is the default. */
export const LINK_TYPES = ['related-to', 'duplicates', 'blocks'];

/**
 * The title at position n belongs to the task with id n + 1, so both kinds need eight titles in
 * the same order of roles: epic, feature, story, then the tasks.
 */
const WORDS = {
  desktop: {
    titles: [
      'Customer accounts',
      'Sign-in and recovery',
      'Sign in with a work account',
      'Fix login',
      'Test the login form on a phone',
      'Renew the certificate of the mail server',
      'Check the totals on April invoices',
      'Remove the old pricing page',
    ],
    message:
      '<p>After a password change the login form says <em>"Session expired"</em> and keeps saying it.</p>' +
      '<ol><li>Change the password in the profile.</li><li>Sign out, then sign in with the new one.</li></ol>' +
      '<p>Expected: the dashboard. It works again once the cookies are gone.</p>',
    comments: [
      'I can reproduce it in a private window too, so it is not the cache.',
      'The old session is still looked up by e-mail. **Every** password change runs into this, see the picture.',
    ],
    checklist: ['End all sessions after a password change', 'Say what went wrong in the form', 'Tell support about the fix'],
  },
  v4: {
    titles: [
      'Parcel tracking',
      'Delivery messages',
      'See where my parcel is',
      'Fix parcel map',
      'Test the map on a slow connection',
      'Update the list of carriers',
      'Call the depot about missing scans',
      'Archive the orders of last year',
    ],
    message:
      '<p>The map shows the depot instead of the van once a parcel has been scanned twice.</p>' +
      '<p>Expected: the last scan wins, whatever the order in which scans arrive.</p>',
    comments: ['Two customers called about this today.', 'The scans arrive out of order. **Sorting by time** should do.'],
    checklist: ['Sort the scans by their own time', 'Show when the place was last seen', 'Answer the two customers'],
  },
};

/** The tasks of project 11, with everything that belongs to task 4. */
export function startTasks(kind: Kind, clock: Clock) {
  const words = WORDS[kind];
  // Later fields win: the blank values come first, then these defaults, then what the caller
  // passes. All tasks are 20 days old, and the last change lies a quarter of a day back per id, so
  // task 1 was changed 6 hours ago and task 8 two days ago.
  const task = (id: Id, fields: Partial<Task>): Task => ({
    ...blankTask(clock.iso(-20)),
    id,
    uniq_id: uid(kind, 'task', id),
    case_no: id,
    project_id: 11,
    title: words.titles[id - 1] ?? '',
    type_id: 2,
    updated: clock.iso(-id / 4),
    ...fields,
  });
  // Shared by tasks 3, 4 and 5. Together with the parents this makes one chain: epic 1, feature 2,
  // story 3, task 4 and its subtask 5.
  const tree = { epic_id: 1, feature_id: 2 };
  // Ids are written out because the records refer to each other: task 4 waits for task 6, and its
  // estimate of 5400 seconds is an hour and a half. The first comment is by user 8 from a day ago,
  // the second by user 7 three hours later. Links start empty.
  return {
    tasks: new Table<Task>('Task', [
      task(1, { type_id: EPIC, custom_status_id: 2, assign_to: 8 }),
      task(2, { type_id: FEATURE, custom_status_id: 2, epic_id: 1 }),
      task(3, { ...tree, type_id: STORY, custom_status_id: 2, assign_to: 8, milestone_id: 21, story_point: 8 }),
      task(4, {
        ...tree,
        parent_task_id: 3,
        message: words.message,
        custom_status_id: 2,
        priority: 0,
        assign_to: 7,
        milestone_id: 21,
        start_date: clock.day(-2),
        due_date: clock.day(3),
        estimated_hours: 5400,
        story_point: 3,
        labels: [1],
        dependencies: [{ type: 'FS', task_id: 6 }],
      }),
      task(5, { ...tree, parent_task_id: 4, assign_to: 8, milestone_id: 21, story_point: 1 }),
      task(6, { priority: 0, assign_to: 7, starred: [7], due_date: clock.day(-2), estimated_hours: 1800 }),
      task(7, { type_id: 1, assign_to: 7, milestone_id: 21, due_date: clock.day(), story_point: 2 }),
      task(8, { custom_status_id: 3, priority: 2, assign_to: 8, milestone_id: 20, story_point: 1 }),
    ]),
    labels: new Table<{ id: Id; name: string }>('Label', [
      { id: 1, name: 'security' },
      { id: 2, name: 'design' },
    ]),
    comments: new Table<TaskComment>(
      'Comment',
      words.comments.map((body, at) => ({ id: at + 1, task_id: 4, user_id: 8 - at, body, created: clock.iso(at / 8 - 1) })),
    ),
    files: new Table<StoredFile>('File', [
      {
        id: 1,
        task_id: 4,
        name: kind === 'desktop' ? 'login-form.png' : 'parcel-map.png',
        type: 'image/png',
        bytes: picture(),
        user_id: 7,
        created: clock.iso(-0.8),
        comment_id: null,
      },
    ]),
    links: new Table<Link>('Link'),
    activities: new Table<Activity>('Activity', [
      { id: 1, task_id: 4, user_id: 8, action: 'created the task', at: clock.iso(-20) },
      { id: 2, task_id: 4, user_id: 7, action: 'changed the status to Doing', at: clock.iso(-2) },
    ]),
  };
}

/**
 * Stays undefined until the first call of picture. After that every caller gets the same buffer,
 * so writing into it would change the file in all worlds of the process.
 */
let drawn: Buffer | undefined;
/** Drawn once for all servers, as a test file starts many. */
export const picture = () => (drawn ??= screenshot());

export interface ChecklistGroup {
  id: Id;
  /** "task", "story" and the like, with the number of the record. */
  work_item_type: string;
  /**
   * Only unique together with work_item_type, as the records of each type may have their own
   * numbers.
   */
  work_item_id: Id;
  /** The group of the company's catalogue that it was made from. */
  checklist_group_id: Id | null;
  name: string;
  required: boolean;
}

export interface ChecklistItem {
  id: Id;
  /**
   * The only tie to a task is through the group, as an item does not name the task itself.
   */
  group_id: Id;
  label: string;
  is_checked: boolean;
}

/**
 * Group 1 hangs on task 4 from startTasks, and the items point to it by that id. Only the first
 * item is ticked, so the list starts as partly done.
 */
export const startChecklists = (kind: Kind) => ({
  checklistGroups: new Table<ChecklistGroup>('Checklist', [
    { id: 1, work_item_type: 'task', work_item_id: 4, checklist_group_id: null, name: 'To do', required: false },
  ]),
  checklistItems: new Table<ChecklistItem>(
    'Checklist item',
    WORDS[kind].checklist.map((label, at) => ({ id: at + 1, group_id: 1, label, is_checked: at === 0 })),
  ),
});
