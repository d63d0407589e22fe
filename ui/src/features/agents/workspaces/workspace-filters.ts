// Which workspaces match the search and the filters, and the choices in the filters.
import { grouped } from '#contract/grouped.js';
import { compareNames, searchFor } from '#contract/text.js';
import type { ItemRef, ResolvedWorkItem } from '../../../api/agent-board-records.js';
import { agentSourceName } from '../../../shared/format/labels.js';
import type { BoardFilterValues } from '../BoardFilterSelects.js';
import { workspaceAgents, type Workspace } from './group-workspaces.js';
import { WORKSPACE_STATUSES, workspaceName, workspaceStatus, type WorkspaceBoardFilters } from './workspace-board.js';

export interface Narrowing {
  search: string;
  filters: WorkspaceBoardFilters;
  scope: BoardFilterValues;
}

/**
 * Only the main sessions are searched, so the title of a subagent finds nothing. An agent can be
 * found by its id or by its display name. Without a linked item, its three fields are undefined.
 */
function matchesSearch({ branch, repo, root, topLevel }: Workspace, item: ResolvedWorkItem | undefined, search: string): boolean {
  const ofSessions = topLevel.flatMap(({ title, model, cli }) => [title, model, cli, agentSourceName(cli)]);
  return searchFor(search)(branch, repo, root, item?.key, item?.title, item?.project_name, ...ofSessions);
}

/**
 * No choice means no restriction; otherwise one shared value is enough. Chosen ["notes", "gone"]
 * thus accepts a workspace named "notes".
 */
const anyChosen = (chosen: readonly string[], values: readonly string[]) =>
  chosen.length === 0 || values.some(value => chosen.includes(value));
/**
 * Ids are compared as text, so the number 1 matches "1". A missing id passes only with "all",
 * which hides workspaces without a linked item as soon as a project, epic or story is chosen.
 */
const inScope = (chosen: string, id: string | number | undefined) => chosen === 'all' || chosen === id?.toString();

/** `item` is the item to which the workspace is linked. */
export const isVisible = (
  workspace: Workspace,
  item: ResolvedWorkItem | undefined,
  { search, filters, scope }: Narrowing,
): boolean =>
  matchesSearch(workspace, item, search) &&
  anyChosen(filters.statuses, [workspaceStatus(workspace)]) &&
  anyChosen(filters.agents, workspaceAgents(workspace)) &&
  anyChosen(filters.repos, [workspaceName(workspace)]) &&
  inScope(scope.project, item?.project_uniq_id) &&
  inScope(scope.epic, item?.epic?.id) &&
  inScope(scope.story, item?.story?.id);

/** The number of lists in which each value occurs, the most frequent first. */
function countByValue(lists: readonly string[][]): { value: string; count: number }[] {
  // The Set removes repeats within one list before the lists are joined. For [["a", "a"], ["a"]]
  // the count of "a" is 2, not 3.
  const values = lists.flatMap(list => [...new Set(list)]);
  return [...grouped(values, value => value)]
    .map(([value, same]) => ({ value, count: same.length }))
    .sort((a, b) => b.count - a.count || compareNames(a.value, b.value));
}

/**
 * Every status is listed in its fixed order, even with a count of 0, whereas agents and repos
 * appear only if some workspace has them.
 */
export const filterCounts = (workspaces: readonly Workspace[]) => ({
  statusCounts: WORKSPACE_STATUSES.map(value => ({
    value,
    count: workspaces.filter(workspace => workspaceStatus(workspace) === value).length,
  })),
  agents: countByValue(workspaces.map(workspaceAgents)),
  repos: countByValue(workspaces.map(workspace => [workspaceName(workspace)])),
});
export type FilterCounts = ReturnType<typeof filterCounts>;

export const itemLabel = ({ key, title }: Pick<ItemRef, 'key' | 'title'>): string => `${key} ${title}`;

/**
 * The Map leaves one option for each value; if the labels differ, the last one wins.
 */
const optionsOf = (labelsByValue: [string, string][]) =>
  [...new Map(labelsByValue)].map(([value, label]) => ({ value, label })).sort((a, b) => compareNames(a.label, b.label));

/** The projects of the linked items, and the epics and stories of those in the chosen project. */
export function scopeOptions(items: readonly ResolvedWorkItem[], project: string) {
  // With "all" as the project, every item is kept.
  const inProject = items.filter(item => inScope(project, item.project_uniq_id));
  // An item without an epic or story adds nothing, since flatMap drops the empty list. Ids become
  // text here, as inScope expects.
  const parents = (kind: 'epic' | 'story') =>
    optionsOf(inProject.flatMap(item => item[kind] ?? []).map(parent => [String(parent.id), itemLabel(parent)]));
  // The projects come from all items, not from inProject, so that the user can still switch to
  // another project.
  return {
    projects: optionsOf(items.map(item => [item.project_uniq_id, item.project_name])),
    epics: parents('epic'),
    stories: parents('story'),
  };
}
