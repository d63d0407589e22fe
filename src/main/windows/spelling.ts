// Checks spelling with the program hunspell, its dictionaries and the user's own words. Without it, every word counts as right.
import { run, type CommandResult } from '../../system/run.js';

const WORD = /^[\p{L}\p{M}'’]+$/u;
/** The dictionaries to try: first that of the user's language, which may not be installed, then English. */
const DICTIONARIES = [[], ['-d', 'en_US']];

/** Each line of the input is a command, or a text after "^". */
async function hunspell(input: string): Promise<CommandResult> {
  let answer!: CommandResult;
  for (const dictionary of DICTIONARIES) {
    answer = await run('hunspell', ['-i', 'utf-8', ...dictionary, '-a'], { input, timeLimit: 2000 });
    if (answer.ok || answer.stopped) break;
  }
  return answer;
}

/** Suggestions for a misspelled word, best first; null if the word is right. */
export async function suggestionsFor(word: string): Promise<string[] | null> {
  if (!WORD.test(word)) return null;
  const { ok, stdout } = await hunspell(`^${word}\n`);
  const found = ok && /^(?:& .*?: (.*)|# .*)$/m.exec(stdout);
  return found ? (found[1]?.split(', ') ?? []) : null;
}

export async function addToDictionary(word: string): Promise<void> {
  if (WORD.test(word)) await hunspell(`*${word}\n#\n`);
}
