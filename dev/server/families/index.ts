import type { Family } from '../core/route.js';
import { backlogs } from './backlog.js';
import { people } from './people.js';
import { projects } from './projects.js';
import { browserSignIn, deviceCheck, deviceTokens, loginForm, webPages } from './sign-in.js';
import { sprints } from './sprints.js';
import { taskLists } from './task-lists.js';
import { taskParts } from './task-parts.js';
import { tasks } from './tasks.js';
import { todos } from './todos.js';
import { wikiExplorer } from './wiki-explorer.js';
import { wikiAppend, wikiPages } from './wiki-pages.js';
import { wikiTeamwork } from './wiki-teamwork.js';

/** Every call that the servers answer. A new family is one more line. */
export const families: Family[] = [
  browserSignIn,
  loginForm,
  webPages,
  deviceTokens,
  deviceCheck,
  people,
  projects,
  taskLists,
  backlogs,
  tasks,
  taskParts,
  sprints,
  todos,
  wikiExplorer,
  wikiPages,
  wikiAppend,
  wikiTeamwork,
];
