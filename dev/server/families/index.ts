import type { Family } from '../core/route.js';
import { agentBoard } from './agent-board.js';
import { agentProfiles } from './agent-profiles.js';
import { agentReports } from './agent-report.js';
import { backlogs } from './backlog.js';
import { deviceTokens, devices } from './devices.js';
import { checklistFramework } from './checklist-framework.js';
import { checklists } from './checklists.js';
import { contextEntries } from './context-entries.js';
import { people } from './people.js';
import { projects } from './projects.js';
import { browserSignIn, loginForm, webPages } from './sign-in.js';
import { sprints } from './sprints.js';
import { taskLists } from './task-lists.js';
import { taskParts } from './task-parts.js';
import { tasks } from './tasks.js';
import { testLab } from './test-lab.js';
import { timeLogs } from './time-logs.js';
import { todos } from './todos.js';
import { workItems } from './work-items.js';
import { wikiExplorer } from './wiki-explorer.js';
import { wikiAppend, wikiPages } from './wiki-pages.js';
import { wikiTeamwork } from './wiki-teamwork.js';

/** All calls that the servers answer. */
export const families: Family[] = [
  browserSignIn,
  loginForm,
  webPages,
  deviceTokens,
  devices,
  people,
  projects,
  taskLists,
  backlogs,
  tasks,
  taskParts,
  sprints,
  todos,
  checklists,
  checklistFramework,
  contextEntries,
  agentProfiles,
  agentBoard,
  agentReports,
  workItems,
  testLab,
  timeLogs,
  wikiExplorer,
  wikiPages,
  wikiAppend,
  wikiTeamwork,
];
