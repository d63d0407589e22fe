import { compareNames } from '#contract/text.js';

/** The column that a table is sorted by; empty for the order of the server. */
export type TableSort = readonly { id: string; desc: boolean }[];

/** After a click on the header of a column: ascending, descending, unsorted. */
export function nextSort([sorted]: TableSort, id: string): TableSort {
  if (sorted?.id !== id) return [{ id, desc: false }];
  return sorted.desc ? [] : [{ id, desc: true }];
}

export const ariaSort = ([sorted]: TableSort, id: string): 'ascending' | 'descending' | undefined => {
  if (sorted?.id !== id) return undefined;
  return sorted.desc ? 'descending' : 'ascending';
};

export type SortValue = string | number | null | undefined;

const isMissing = (value: SortValue) => value === null || value === undefined || value === '';

/** Numbers by value, everything else as text. Rows without a value come last in both directions, and equal rows keep their order. */
export function sortedBy<Row>(rows: readonly Row[], valueOf: (row: Row) => SortValue, desc: boolean): Row[] {
  return rows
    .map(row => ({ row, value: valueOf(row) }))
    .sort(({ value: a }, { value: b }) => {
      if (isMissing(a) || isMissing(b)) return Number(isMissing(a)) - Number(isMissing(b));
      const order = typeof a === 'number' && typeof b === 'number' ? a - b : compareNames(String(a), String(b));
      return desc ? -order : order;
    })
    .map(({ row }) => row);
}
