// Sorts and groups the tasks of all projects for My Work.
import { compareNames } from '#contract/text.js';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { daysBetween, localDay, today as todayOf } from '../../shared/format/dates.js';
import { priorityStyle } from '../../shared/tasks/task-badges.js';

/**
 * The literal values form the type below, and the table of headings must have an entry for each of
 * them, so a new option does not compile until it has a heading.
 */
export const MY_WORK_GROUP_BY_OPTIONS = [
  { value: 'due', label: 'Due date' },
  { value: 'sprint', label: 'Sprint' },
  { value: 'project', label: 'Project' },
  { value: 'priority', label: 'Priority' },
] as const;
export type MyWorkGroupBy = (typeof MY_WORK_GROUP_BY_OPTIONS)[number]['value'];

/**
 * The order of the keys is the order of the groups on screen, since a bucket's rank is its
 * position here: 0 for overdue up to 4 for none.
 */
const MY_WORK_DUE_BUCKETS = {
  overdue: 'Overdue',
  today: 'Today',
  week: 'This week',
  later: 'Later',
  none: 'No due date',
};
type DueBucket = keyof typeof MY_WORK_DUE_BUCKETS;
const dueBuckets = Object.keys(MY_WORK_DUE_BUCKETS) as DueBucket[];

/** The week ends on Sunday. */
function dueBucketOf(due: Date | null, today: Date): DueBucket {
  if (!due) return 'none';
  const days = daysBetween(today, due);
  if (days < 0) return 'overdue';
  if (days === 0) return 'today';
  // getDay() is 0 on Sunday. On a Wednesday (7 - 3) % 7 gives 4, so tasks due in one to four days
  // are in this week. On a Sunday the remainder makes 7 a 0, and tomorrow is already "later".
  return days <= (7 - today.getDay()) % 7 ? 'week' : 'later';
}

/** 0 High, 1 Medium, 2 Low, by the bars that are shown, since the server may send other values. */
const priorityOf = ({ task }: MyTaskItem) => 3 - priorityStyle(task.priority).bars;

interface Heading {
  key: string;
  label: string;
  hint?: string;
  /** Groups are sorted by the first different number, then by their labels. */
  rank: readonly number[];
}

export interface MyWorkGroup extends Heading {
  items: readonly MyTaskItem[];
}

/**
 * The first rank number puts running sprints (0) before those not started (1) and the backlog (2).
 * The second is the start day, with Infinity for a sprint without one, so it comes last among its
 * kind. Source and project are part of the key because sprint ids can repeat; the backlog has one
 * key for all projects.
 */
function sprintHeading({ source, projectId, projectName, sprint }: MyTaskItem): Heading {
  if (!sprint) return { key: 'backlog', label: 'Backlog', hint: 'Not in a sprint', rank: [2, 0] };
  return {
    key: `${source} ${projectId}:${sprint.id}`,
    label: sprint.title,
    hint: projectName,
    rank: [sprint.is_started ? 0 : 1, localDay(sprint.start_date)?.getTime() ?? Infinity],
  };
}

/**
 * One function per grouping, which turns a task into the heading of its group. Tasks with equal
 * keys share a group, so the label and the rank have to follow from the same data as the key.
 */
const headings: Record<MyWorkGroupBy, (item: MyTaskItem, today: Date) => Heading> = {
  due({ task }, today) {
    const bucket = dueBucketOf(localDay(task.due_date), today);
    return { key: bucket, label: MY_WORK_DUE_BUCKETS[bucket], rank: [dueBuckets.indexOf(bucket)] };
  },
  sprint: sprintHeading,
  // The ranks are all equal, which leaves the order to the labels.
  project: ({ source, projectId, projectName }) => ({ key: `${source} ${projectId}`, label: projectName, rank: [0] }),
  // Key and rank come from the displayed bars, so different raw values that look the same share
  // one group.
  priority: item => ({
    key: String(priorityOf(item)),
    label: `${priorityStyle(item.task.priority).label} priority`,
    rank: [priorityOf(item)],
  }),
};

/** A difference would not work: for two tasks without a due date, it is not a number. */
const order = (a: number, b: number) => Number(a > b) - Number(a < b);

/**
 * Compares ranks number by number, so both must come from the same grouping and have the same
 * length. [0, 5] precedes [1, 2] by the first number. Two sprints that are not started and have no
 * date both have [1, Infinity]; no number differs, and the labels decide.
 */
function byHeading(a: Heading, b: Heading): number {
  const place = a.rank.findIndex((value, at) => value !== b.rank[at]);
  return place < 0 ? compareNames(a.label, b.label) : order(a.rank[place]!, b.rank[place]!);
}

/**
 * Infinity puts tasks without a due date behind all dated ones.
 */
const dueTime = ({ task }: MyTaskItem) => localDay(task.due_date)?.getTime() ?? Infinity;

/**
 * The first task with a key creates its group and supplies the heading; later ones are appended.
 * The lists are new arrays, so sorting them leaves the caller's items as they were.
 */
export function groupMyTasks(items: readonly MyTaskItem[], groupBy: MyWorkGroupBy, now: number): MyWorkGroup[] {
  const today = todayOf(now);
  const groups = new Map<string, Heading & { items: MyTaskItem[] }>();
  for (const item of items) {
    const heading = headings[groupBy](item, today);
    const group = groups.get(heading.key) ?? { ...heading, items: [] };
    group.items.push(item);
    groups.set(heading.key, group);
  }
  // The second comparison runs when the first gives 0, that is, for tasks due on the same day or
  // both without a date. Sorting is stable, so full ties keep the order of the input.
  for (const group of groups.values())
    group.items.sort((a, b) => order(dueTime(a), dueTime(b)) || order(priorityOf(a), priorityOf(b)));
  return [...groups.values()].sort(byHeading);
}
