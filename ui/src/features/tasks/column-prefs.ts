// Which columns the two tables of tasks show, and in which order: one choice for both.
import { useState } from 'react';
import { listOf, recordOf } from '#contract/values.js';
import { readStored, readStoredJson, writeStoredJson } from '../../stores/stored-values.js';

export interface ColumnPrefs {
  /** May be empty, and may name columns that only the other table has. */
  order: readonly string[];
  hidden: readonly string[];
}

const KEY = 'qv.taskList.columns';
/** Earlier versions could only hide columns. */
const HIDDEN_KEY = 'qv.taskList.hiddenColumns';
/** The column of the checkboxes always comes first. */
const SELECT = 'select';

const textsIn = (value: unknown): string[] => listOf(value).filter(entry => typeof entry === 'string');

export function readColumnPrefs(): ColumnPrefs {
  const stored = readStoredJson(KEY);
  if (readStored(KEY) === null || stored === null) return { order: [], hidden: textsIn(readStoredJson(HIDDEN_KEY)) };
  const { order, hidden } = recordOf(stored);
  return { order: textsIn(order), hidden: textsIn(hidden) };
}

export function useColumnPrefs() {
  const [prefs, setPrefs] = useState(readColumnPrefs);
  const keep = (next: ColumnPrefs) => {
    setPrefs(next);
    writeStoredJson(KEY, next);
  };
  return {
    prefs,
    setOrder: (order: readonly string[]) => keep({ ...prefs, order }),
    toggleColumn(id: string, visible: boolean) {
      const others = prefs.hidden.filter(hidden => hidden !== id);
      keep({ ...prefs, hidden: visible ? others : [...others, id] });
    },
  };
}
/** A column that the stored order does not have comes right after the one before it in the default order. */
export function mergeColumnOrder(defaultIds: readonly string[], storedOrder: readonly string[]): string[] {
  const movable = defaultIds.filter(id => id !== SELECT);
  const order = [...new Set(storedOrder)].filter(id => movable.includes(id));
  movable.forEach((id, position) => {
    if (!order.includes(id)) order.splice(order.indexOf(movable[position - 1] ?? '') + 1, 0, id);
  });
  return defaultIds.includes(SELECT) ? [SELECT, ...order] : order;
}

/** The whole order after the visible columns were rearranged; the hidden ones keep their places. */
export function applyVisibleOrder(allIds: readonly string[], reorderedVisibleIds: readonly string[]): string[] {
  const visible = [...reorderedVisibleIds];
  return allIds.map(id => (reorderedVisibleIds.includes(id) ? visible.shift()! : id));
}
