// An agent's first prompt: the repository's rules for it, and the file that holds it when a command line cannot.
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isFolder } from '../../system/is-folder.js';
import { hideFromGit } from '../git/hide-from-git.js';
import { run } from '../git/run.js';

const TASK_RULES_FILE = '.claude/task-agent.md';
const TASK_RULES_MAX_CHARS = 8000;
const LOOKUP_TIMEOUT_MS = 4000;
const BRIEF_DIR = '.quorvel';
const BRIEF_PREFIX = 'agent-brief-';
const BRIEF_KEEP_MS = 7 * 24 * 60 * 60 * 1000;

/** Empty when the folder's repository has none. */
export async function taskAgentRules(folder: string | undefined): Promise<string> {
  if (!folder) return '';
  const top = await run('git', folder, ['rev-parse', '--show-toplevel'], LOOKUP_TIMEOUT_MS);
  const rules = top.ok ? await readFile(join(top.stdout, TASK_RULES_FILE), 'utf8').catch(() => '') : '';
  return rules.trim().slice(0, TASK_RULES_MAX_CHARS);
}

export const withRules = (prompt: string, rules: string) =>
  rules ? `${prompt}\n\nRepository rules (from ${TASK_RULES_FILE}):\n${rules}` : prompt;

function removeOldBriefs(briefs: string, now: number): void {
  for (const name of readdirSync(briefs).filter(entry => entry.startsWith(BRIEF_PREFIX))) {
    const file = statSync(join(briefs, name), { throwIfNoEntry: false });
    if (file?.isFile() && now - file.mtimeMs > BRIEF_KEEP_MS) rmSync(join(briefs, name), { force: true });
  }
}

/** Answers the file's name. Two launches in one millisecond get a file each. */
function writeBrief(briefs: string, text: string, now: number): string {
  for (let number = now; ; number++) {
    const name = `${BRIEF_PREFIX}${number}.md`;
    try {
      writeFileSync(join(briefs, name), text, { flag: 'wx' });
      return name;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** The prompt as one line, since a command line on Windows cannot carry a line break. */
export async function commandLinePrompt(prompt: string, folder: string | undefined, now: number): Promise<string> {
  if (!prompt.includes('\n')) return prompt;
  if (!folder || !isFolder(folder)) return prompt.replace(/\s*\n\s*/g, ' ');
  const briefs = join(folder, BRIEF_DIR);
  mkdirSync(briefs, { recursive: true });
  removeOldBriefs(briefs, now);
  const name = writeBrief(briefs, prompt, now);
  await hideFromGit(folder, [`/${BRIEF_DIR}/`]);
  return `Read your full brief in ${BRIEF_DIR}/${name} (in this folder) and follow it now, step by step.`;
}
