import { useMemo } from 'react';
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import type { Source } from '../../api/source.js';
import { useTaskAgents, useTaskQaAgents } from '../../shared/agents/task-agents.js';
import { useNow } from '../../shared/format/use-now.js';
import { mergeColumnOrder, type ColumnPrefs } from './column-prefs.js';
import { buildListColumns, fitColumns } from './list-columns.js';

/** Pixels at the sides of the list that no column uses. */
const SIDE_ROOM = 26;

interface Shown extends Pick<BacklogPage, 'members' | 'types' | 'statuses'> {
  source: Source;
  tasks: readonly BacklogTask[];
}

/** All columns in the user's order, and as `visible` those that the user wants and the pane has room for. */
export function useListColumns(
  { source, members, types, statuses, tasks }: Shown,
  { order, hidden }: ColumnPrefs,
  paneWidth: number,
) {
  const ids = useMemo(() => tasks.map(task => task.id), [tasks]);
  const agents = useTaskAgents(ids, source);
  const qaAgents = useTaskQaAgents(ids, source);
  const now = useNow(60_000);
  const all = useMemo(
    () =>
      buildListColumns({
        members: new Map(members.map(member => [member.user_id, member])),
        types: new Map(types.map(type => [type.id, type])),
        statusColors: new Map(statuses.map(({ name, color }) => [name, color])),
        agents,
        qaAgents,
        now,
      }),
    [members, types, statuses, agents, qaAgents, now],
  );
  const columns = useMemo(() => {
    const byId = new Map(all.map(column => [column.id, column]));
    return mergeColumnOrder([...byId.keys()], order).map(id => byId.get(id)!);
  }, [all, order]);
  const fit = fitColumns(columns, hidden, paneWidth - SIDE_ROOM);
  // While the pane is being resized, the rows are rendered again only when a column appears or disappears.
  const shownIds = fit.visible.map(column => column.id).join();
  // oxlint-disable-next-line react/exhaustive-deps, react/memo-dependencies
  const visible = useMemo(() => fit.visible, [columns, shownIds]);
  /** For the columns menu. */
  const options = all.flatMap(({ id, option }) => (option ? [{ id, label: option }] : []));
  return { columns, visible, autoHidden: fit.autoHidden, options };
}
