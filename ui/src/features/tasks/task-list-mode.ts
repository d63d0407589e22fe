import { readStored, writeStored } from '../../stores/stored-values.js';

export type TaskListMode = 'list' | 'spreadsheet';

const KEY = 'qv.taskList.view';

export const readTaskListView = (): TaskListMode => (readStored(KEY) === 'spreadsheet' ? 'spreadsheet' : 'list');
export const writeTaskListView = (view: TaskListMode): void => writeStored(KEY, view);
