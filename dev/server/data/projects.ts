/*
 * Builds the starting projects, workflow, task types and sprints for one of the two servers.
 * Record numbers are the same on both, while names, unique ids and some settings depend on `kind`.
 * Dates are offsets from the clock, so the data keeps its place relative to today. Sprints belong
 * to project 11, and people are referred to by the numbers of the account table.
 */
import type { Clock } from '../core/clock.js';
import { Table } from '../core/table.js';
import type { Bit, Day, Id, Sprint, Status, TaskType, Uid } from '../records.js';
import { uid, type Kind } from './kind.js';

export interface Project {
  id: Id;
  uniqId: Uid;
  name: string;
  /** "" for none: its tasks then have keys such as #4. */
  shortName: string;
  description: string;
  /** 4: completed. */
  status: 1 | 2 | 3 | 4;
  isActive: Bit;
  /**
   * The owner, who is also listed in `team` with the role Owner; in the data below the two agree.
   */
  userId: Id;
  startDate: Day | null;
  endDate: Day | null;
  /** The default task type. */
  task_type: Id | null;
  scrum: boolean;
  team: { id: Id; role: string }[];
}

/**
 * Named because the rows of `startTypes` use these numbers as ids; both servers have the same
 * ones.
 */
export const EPIC = 13;
export const STORY = 14;
export const FEATURE = 15;

/**
 * Each entry is read by position in `startProjects`: unique id, name, short name, description.
 */
const WORDS = {
  desktop: {
    alpha: ['p-alpha', 'Alpha', 'ALP', 'The customer portal: accounts, invoices and support in one place.'],
    beta: ['p-beta', 'Beta', '', 'Moving the old intranet pages to the new site.'],
  },
  v4: {
    alpha: ['p-vega', 'Vega', 'VEG', 'Parcel tracking for customers and drivers.'],
    beta: ['p-wren', 'Wren', 'WRN', 'Opening hours, stock and orders of the shops.'],
  },
} as const;

export function startProjects(kind: Kind, clock: Clock): Table<Project> {
  const [alpha, beta] = [WORDS[kind].alpha, WORDS[kind].beta];
  // On the desktop server the second project is the bare case: no short name, no default task type
  // and no scrum. On the other server it has all three.
  const plain = kind === 'desktop';
  return new Table<Project>('Project', [
    {
      id: 11,
      uniqId: alpha[0],
      name: alpha[1],
      shortName: alpha[2],
      description: alpha[3],
      status: 1,
      isActive: 1,
      userId: 7,
      startDate: clock.day(-60),
      endDate: clock.day(90),
      task_type: 2,
      scrum: true,
      team: [
        { id: 7, role: 'Owner' },
        { id: 8, role: 'Member' },
        { id: 9, role: 'Client' },
      ],
    },
    {
      id: 12,
      uniqId: beta[0],
      name: beta[1],
      shortName: beta[2],
      description: beta[3],
      status: 1,
      isActive: 1,
      userId: 8,
      startDate: null,
      endDate: null,
      task_type: plain ? null : 2,
      scrum: !plain,
      team: [
        { id: 8, role: 'Owner' },
        { id: 7, role: 'Member' },
      ],
    },
  ]);
}

/** The workflow, the same in every project. */
export const startStatuses = () =>
  new Table<Status>('Status', [
    { id: 1, name: 'New', color: '8b919d', status_master_id: 1, seq: 1 },
    { id: 2, name: 'Doing', color: '2f6fde', status_master_id: 2, seq: 2 },
    { id: 3, name: 'Done', color: '2e9e5b', status_master_id: 3, seq: 9 },
  ]);

/** Tasks may also have types that are not listed. */
export const startTypes = (kind: Kind) =>
  new Table<TaskType & { listed: boolean }>('Task type', [
    { id: 1, name: 'Bug', short_name: 'bug', listed: true },
    { id: 2, name: 'Task', short_name: 'dev', listed: true },
    { id: EPIC, name: 'Epic', short_name: 'ep', listed: kind === 'desktop' },
    { id: STORY, name: 'Story', short_name: 'sto', listed: kind === 'desktop' },
    { id: FEATURE, name: 'Feature', short_name: 'feat', listed: kind === 'desktop' },
  ]);

/**
 * The three sprints follow each other without a gap: days -19 to -6, -5 to 8, and 9 to 22. That
 * gives one completed, one running and one that has not started.
 */
export function startSprints(kind: Kind, clock: Clock): Table<Sprint> {
  // `from` is the first day relative to today. Adding 13 gives a sprint of 14 days, as both ends
  // count: -5 leads to 8.
  const sprint = (
    id: Id,
    from: number,
    rest: Pick<Sprint, 'title' | 'description' | 'is_started' | 'completed_date'>,
  ): Sprint => ({
    id,
    uniq_id: uid(kind, 'sprint', id),
    project_id: 11,
    start_date: clock.day(from),
    end_date: clock.day(from + 13),
    ...rest,
  });
  return new Table<Sprint>('Sprint', [
    sprint(20, -19, { title: 'S0', description: 'Find out what hurts most.', is_started: 1, completed_date: clock.day(-6) }),
    sprint(21, -5, { title: 'S1', description: 'Nobody is locked out any more.', is_started: 1, completed_date: null }),
    sprint(22, 9, { title: 'S2', description: '', is_started: 0, completed_date: null }),
  ]);
}
