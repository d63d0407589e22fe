import type { ChatAccess } from '../../contract/chat.js';
import type { Source } from '../../contract/data.js';
import { promptData } from '../../contract/prompt-data.js';
import type { TurnPlan } from './driver.js';
import { joinTexts, type TurnRequest } from './request.js';

const PROJECT_NAME_CHARS = 200;
const PROJECT_ID_CHARS = 64;

/** A reference does not name its server, so all references in a thread are for pages on the server of its project. */
const wikiRule = (source: Source | null) =>
  source
    ? `Wiki references look like [wiki:<id> Title] and stand for pages on source "${source}" only; read them with get_wiki_page and that source.`
    : 'Wiki references look like [wiki:<id> Title]; read them with get_wiki_page.';

/** The date where the user is, such as "2026-07-31". */
const dayOf = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0')).join('-');

const accessRules = (access: ChatAccess) => [
  access === 'read'
    ? 'This chat is read-only: answer from the data, and if the user asks for a change, say what you would change instead of trying.'
    : 'When the user asks to add or change items, do it directly with the tools, then reply briefly with the keys and titles of what changed.',
  access === 'ask' &&
    "Changes need the user's approval: each create, update or delete waits for them to allow it. If they deny one, do not retry it.",
];
const dateRule = (today: Date) => `Today is ${dayOf(today)}.`;

const lines = (all: (string | false | null)[]) => all.filter(Boolean).join('\n');

/** The rules for a chat's agent. */
export function chatInstructions({ access, project }: TurnRequest, codeFolder: string | null, today: Date): string {
  return lines([
    'You are the Quorvel assistant inside the Quorvel desktop app.',
    'Use the quorvel MCP tools for everything in Quorvel: projects, tasks and subtasks, epics, features, stories, sprints, comments, links, dependencies, checklists, timelogs, defects, test scenarios, test cases and steps.',
    ...accessRules(access),
    'Never run shell commands or edit files.',
    "When a choice is genuinely the user's to make, ask with the AskUserQuestion tool instead of guessing.",
    wikiRule(project.source),
    project.uniqId
      ? `The user's current project is ${promptData(project.name, PROJECT_NAME_CHARS)} (uniq id ${project.uniqId.slice(0, PROJECT_ID_CHARS)}). Use it unless the user names another project.`
      : 'No project is selected; ask which project when it matters, or list the projects.',
    codeFolder &&
      `The project's code folder is ${codeFolder}. Paths the user writes as @path are relative to it; read them with the Read tool (the user approves each read).`,
    dateRule(today),
  ]);
}

/** A session keeps its first instructions, so each later message repeats what may have changed. A command has to be sent alone. */
export const changedRules = ({ access, message }: TurnRequest, today: Date): string =>
  message.startsWith('/') ? '' : lines(['From now on:', ...accessRules(access), dateRule(today)]);

/** The texts that are sent with the message. */
export const attachedText = ({ request: { resume, history, context }, changes }: TurnPlan) =>
  joinTexts(resume ? changes : history, context);

/** For agents without an option for instructions: these come before the first message, and the session keeps them. */
export const textWithInstructions = (plan: TurnPlan) =>
  joinTexts(plan.request.resume ? '' : plan.instructions, attachedText(plan), plan.request.message);
