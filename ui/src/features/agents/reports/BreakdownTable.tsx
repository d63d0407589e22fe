/*
 * Draws usage by name, as a table with sessions, active time and tokens. Callers turn their
 * entries into rows with `breakdownRow` and give the sentence for an empty list. The styles for
 * tables in a section and the empty line are also exported for tables with other columns.
 */
import type { ReactNode } from 'react';
import type { Usage } from '../../../api/agent-report.js';
import { Meter } from '../../../kit/meter.js';
import { Cell, HeaderCell, Row, Table } from '../../../kit/table.js';
import { formatTokenCount } from '../../../shared/format/format-number.js';
import { formatSeconds } from '../../../shared/format/format-time.js';
import { barLength, mostTokens, usageTint } from './report-figures.js';

/**
 * `key` is the React key of the row, so it has to be unique within one table.
 */
interface BreakdownRow extends Usage {
  key: string;
  name: ReactNode;
}

/**
 * Takes only the usage figures out of the entry, so entries with more fields, such as a title or a
 * branch, can be passed as they are. Numeric ids become text.
 */
export const breakdownRow = (
  key: string | number,
  name: ReactNode,
  { sessions, active_seconds, tokens }: Usage,
): BreakdownRow => ({
  key: String(key),
  name,
  sessions,
  active_seconds,
  tokens,
});

/** Lines the outer cells of a table up with the heading of its section. */
export const tableInSection =
  'tabular-nums [&_td:first-child]:pl-3 [&_td:last-child]:pr-3 [&_th:first-child]:pl-1 [&_th:last-child]:pr-1';

export const NoRows = ({ children }: { children: string }) => (
  <p className="px-3 py-6 text-center text-muted-foreground">{children}</p>
);

export function BreakdownTable({ rows, empty }: { rows: readonly BreakdownRow[]; empty: string }) {
  if (rows.length === 0) return <NoRows>{empty}</NoRows>;
  // The bars are measured against this figure from all rows, not against the total of the report,
  // so they compare the rows of one table only.
  const most = mostTokens(rows);
  return (
    <Table className={tableInSection}>
      <thead>
        <tr>
          <HeaderCell>Name</HeaderCell>
          <HeaderCell className="w-17 *:justify-end">Sessions</HeaderCell>
          <HeaderCell className="w-20 *:justify-end">Active</HeaderCell>
          <HeaderCell className="w-[27%] *:justify-end">Tokens</HeaderCell>
        </tr>
      </thead>
      <tbody>
        {rows.map(({ key, name, sessions, active_seconds, tokens }) => (
          <Row key={key}>
            <Cell>{name}</Cell>
            <Cell className="text-right">{sessions}</Cell>
            <Cell className="text-right">{formatSeconds(active_seconds)}</Cell>
            <Cell>
              <div className="flex items-center gap-2">
                <Meter label="Tokens" color={usageTint(100)} value={barLength(tokens, most)} className="flex-1" />
                <span className="w-12 flex-none text-right">{formatTokenCount(tokens)}</span>
              </div>
            </Cell>
          </Row>
        ))}
      </tbody>
    </Table>
  );
}
