import { memo } from 'react';
import { cx } from '../../../kit/cx.js';
import { SHEET_COLUMNS, stretchOf, type SheetCell } from './sheet-columns.js';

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
    <tr aria-rowindex={index} data-task={cell.task.id} className="flex h-8 border-b [contain:strict] hover:bg-hover">
      {shown.map(id => {
        const { width, cell: draw } = columns.get(id)!;
        return (
          <td key={id} className={cx('flex items-center border-r px-0.5', stretchOf(id))} style={{ width }}>
            {draw(cell)}
          </td>
        );
      })}
    </tr>
  );
});
