import type { Clock } from './core/clock.js';
import { Table } from './core/table.js';
import { startAgents } from './data/agents.js';
import { startChecklistFramework } from './data/checklist-framework.js';
import type { Kind } from './data/kind.js';
import { startPeople } from './data/people.js';
import { startProjects, startSprints, startStatuses, startTypes } from './data/projects.js';
import { startChecklists, startTasks } from './data/tasks.js';
import { startWiki } from './data/wiki.js';
import { startTestLab } from './data/test-lab.js';
import type { TimeLog } from './data/time-logs.js';
import type { ContextEntry, Id, Todo } from './records.js';

/** All data of one server, as it starts. A family with its own records adds them here. */
export const createWorld = (kind: Kind, clock: Clock) => ({
  kind,
  people: startPeople(kind),
  projects: startProjects(kind, clock),
  statuses: startStatuses(),
  types: startTypes(kind),
  sprints: startSprints(kind, clock),
  ...startTasks(kind, clock),
  ...startChecklists(kind),
  ...startChecklistFramework(),
  contextEntries: new Table<ContextEntry>('Context entry'),
  wiki: startWiki(kind, clock),
  ...startAgents(),
  ...startTestLab(kind, clock),
  timeLogs: new Table<TimeLog>('Time log'),
  todos: new Table<Todo & { user_id: Id }>('To-do'),
  /** The highest case number of the deleted tasks, by project. */
  deletedCases: new Map<Id, number>(),
  /** Tasks that a test has locked, with the error that a write gets. */
  refusals: new Map<Id, string>(),
});

export type World = ReturnType<typeof createWorld>;
