import type { FunctionComponent } from 'react';
import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import { ComingView } from '../../../shared/ComingView.js';
import type { ColumnChoice } from '../column-prefs.js';
import type { TableSort } from '../sort.js';
import type { TaskGroup } from '../task-groups.js';

export interface TaskSpreadsheetProps extends Pick<BacklogPage, 'members' | 'types' | 'statuses' | 'sprints'> {
  groups: readonly TaskGroup[];
  /** Otherwise there is one group, without a heading. */
  grouped: boolean;
  collapsed: ReadonlySet<string>;
  onToggleGroup: (key: string) => void;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  loadMore: (group: string) => void;
  /** A field was saved: the loaded row takes it over. */
  onPatched: (taskId: number, fields: Partial<BacklogTask>) => void;
  onOpenTask: (task: BacklogTask) => void;
  columns: ColumnChoice;
  sort: TableSort;
  onSort: (sort: TableSort) => void;
}

export const TaskSpreadsheet: FunctionComponent<TaskSpreadsheetProps> = () => (
  <ComingView what="The spreadsheet of these tasks" />
);
