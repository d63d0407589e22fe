/*
 * Draws one task thread as a row of a list, with the task's key, project, date and title above a
 * line of figures about the work on it. It keeps no state: the caller decides whether the row is
 * selected and what opening it does.
 */
import { counted } from '#contract/counted.js';
import type { TaskThreadSummary } from '../../api/agent-board-records.js';
import { ListRow } from '../../kit/list.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { formatTokenCount } from '../../shared/format/format-number.js';
import { formatMonthDay, formatSeconds } from '../../shared/format/format-time.js';

interface ThreadRowProps {
  row: TaskThreadSummary;
  selected: boolean;
  onOpen: () => void;
}

export function ThreadRow({ row, selected, onOpen }: ThreadRowProps) {
  const { task, session_count, spinoff_count, active_seconds, tokens } = row;
  // Null when there is no usable time, and then the title has no date.
  const lastEventAt = parseServerTime(row.last_event_at);
  // Without spin-offs the second entry is false. It is filtered out before the rest is joined, so
  // that no stray "false" or doubled dot appears.
  const facts = [
    counted(session_count, 'session'),
    spinoff_count > 0 && counted(spinoff_count, 'spin-off'),
    formatSeconds(active_seconds),
    formatTokenCount(tokens),
  ];
  return (
    <ListRow
      selected={selected}
      onOpen={onOpen}
      title={
        <>
          <span className="flex gap-2 py-0.5 text-sm text-muted-foreground">
            <span className="flex-none font-mono">{task.key}</span> <span className="flex-1 truncate">{task.project_name}</span>{' '}
            {lastEventAt !== null && <span className="flex-none">{formatMonthDay(lastEventAt)}</span>}
          </span>
          <span dir="auto" className="block truncate font-medium">
            {task.title}
          </span>
        </>
      }
      detail={facts.filter(Boolean).join(' · ')}
    />
  );
}
