// How both sides tell an answer that they do not understand from one without rows: read as it is, it would pass for "none".
import { recordOf } from './values.js';

/** For rows that lie in a field. An empty answer has none; one with other fields only is a problem. */
export function rowsProblem(answer: unknown, field: string, path: string): string | null {
  const names = Object.keys(recordOf(answer)).filter(name => name !== 'success');
  return names.length === 0 || names.includes(field) ? null : `The server's answer to ${path} has no "${field}".`;
}

/** For an answer that is the list itself. */
export const listProblem = (answer: unknown, path: string): string | null =>
  answer === null || answer === undefined || Array.isArray(answer) ? null : `The server's answer to ${path} is no list.`;
