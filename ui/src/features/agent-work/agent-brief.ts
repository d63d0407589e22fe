// The first prompt of an agent that is started on a task. It is short, since the agent reads everything else with its tools.
import { agentName } from '#contract/agent-tools.js';
import { sourceRule } from '#contract/data.js';
import { writtenText } from '#contract/html-text.js';
import { oneLine, promptData, promptName, PROMPT_DATA_RULE } from '#contract/prompt-data.js';
import { taskKeyOf } from '#contract/task.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { BRIEF_HANDOFF_RULES, BRIEF_START_RULES, BRIEF_WORK_RULES, PURPOSE_BRIEFS } from './brief-texts.js';
import type { AgentPurpose } from './purposes.js';

const BRIEF_DESCRIPTION_MAX = 2000;
const BRIEF_CHECKLIST_MAX = 30;
const BRIEF_DEFECTS_MAX = 20;
const BRIEF_DEFECT_TEXT_MAX = 400;

/** A defect in the agent's brief. */
export interface DefectBrief {
  id: number;
  /** "BUG-7" */
  defect_no: string;
  title: string;
  severity: string | null;
  status: string | null;
  description: string | null;
}

/** The session that the new agent continues from. */
export interface MainSession {
  cli: string;
  model: string | null;
  branch: string | null;
  user: string;
  lastMessage: string | null;
}

export interface BriefInput {
  purpose: AgentPurpose;
  task: TaskDetail;
  mainSession?: MainSession | undefined;
  agentInstructions?: string | null;
  extraInstructions?: string | null;
  /** What the agent has to do about its branch first. */
  branchRule?: string;
  defects?: readonly DefectBrief[] | undefined;
  agentName?: string;
}

/** The text of a description in quotes; empty if there is none. */
export function quotedWords(html: string | null | undefined, max: number): string {
  const words = oneLine(writtenText(html ?? ''));
  return words && promptData(words, max);
}

/** The name with which the agent signs its handoffs. */
export function agentDisplayName({ name, cli }: Pick<AgentProfile, 'name' | 'cli'>): string {
  const label = agentName(cli ?? '');
  return name.toLowerCase().includes(label.toLowerCase()) ? name : `${name} (${label})`;
}

function defectLine({ id, defect_no, severity, status, title, description }: DefectBrief): string {
  const details = quotedWords(description, BRIEF_DEFECT_TEXT_MAX);
  const state = `${promptName(severity || 'unrated')}, ${promptName(status || 'Open')}`;
  return `- ${id} ${defect_no} [${state}] ${promptData(title)}${details && `: ${details}`}`;
}

function defectsBrief(defects: readonly DefectBrief[]): string {
  if (defects.length === 0) return '';
  const lines = [
    'Defects (id, number, severity, status, title, details):',
    ...defects.slice(0, BRIEF_DEFECTS_MAX).map(defectLine),
  ];
  const more = defects.length - BRIEF_DEFECTS_MAX;
  if (more > 0) lines.push(`${more} more defects: read them with list_task_defects (get_defect for full details).`);
  return lines.join('\n');
}

function checklistLines({ checklist }: TaskDetail): string {
  const items = checklist.groups.flatMap(group => group.items).slice(0, BRIEF_CHECKLIST_MAX);
  return items.map(({ label, is_completed }) => `- [${is_completed ? 'x' : ' '}] ${promptData(label)}`).join('\n');
}

function mainSessionBrief({ cli, model, user, branch, lastMessage }: MainSession): string {
  const tool = `${promptName(cli)}${model ? ` (${promptName(model)})` : ''}`;
  const line = `The main session was ${tool} run by ${promptData(user)}${branch ? ` on branch ${promptName(branch)}` : ''}.`;
  return lastMessage ? `${line}\nIts latest report:\n${promptData(lastMessage)}` : line;
}

/** A text with a heading; empty without a text. */
const headed = (heading: string, text: string | null | undefined) => (text ? heading + text : '');

const standingInstructions = (text: string | null | undefined) => headed('Standing instructions for this agent:\n', text);

/** For an agent that does not get the whole brief. The rules for its branch and those of its profile apply nevertheless. */
export const withRules = (prompt: string, branchRule: string, instructions: string | null | undefined): string =>
  [prompt, branchRule, standingInstructions(instructions)].filter(Boolean).join('\n\n');

export function taskAgentBrief(input: BriefInput): string {
  const { purpose, task, mainSession, agentInstructions, extraInstructions, branchRule, defects = [], agentName } = input;
  const paragraphs = [
    PURPOSE_BRIEFS[purpose],
    `Task ${promptName(taskKeyOf(task))}: ${promptData(task.title)} (task id ${task.id}, ${task.uniq_id}).`,
    `This task is ${sourceRule(task.source)}`,
    PROMPT_DATA_RULE,
    headed('Description: ', quotedWords(task.message, BRIEF_DESCRIPTION_MAX)),
    headed('Checklist:\n', checklistLines(task)),
    mainSession && mainSessionBrief(mainSession),
    defectsBrief(defects),
    standingInstructions(agentInstructions),
    headed('Additional input:\n', extraInstructions),
    branchRule,
    BRIEF_START_RULES,
    BRIEF_WORK_RULES,
    BRIEF_HANDOFF_RULES + (agentName ? `\nYour agent name: ${promptData(agentName)}.` : ''),
  ];
  return paragraphs.filter(Boolean).join('\n\n');
}
