/*
 * Shows the filters for status, agent and repository as one menu with check boxes and counts. It
 * holds no state: the filters come in as a prop, and each change hands the parent a complete new
 * filters object. The status section is always there, while the other two appear only if they have
 * options.
 */
import type { ReactNode } from 'react';
import { ListFilter } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { Menu } from '../../../kit/menu.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { agentSourceName } from '../../../shared/format/labels.js';
import { WORKSPACE_STATUS_LABELS, type WorkspaceBoardFilters } from './workspace-board.js';
import type { FilterCounts } from './workspace-filters.js';

interface WorkspaceFilterMenuProps extends FilterCounts {
  filters: WorkspaceBoardFilters;
  onChange: (filters: WorkspaceBoardFilters) => void;
}

/**
 * Cancels the default action of a selection, so that several boxes can be set in one visit. "Clear
 * filters" does not use it.
 */
const keepOpen = (event: Event) => event.preventDefault();

function toggleMember(list: readonly string[], value: string, member: boolean): string[] {
  // Removing the value first prevents duplicates when it is added. Adding "a" to ["a", "b"] gives
  // ["b", "a"], and the given list is not changed.
  const others = list.filter(other => other !== value);
  return member ? [...others, value] : others;
}

export function WorkspaceFilterMenu({ filters, onChange, statusCounts, agents, repos }: WorkspaceFilterMenuProps) {
  // Counts the chosen values, not the options shown. A chosen value for which there is no option
  // still counts, and "Clear filters" removes it too.
  const chosen = filters.statuses.length + filters.agents.length + filters.repos.length;
  function choice(list: keyof WorkspaceBoardFilters, value: string, count: number, label: string, icon?: ReactNode) {
    // Widened to strings because the three lists have different element types, and includes must
    // accept any value given.
    const values: readonly string[] = filters[list];
    return (
      <Menu.CheckItem
        key={value}
        icon={icon}
        hint={String(count)}
        checked={values.includes(value)}
        onSelect={keepOpen}
        onCheckedChange={checked => onChange({ ...filters, [list]: toggleMember(values, value, checked) })}
      >
        {label}
      </Menu.CheckItem>
    );
  }
  return (
    <Menu.Root>
      <Menu.Trigger asChild>
        <Button kind={chosen > 0 ? 'plain' : 'quiet'} aria-label="Filter workspaces" icon={<ListFilter />}>
          {chosen > 0 ? `Filter (${chosen})` : 'Filter'}
        </Button>
      </Menu.Trigger>
      <Menu.Content align="end" className="max-h-[70vh]! w-56">
        <Menu.Label>Status</Menu.Label>
        {statusCounts.map(({ value, count }) => choice('statuses', value, count, WORKSPACE_STATUS_LABELS[value]))}
        {agents.length > 0 && (
          <>
            <Menu.Separator />
            <Menu.Label>Agent</Menu.Label>
            {agents.map(({ value, count }) =>
              choice('agents', value, count, agentSourceName(value), <AgentIcon id={value} className="size-3.5" />),
            )}
          </>
        )}
        {repos.length > 0 && (
          <>
            <Menu.Separator />
            <Menu.Label>Repository</Menu.Label>
            {repos.map(({ value, count }) => choice('repos', value, count, value))}
          </>
        )}
        {chosen > 0 && (
          <>
            <Menu.Separator />
            <Menu.Item onSelect={() => onChange({ statuses: [], agents: [], repos: [] })}>Clear filters</Menu.Item>
          </>
        )}
      </Menu.Content>
    </Menu.Root>
  );
}
