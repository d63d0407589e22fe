import { useCallback, useState } from 'react';
import { useColumnPrefs } from './column-prefs.js';
import type { TableSort } from './sort.js';
import { toggled } from './use-task-selection.js';

/** How the list and the spreadsheet arrange the tasks. They share it, so that it stays when the user switches between them. */
export function useTableLayout() {
  const [sort, onSort] = useState<TableSort>([]);
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const onToggleGroup = useCallback((key: string) => setCollapsed(now => toggled(now, [key], !now.has(key))), []);
  return { columnChoice: useColumnPrefs(), sort, onSort, collapsed, onToggleGroup };
}
export type TableLayout = ReturnType<typeof useTableLayout>;
