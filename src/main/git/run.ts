// Runs git and the GitHub CLI, which work in a folder, never ask anything and always end.
import { run as runProgram } from '../../system/run.js';

const LOCAL_TIMEOUT_MS = 15_000;
const MAX_BUFFER = 4 * 1024 * 1024;

export interface CommandResult {
  ok: boolean;
  stdout: string;
  /** Of a command that failed without a word, the reason. */
  stderr: string;
}

/** Never fails. Output is trimmed at both ends. */
export async function run(
  program: 'git' | 'gh',
  folder: string,
  args: readonly string[],
  timeLimit = LOCAL_TIMEOUT_MS,
): Promise<CommandResult> {
  const { ok, out, err } = await runProgram(program, args, {
    cwd: folder,
    env: { GIT_TERMINAL_PROMPT: '0', GH_PROMPT_DISABLED: '1' },
    timeLimit,
    outputLimit: MAX_BUFFER,
  });
  return { ok, stdout: out.trim(), stderr: err.trim() };
}
