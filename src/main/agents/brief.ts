// An agent's first prompt: the repository's rules for agents, and a file for a prompt that does not fit on a command line.
import { lstatSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { cut } from '../../contract/text.js';
import { hideFromGit } from '../git/hide-from-git.js';
import { AGENT_FILES_DIR } from '../git/marker.js';
import { ownFolder, readRepositoryFile, type FileProblem } from '../git/repository-files.js';
import { findTopFolder } from '../git/repository.js';

/** The beginning of a prompt that leads to a brief in a file. */
export const BRIEF_POINTER = 'Read your full brief in';
const TASK_RULES_FILE = '.claude/task-agent.md';
const TASK_RULES_MAX_CHARS = 8000;
const BRIEF_PREFIX = 'agent-brief-';
const BRIEF_KEEP_MS = 7 * 24 * 60 * 60 * 1000;

const REFUSALS: Record<Exclude<FileProblem, 'missing'>, string> = {
  'broken link': 'is a link to a file that is not there',
  elsewhere: "is a link that leads out of the repository's own files",
  'no regular file': 'is not a regular file',
  'too large': 'is too large',
  unreadable: 'cannot be read',
};

export interface TaskRules {
  /** Empty when the folder's repository has none. */
  text: string;
  /** Which rules exist but could not be read, and why. */
  refusal?: string;
}

export async function taskAgentRules(folder: string): Promise<TaskRules> {
  const { top, problem } = await findTopFolder(folder);
  if (problem) return { text: '', refusal: `${TASK_RULES_FILE} was not looked for, as git failed: ${problem}` };
  if (!top) return { text: '' };
  const file = await readRepositoryFile(top, TASK_RULES_FILE);
  if (file.problem === undefined) return { text: cut(file.bytes.toString().trim(), TASK_RULES_MAX_CHARS) };
  if (file.problem === 'missing') return { text: '' };
  return { text: '', refusal: `${TASK_RULES_FILE} ${REFUSALS[file.problem]}` };
}

export const withRules = (prompt: string, rules: string) =>
  rules ? `${prompt}\n\nRepository rules (from ${TASK_RULES_FILE}):\n${rules}` : prompt;

function removeOldBriefs(briefs: string, now: number): void {
  for (const name of readdirSync(briefs).filter(entry => entry.startsWith(BRIEF_PREFIX))) {
    const file = lstatSync(join(briefs, name), { throwIfNoEntry: false });
    if (file?.isFile() && now - file.mtimeMs > BRIEF_KEEP_MS) rmSync(join(briefs, name), { force: true });
  }
}

/** Returns the name of the new file. Two starts in the same millisecond get a file each. */
function writeBrief(briefs: string, text: string, now: number): string {
  for (let number = now; ; number++) {
    const name = `${BRIEF_PREFIX}${number}.md`;
    try {
      writeFileSync(join(briefs, name), text, { flag: 'wx', mode: 0o600 });
      return name;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/**
 * Returns the prompt as one line, since a command line on Windows cannot contain a line break. A longer prompt goes into a file.
 * So does one with "@": on the command line, an agent would load each file that is named as "@path".
 */
export async function promptLine(prompt: string, folder: string, now: number, maxChars = Infinity): Promise<string> {
  if (prompt.length <= maxChars && !/[\n@]/.test(prompt)) return prompt;
  const briefs = ownFolder(folder, AGENT_FILES_DIR);
  removeOldBriefs(briefs, now);
  const name = writeBrief(briefs, prompt, now);
  await hideFromGit(folder, [`${AGENT_FILES_DIR}/`]);
  return `${BRIEF_POINTER} ${AGENT_FILES_DIR}/${name} (in this folder) and follow it now, step by step.`;
}
