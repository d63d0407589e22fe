import { memo } from 'react';
import { Row } from '../../../kit/table.js';
import { SHEET_COLUMNS, type SheetCell } from './sheet-columns.js';

const columns = new Map(SHEET_COLUMNS.map(column => [column.id, column]));

export interface SheetRowProps extends SheetCell {
  /** Ids of the shown columns, in order. */
  shown: readonly string[];
  /** Among all rows, drawn or not. */
  index: number;
}

/** Each cell is an editor, so a row is only drawn again when something in it has changed. */
export const SheetRow = memo(function SheetRow({ shown, index, ...cell }: SheetRowProps) {
  return (
    <Row aria-rowindex={index} data-task={cell.task.id}>
      {shown.map(id => (
        <td key={id} className="border-r border-b px-0.5 py-px">
          {columns.get(id)?.cell(cell)}
        </td>
      ))}
      <td className="border-b" />
    </Row>
  );
});
