// Every tool for project data, in the order in which agents see them.
import type { ToolKind } from '../../contract/bridge.js';
import { checklistTools } from './checklists.js';
import { defectTools } from './defects.js';
import { handoffTools } from './handoff.js';
import { projectTools } from './projects.js';
import { scrumTools } from './scrum.js';
import { taskTools } from './tasks.js';
import { testCaseTools } from './test-cases.js';
import { timelogTools } from './timelogs.js';
import type { ToolDefinition } from './tool.js';
import { wikiCollabTools } from './wiki-collab.js';
import { wikiTools, type WikiToolOptions } from './wiki.js';

export const buildCatalog = (options: WikiToolOptions): readonly ToolDefinition[] => [
  ...projectTools,
  ...taskTools,
  ...scrumTools,
  ...timelogTools,
  ...checklistTools,
  ...defectTools,
  ...testCaseTools,
  ...wikiTools(options),
  ...wikiCollabTools,
  ...handoffTools,
];

/** With these, an agent whose connection lists few tools can use all others. */
export const META_TOOLS: readonly { name: string; kind: ToolKind }[] = [
  { name: 'find_tools', kind: 'read' },
  { name: 'run_tool', kind: 'update' },
];

/** The tools that a lean connection lists. Agents find the others with find_tools. */
export const CORE_TOOL_NAMES: readonly string[] = [
  'list_projects',
  'get_project',
  'get_current_user',
  'list_tasks',
  'search_tasks',
  'get_task',
  'create_task',
  'update_task',
  'list_task_statuses',
  'add_task_comment',
  'list_task_comments',
  'search_wiki',
  'get_wiki_page',
  'list_task_wiki_pages',
  'create_handoff',
  'list_task_handoffs',
];
