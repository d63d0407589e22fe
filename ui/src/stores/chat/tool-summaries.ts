// Describes tool calls in words, for the timeline and for the conversation in a copied chat.
import { BRIDGE_TOOL_PREFIX } from '#contract/chat.js';
import { cut } from '#contract/text.js';
import { verbOf, type VerbForms } from '#contract/tool-verbs.js';
import { recordOf } from '#contract/values.js';
import type { ToolPart } from './records.js';

/** Claude Code's search for tools means nothing to the user, and its questions are shown as cards. */
const HIDDEN_TOOLS: readonly string[] = ['ToolSearch', 'AskUserQuestion'];
const MAX_SUBJECT_CHARS = 140;
const MIN_GROUP_CALLS = 3;

/** Used for the agents' own tool "shell", and for all unknown tools. */
const SHELL_FORMS: VerbForms = ['Run', 'Running', 'Ran'];
const OTHER_FORMS: VerbForms = ['Use', 'Using', 'Used'];

const TOOL_NOUNS = new Map([
  ['get_current_user', 'your profile'],
  ['list_tasks_v2', 'tasks'],
  ['shell', 'a command'],
]);

const SUBJECT_FIELDS = [
  ...['title', 'name', 'label', 'q', 'query', 'search', 'body', 'command'],
  ...['task_id', 'parent_task_id', 'epic_id', 'sprint_id', 'defect_id', 'test_case_id', 'project_id'],
];
const ID_VALUE_PATTERN = /^([0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}|[0-9a-f]{32})$/i;

const TOOL_KIND_WORDS = {
  read: ['Read', 'item', 'items'],
  search: ['Searched', 'time', 'times'],
  command: ['Ran', 'command', 'commands'],
  create: ['Created', 'item', 'items'],
  update: ['Updated', 'item', 'items'],
  delete: ['Deleted', 'item', 'items'],
  other: ['Used', 'tool', 'tools'],
} as const;

/** What the agents' own tools do, by their names in lower case. */
const OWN_TOOLS = new Map<string, keyof typeof TOOL_KIND_WORDS>([
  ['shell', 'command'],
  ['bash', 'command'],
  ['read', 'read'],
  ['view', 'read'],
  ['grep', 'search'],
  ['glob', 'search'],
  ['write', 'create'],
  ['edit', 'update'],
  ['multiedit', 'update'],
]);

const withoutPrefix = (text: string, prefix: string) => (text.startsWith(prefix) ? text.slice(prefix.length) : text);

/** The name of a tool without the prefix that agents add to the bridge's tools. */
export const normalizeToolName = (name: string): string => withoutPrefix(withoutPrefix(name, BRIDGE_TOOL_PREFIX), 'quorvel_');

/** What a card asks permission for: "create task", or the name of the agent's own tool. */
export const approvalToolLabel = (tool: string): string =>
  tool.startsWith(BRIDGE_TOOL_PREFIX) ? normalizeToolName(tool).replaceAll('_', ' ') : tool;

export const isHiddenTool = (name: string): boolean => HIDDEN_TOOLS.includes(normalizeToolName(name));

function wordsOf(name: string): { forms: VerbForms; noun: string } {
  const plain = normalizeToolName(name);
  const [first = '', ...rest] = plain.split('_');
  const forms = first === 'shell' ? SHELL_FORMS : verbOf(plain)?.forms;
  if (!forms) return { forms: OTHER_FORMS, noun: plain.replaceAll('_', ' ') };
  return { forms, noun: TOOL_NOUNS.get(plain) ?? rest.join(' ') };
}

/** The subject of a call, as far as the user would recognise it; empty if the input does not contain any. */
function toolCallSubject(input: unknown): string {
  const values = SUBJECT_FIELDS.map(field => String(recordOf(input)[field] ?? ''));
  return cut(values.find(value => value && !ID_VALUE_PATTERN.test(value)) ?? '', MAX_SUBJECT_CHARS);
}

/** Returns, for example, "Created task: Fix login". */
export function toolCallLabel({ name, input, status }: ToolPart): string {
  const { forms, noun } = wordsOf(name);
  const [error, running, done] = forms;
  const label = `${{ error, running, done }[status]} ${noun}`.trim();
  const subject = toolCallSubject(input);
  return subject ? `${label}: ${subject}` : label;
}

/** Each key with its first item and its number of items, in the order in which the keys first occur. */
function tally<T>(items: readonly T[], keyOf: (item: T) => string) {
  const groups = new Map<string, { first: T; count: number }>();
  for (const item of items) {
    const { first, count } = groups.get(keyOf(item)) ?? { first: item, count: 0 };
    groups.set(keyOf(item), { first, count: count + 1 });
  }
  return [...groups.values()];
}

const inOneSentence = (phrases: string[]) =>
  phrases.map((phrase, index) => (index === 0 ? phrase : phrase.charAt(0).toLowerCase() + phrase.slice(1)));

function counted(noun: string, count: number): string {
  if (!noun || noun.startsWith('your')) return count > 1 ? `${noun} ${count} times`.trim() : noun;
  if (count > 1) return `${count} ${withoutPrefix(noun, 'a ')}${noun.endsWith('s') ? '' : 's'}`;
  if (noun.endsWith('s') || noun.startsWith('a ')) return noun;
  return `${/^[aeiou]/i.test(noun) ? 'an' : 'a'} ${noun}`;
}

/** Returns, for example, "Listed tasks and read a task". Empty if all calls are hidden. */
export function toolCallsSentence(calls: readonly ToolPart[]): string {
  const words = calls.filter(call => !isHiddenTool(call.name)).map(call => wordsOf(call.name));
  const phrases = inOneSentence(
    tally(words, ({ forms, noun }) => `${forms[2]} ${noun}`).map(({ first, count }) =>
      `${first.forms[2]} ${counted(first.noun, count)}`.trim(),
    ),
  );
  return phrases.length > 1 ? `${phrases.slice(0, -1).join(', ')} and ${phrases.at(-1)}` : phrases.join('');
}

function toolKindOf(name: string): keyof typeof TOOL_KIND_WORDS {
  const plain = normalizeToolName(name).toLowerCase();
  const verb = plain.includes('_') ? verbOf(plain) : undefined;
  return (verb?.forms && verb.does) ?? OWN_TOOLS.get(plain) ?? 'other';
}

/** Returns, for example, "Read 2 items, ran 3 commands". */
export function toolGroupSummary(calls: readonly ToolPart[]): string {
  const phrases = tally(calls, call => toolKindOf(call.name)).map(({ first, count }) => {
    const [verb, one, many] = TOOL_KIND_WORDS[toolKindOf(first.name)];
    return `${verb} ${count} ${count === 1 ? one : many}`;
  });
  return inOneSentence(phrases).join(', ');
}

export type ToolCallItem = { type: 'single'; call: ToolPart } | { type: 'group'; calls: ToolPart[] };

/** Combines long runs of calls into a group. A failed call is never part of one, so that the user sees it. */
export function groupToolCalls(calls: readonly ToolPart[]): ToolCallItem[] {
  const items: ToolCallItem[] = [];
  let run: ToolPart[] = [];
  function closeRun() {
    if (run.length >= MIN_GROUP_CALLS) items.push({ type: 'group', calls: run });
    else for (const call of run) items.push({ type: 'single', call });
    run = [];
  }
  for (const call of calls) {
    if (call.status === 'error') {
      closeRun();
      items.push({ type: 'single', call });
    } else run.push(call);
  }
  closeRun();
  return items;
}

export function toolGroupProgress(calls: readonly ToolPart[]) {
  const done = calls.filter(call => call.status !== 'running').length;
  return { done, total: calls.length, running: done < calls.length };
}
