// Describes a tool call in one line for people: in the activity log, and on the card that asks for approval.
import type { NamedRecord } from '../../contract/chat.js';
import { cut } from '../../contract/text.js';
import { verbOf } from '../../contract/tool-verbs.js';
import { toolKind } from './tool.js';

const SUMMARY_DETAIL_CHARS = 120;
const LABELS = ['title', 'name', 'label', 'body'];
/** The fields of an input that name the record, with the most meaningful first. */
const TARGET_FIELDS: Record<string, NamedRecord['kind']> = {
  task_id: 'Task',
  parent_task_id: 'Task',
  page_id: 'Wiki page',
  sprint_id: 'Sprint',
  epic_id: 'Epic',
  project_id: 'Project',
  project: 'Project',
};
/** Ids mean nothing to people. */
const ID_FIELDS = /(^|_)ids?$/;

export function namedRecord(input: Record<string, unknown>): NamedRecord | undefined {
  const target = Object.entries(TARGET_FIELDS).find(([field]) => (input[field] ?? '') !== '');
  return target && { kind: target[1], id: String(input[target[0]]) };
}

const capital = (word: string) => word.slice(0, 1).toUpperCase() + word.slice(1);
const short = (value: unknown) => cut(typeof value === 'object' ? JSON.stringify(value) : String(value), SUMMARY_DETAIL_CHARS);

/** `pending`: the call has not been made yet, so the line is worded as a request. */
export function summarize(name: string, input: Record<string, unknown> = {}, pending = false): string {
  const [prefix = '', ...rest] = name.split('_');
  const noun = rest.join(' ');
  if (toolKind(name) === 'read') return `${capital(prefix)} ${noun}`;
  const done = verbOf(name)?.forms?.[2] ?? prefix;
  const what = `${pending ? capital(prefix) : done} ${noun}`;

  const label = LABELS.map(key => input[key]).find(value => value !== undefined && value !== null);
  if (label !== undefined && ['create', 'add'].includes(prefix)) return `${what} "${short(label)}"`;
  const details = Object.entries(input)
    .filter(([field, value]) => value !== undefined && !ID_FIELDS.test(field))
    .map(([field, value]) => `${field.replaceAll('_', ' ')} ${short(value)}`);
  return details.length > 0 ? `${what}: ${details.join(', ')}` : what;
}
