/*
 * Describes a stored time log: the LogTime fields, with log_id replaced by a numeric id.
 */
import type { TimeLogRow } from '../records.js';

export interface TimeLog extends Omit<TimeLogRow['LogTime'], 'log_id'> {
  id: number;
}
