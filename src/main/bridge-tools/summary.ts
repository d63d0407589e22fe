// One line for people about a tool call: in the activity log, and on the card that asks for approval.
import { HANDOFF_STATES, type HandoffState } from '../../contract/handoff-text.js';
import { cut } from '../../contract/text.js';
import { verbOf } from '../../contract/tool-verbs.js';
import { toolKind } from './tool.js';

const SUMMARY_DETAIL_CHARS = 120;
const LABELS = ['title', 'name', 'label', 'body'];
/** These fields are left out of a summary: record numbers say nothing to people. */
const ID_FIELDS = /(^|_)ids?$/;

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
  const details = Object.entries(input)
    .filter(([key, value]) => value !== undefined && !ID_FIELDS.test(key))
    .map(([key, value]) => `${key.replaceAll('_', ' ')} ${short(value)}`);
  return details.length > 0 ? `${what}: ${details.join(', ')}` : what;
}
