// The commands that the user can choose after typing "/" at the start of a message.
import { CHAT_EFFORTS, type AgentCommand, type ChatAccess } from '#contract/chat.js';

const REF_PLACEHOLDER = '{ref}';
const SLASH_MENU_PATTERN = /^\/(\S*)(?:\s+(\S*))?$/;
const SLASH_COMMAND_PATTERN = /^\/(\S+)(?:\s+([\s\S]*))?$/;

export type CommandAction = 'new' | 'model' | 'effort' | ChatAccess;

/** A command either acts at once, or puts its template into the message box. */
type SlashCommand = {
  name: string;
  description: string;
  /** Describes the argument. Commands without this take none. */
  usage?: string | null;
  options?: readonly string[];
} & ({ action: CommandAction } | { template: string });

const SLASH_COMMANDS: readonly SlashCommand[] = [
  { name: 'new', description: 'Start a new thread', action: 'new' },
  { name: 'clear', description: 'Start a new thread', action: 'new' },
  { name: 'model', description: 'Choose the agent and model', action: 'model' },
  {
    name: 'effort',
    description: 'Set the reasoning effort',
    usage: '<low|medium|high>',
    options: CHAT_EFFORTS,
    action: 'effort',
  },
  { name: 'read', description: 'Read only: the agent only looks things up', action: 'read' },
  { name: 'full', description: 'Full access: the agent can create and change items', action: 'full' },
  { name: 'ask', description: 'Ask before changes: approve each create, update or delete (Claude Code)', action: 'ask' },
  {
    name: 'plan',
    description: 'Plan the work for a task',
    usage: '<task ref>',
    template:
      'Create an implementation plan covering scope, ordered steps, dependencies, risks and open questions. Do not change anything until I confirm. Task: {ref}',
  },
  {
    name: 'bug',
    description: 'Triage a bug task',
    usage: '<task ref>',
    template:
      'Triage this bug: summarize the problem, steps to reproduce, expected and actual result, likely cause and severity, and list what information is missing. Task: {ref}',
  },
  {
    name: 'spec',
    description: 'Draft a feature spec',
    template: 'Write a feature spec with goals, non-goals, user stories, acceptance criteria and open questions for: ',
  },
  {
    name: 'standup',
    description: 'Write my standup update',
    template: 'Write my standup update from my recent work: what I finished, what I am working on next, and any blockers.',
  },
  {
    name: 'review',
    description: 'Review sprint health',
    template: 'Review the current sprint: progress against the plan, overdue or blocked work, and the main risks.',
  },
];

export interface CommandCall {
  command: SlashCommand;
  /** Empty if there is none. */
  arg: string;
}
interface CommandItem extends CommandCall {
  key: string;
  label: string;
  description: string;
}

const builtIn = (name: string) => SLASH_COMMANDS.find(command => command.name === name.toLowerCase());

/** The agent gets such a command as the text of a message. */
const fromAgent = ({ name, description, hint }: AgentCommand): SlashCommand => ({
  name,
  description: description || 'Agent command',
  usage: hint,
  template: `/${name} `,
});

function optionItems(command: SlashCommand, begun: string): CommandItem[] {
  const { name, description, options = [] } = command;
  return options
    .filter(option => option.startsWith(begun.toLowerCase()))
    .map(arg => ({ key: `${name}:${arg}`, label: `/${name} ${arg}`, description, command, arg }));
}

/** Empty if the text is not the beginning of a command. */
export function slashCommandMatches(text: string, agentCommands: readonly AgentCommand[] = []): CommandItem[] {
  const [, prefix, second] = SLASH_MENU_PATTERN.exec(text) ?? [];
  if (prefix === undefined) return [];
  if (second !== undefined) {
    const command = builtIn(prefix);
    return command ? optionItems(command, second) : [];
  }
  return [...SLASH_COMMANDS, ...agentCommands.filter(({ name }) => !builtIn(name)).map(fromAgent)]
    .filter(({ name }) => name.toLowerCase().startsWith(prefix.toLowerCase()))
    .map(command => {
      const { name, usage, description } = command;
      return { key: name, label: usage ? `/${name} ${usage}` : `/${name}`, description, command, arg: '' };
    });
}

/** Null for an ordinary message, such as "/new later". */
export function parseSlashCommand(text: string): CommandCall | null {
  const [, name = '', arg = ''] = SLASH_COMMAND_PATTERN.exec(text.trim()) ?? [];
  const command = builtIn(name);
  return command && (command.usage || !arg) ? { command, arg } : null;
}

/** Agents take "/new task: …" for their own command, and clear their memory. With more text, only the menu's commands count. */
export function textForAgent(text: string, agentCommands: readonly AgentCommand[] = []): string {
  const [, name = '', more] = SLASH_COMMAND_PATTERN.exec(text.trim()) ?? [];
  const takesMore = !builtIn(name) && agentCommands.some(command => command.name === name && command.hint !== null);
  return more && !takesMore ? `The user writes: ${text}` : text;
}

export const fillCommandTemplate = ({ template }: { template: string }, reference: string): string =>
  template.replace(REF_PLACEHOLDER, () => reference);
