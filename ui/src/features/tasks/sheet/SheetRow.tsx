import { memo } from 'react';
import { sheetColumn, type SheetCell } from './sheet-columns.js';

export interface SheetRowProps extends SheetCell {
  /** Ids of the shown columns, in order. */
  shown: readonly string[];
  /** Among all rows, drawn or not. */
  index: number;
}

/** Each cell is an editor, so a row is only drawn again when something in it has changed. */
export const SheetRow = memo(function SheetRow({ shown, index, ...cell }: SheetRowProps) {
  return (
    <tr
      aria-rowindex={index}
      data-task={cell.task.id}
      className="grid h-8 grid-cols-(--columns) border-b [contain:strict] hover:bg-hover"
    >
      {shown.map(id => (
        <td key={id} className="flex items-center border-r px-0.5">
          {sheetColumn(id).cell(cell)}
        </td>
      ))}
      <td />
    </tr>
  );
});
