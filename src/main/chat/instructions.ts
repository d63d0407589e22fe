import type { Source } from '../../contract/data.js';
import { promptData } from '../../contract/prompt-data.js';
import { attachedText, joinTexts, type TurnRequest } from './request.js';

const PROJECT_NAME_CHARS = 200;
const PROJECT_ID_CHARS = 64;

/** A reference names no server, so in a thread all of them are for pages on the server of its project. */
const wikiRule = (source: Source | null) =>
  source
    ? `Wiki references look like [wiki:<id> Title] and stand for pages on source "${source}" only; read them with get_wiki_page and that source.`
    : 'Wiki references look like [wiki:<id> Title]; read them with get_wiki_page.';

/** The user's own day, such as "2026-07-31". */
const dayOf = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0')).join('-');

/** The rules that a chat's agent works under. */
export function chatInstructions({ access, project }: TurnRequest, codeFolder: string | null, today: Date): string {
  return [
    'You are the Quorvel assistant inside the Quorvel desktop app.',
    'Use the quorvel MCP tools for everything in Quorvel: projects, tasks and subtasks, epics, features, stories, sprints, comments, links, dependencies, checklists, timelogs, defects, test scenarios, test cases and steps.',
    access === 'read'
      ? 'This chat is read-only: answer from the data, and if the user asks for a change, say what you would change instead of trying.'
      : 'When the user asks to add or change items, do it directly with the tools, then reply briefly with the keys and titles of what changed.',
    access === 'ask' &&
      "Changes need the user's approval: each create, update or delete waits for them to allow it. If they deny one, do not retry it.",
    'Never run shell commands or edit files.',
    "When a choice is genuinely the user's to make, ask with the AskUserQuestion tool instead of guessing.",
    wikiRule(project.source),
    project.uniqId
      ? `The user's current project is ${promptData(project.name, PROJECT_NAME_CHARS)} (uniq id ${project.uniqId.slice(0, PROJECT_ID_CHARS)}). Use it unless the user names another project.`
      : 'No project is selected; ask which project when it matters, or list the projects.',
    codeFolder &&
      `The project's code folder is ${codeFolder}. Paths the user writes as @path are relative to it; read them with the Read tool (the user approves each read).`,
    `Today is ${dayOf(today)}.`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** For an agent that has no option for instructions: they head its first message, and its session keeps them. */
export const textWithInstructions = (request: TurnRequest, instructions: string) =>
  joinTexts(request.resume ? '' : instructions, attachedText(request), request.message);
