// One line for people about a tool call: in the activity log, and on the card that asks for approval.
import { HANDOFF_STATES, type HandoffState } from '../../contract/handoff-text.js';
import { cut } from '../../contract/text.js';
import { verbOf } from '../../contract/tool-verbs.js';
import { toolKind } from './tool.js';

const SUMMARY_DETAIL_CHARS = 120;
const LABELS = ['title', 'name', 'label', 'body'];
/** The members of an input that name the record which the call touches, the most telling first. */
const TARGET_FIELDS = {
  task_id: 'Task',
  parent_task_id: 'Task',
  page_id: 'Wiki page',
  sprint_id: 'Sprint',
  epic_id: 'Epic',
  project_id: 'Project',
  project: 'Project',
};
/** Record numbers say nothing to people, so what was done is told without them. */
const ID_FIELDS = /(^|_)ids?$/;

const targetField = (input: Record<string, unknown>) =>
  Object.entries(TARGET_FIELDS).find(([field]) => (input[field] ?? '') !== '');

/** The record that a call touches, as a card names it: "Task 12". */
export function targetOf(input: Record<string, unknown>): string {
  const [field, word] = targetField(input) ?? [];
  return field ? `${word} ${String(input[field])}` : '';
}

const capital = (word: string) => word.slice(0, 1).toUpperCase() + word.slice(1);
const short = (value: unknown) => cut(typeof value === 'object' ? JSON.stringify(value) : String(value), SUMMARY_DETAIL_CHARS);

const handoffStateLabel = (state: unknown) => HANDOFF_STATES[state as HandoffState] ?? short(state);

/** `pending`: the call is still to be made, so it reads as an order. */
export function summarize(name: string, input: Record<string, unknown> = {}, pending = false): string {
  const [prefix = '', ...rest] = name.split('_');
  const noun = rest.join(' ');
  if (toolKind(name) === 'read') return `${capital(prefix)} ${noun}`;
  const done = verbOf(name)?.forms?.[2] ?? prefix;
  const what = `${pending ? capital(prefix) : done} ${noun}`;
  // The texts of a handoff are long, and stand on its page. Whoever is to approve one has to read them here.
  if (name === 'create_handoff' && !pending) return `${what} "${handoffStateLabel(input['state'])}"`;

  const label = LABELS.map(key => input[key]).find(value => value !== undefined && value !== null);
  if (label !== undefined && ['create', 'add'].includes(prefix)) return `${what} "${short(label)}"`;
  // Whoever is to approve a call sees all that it changes, and the card names its target beside this.
  const target = targetField(input)?.[0];
  // A task has its project. Only a link can be to both.
  const isImplied = (field: string) => field === 'project_id' && target === 'task_id' && prefix !== 'link';
  const isTold = (field: string) => (pending ? field !== target && !isImplied(field) : !ID_FIELDS.test(field));
  const details = Object.entries(input)
    .filter(([field, value]) => value !== undefined && isTold(field))
    .map(([field, value]) => `${field.replaceAll('_', ' ')} ${short(value)}`);
  return details.length > 0 ? `${what}: ${details.join(', ')}` : what;
}
