import { memo } from 'react';
import { sheetColumn, type SheetCell } from './sheet-columns.js';

export interface SheetRowProps extends SheetCell {
  /** Ids of the shown columns, in order. */
  shown: readonly string[];
  /** The range of cells to render; the end is exclusive. */
  from: number;
  to: number;
  /** The row's index among all rows, rendered or not. */
  index: number;
}

/** Takes up the space of the cells that are scrolled out of sight. */
const Gap = ({ cells }: { cells: number }) => <td colSpan={cells} style={{ gridColumn: `span ${cells}` }} />;

/** Each cell is an editor, so a row is only drawn again when something in it has changed. */
export const SheetRow = memo(function SheetRow({ shown, from, to, index, ...cell }: SheetRowProps) {
  return (
    <tr
      aria-rowindex={index}
      data-task={cell.task.id}
      className="grid h-8 grid-cols-(--columns) border-b [contain:strict] hover:bg-hover"
    >
      {from > 0 && <Gap cells={from} />}
      {shown.slice(from, to).map(id => (
        <td key={id} className="flex items-center border-r px-0.5">
          {sheetColumn(id).cell(cell)}
        </td>
      ))}
      <Gap cells={shown.length - to + 1} />
    </tr>
  );
});
