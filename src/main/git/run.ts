// Runs git and the GitHub CLI in a folder, with a time limit. They never ask in a terminal, but may open a window, as ssh does
// for a passphrase.
import { stripVTControlCharacters } from 'node:util';
import { run as runProgram, type CommandResult, type RunOptions } from '../../system/run.js';

const LOCAL_TIMEOUT_MS = 15_000;
export const NETWORK_TIMEOUT_MS = 90_000;
/** Enough for a list of all files in a very large repository. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

const OWN_ENVIRONMENT = {
  // The app reads git's messages. LC_ALL would also change how a repository's hooks read and sort text.
  LANGUAGE: 'en',
  // If the app was started by a git hook, for example, these would send every command to that hook's repository.
  GIT_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_NAMESPACE: undefined,
  GIT_PREFIX: undefined,
  GIT_TERMINAL_PROMPT: '0',
  GH_PROMPT_DISABLED: '1',
  // For a passphrase, ssh opens a window or fails. It would ask unseen in the terminal in which the app was started.
  SSH_ASKPASS_REQUIRE: 'force',
  // With these, gh colours even the JSON that the app reads.
  CLICOLOR_FORCE: undefined,
  GH_FORCE_TTY: undefined,
  // Otherwise `git status` would lock the index to refresh it, and an agent's `git add` would fail at that moment.
  GIT_OPTIONAL_LOCKS: '0',
};

export type CommandOptions = Omit<RunOptions, 'cwd'>;

/** These only read. All others may run the repository's hooks, which could fail if they inherited the options below. */
const READING = [
  ...['status', 'diff', 'diff-index', 'diff-tree', 'ls-files'],
  ...['rev-parse', 'cat-file', 'log', 'for-each-ref', 'merge-base', 'rev-list'],
];
/**
 * With these options, a command that only reads never runs anything from the repository: no folder among its files counts as a
 * repository with settings of its own, and no program starts to watch the files.
 */
const HARMLESS = ['-c', 'safe.bareRepository=explicit', '-c', 'core.fsmonitor=false'];

const commandOf = (args: readonly string[]) => args.find((arg, i) => !arg.startsWith('-') && args[i - 1] !== '-c') ?? '';

/** All git and gh processes are started here. Never fails, and returns the output unchanged. */
export async function runRaw(
  program: 'git' | 'gh',
  folder: string,
  args: readonly string[],
  { env, timeLimit = LOCAL_TIMEOUT_MS, outputLimit = MAX_OUTPUT_BYTES, ...options }: CommandOptions = {},
): Promise<CommandResult> {
  const before = program === 'git' && READING.includes(commandOf(args)) ? HARMLESS : [];
  const ownOptions = { cwd: folder, env: { ...OWN_ENVIRONMENT, ...env }, timeLimit, outputLimit };
  return runProgram(program, [...before, ...args], { ...options, ...ownOptions });
}

/** Never fails. Returns the output without white space at both ends. */
export async function run(
  program: 'git' | 'gh',
  folder: string,
  args: readonly string[],
  timeLimit = LOCAL_TIMEOUT_MS,
): Promise<CommandResult> {
  const result = await runRaw(program, folder, args, { timeLimit });
  return { ...result, stdout: result.stdout.trim(), stderr: result.stderr.trim() };
}

/** Returns git's unchanged output, since a file name may begin or end with a space. Fails with git's last error line. */
export async function gitOutput(folder: string, args: readonly string[], options?: CommandOptions): Promise<string> {
  const { ok, stdout, stderr } = await runRaw('git', folder, args, options);
  if (!ok) throw new Error(gitErrorLine(stderr) || 'git failed');
  return stdout;
}

/** Like `gitOutput`, but for output that may be too long: git is then stopped, and what it has printed is returned. */
export async function gitPrefix(
  folder: string,
  args: readonly string[],
  options?: CommandOptions,
): Promise<{ text: string; truncated: boolean }> {
  const { ok, stdout, stderr, stopped } = await runRaw('git', folder, args, options);
  if (!ok && stopped !== 'output') throw new Error(gitErrorLine(stderr) || 'git failed');
  return { text: stdout, truncated: !ok };
}

/** Returns git's output without white space at both ends. Fails with git's last error line. */
export const git = async (folder: string, args: readonly string[]): Promise<string> => (await gitOutput(folder, args)).trim();

/** The lines, without empty ones. */
export const linesOf = (output: string): string[] => output.split(/\r?\n/).filter(Boolean);

export const lastLines = (output: string, count: number): string => linesOf(output.trim()).slice(-count).join(' ');

/** What git prints after the reason for a failure: advice, and that it has failed. */
const AFTER_THE_REASON = new RegExp(
  [
    'hint:.*',
    'Another git process seems to be running[^]*',
    'Please make sure you have the correct access rights',
    'and the repository exists\\.',
    'fatal: Could not read from remote repository\\.',
    'error: failed to push some refs to .*',
    'fatal: failed to write commit object',
    'fatal: Unable to process path .*',
  ]
    .map(text => `^${text}$`)
    .join('|'),
  'gm',
);

/** The reason for a failure: git's last error line that is not just advice. */
export const gitErrorLine = (stderr: string): string =>
  lastLines(stderr.replace(AFTER_THE_REASON, ''), 1) || lastLines(stderr, 1);

/** Linters print their results at the end. */
const MAX_REFUSAL_LINES = 10;

/** Why git refused the commit or push. The reason may come from a hook or the server, and then takes more than the last line. */
export function refusalOf(action: 'commit' | 'push', { stdout, stderr, stopped }: CommandResult): string {
  // The hook may have printed a lot, but nothing of it is the reason.
  if (stopped === 'time')
    return `The ${action} took longer than ${NETWORK_TIMEOUT_MS / 1000} seconds. A hook may need more: ${action} in a terminal.`;
  const printed = stdout === stderr ? stdout : `${stdout}\n${stderr}`; // they are the same when there was no error output
  const said = stripVTControlCharacters(printed).replace(AFTER_THE_REASON, '').trim();
  return linesOf(said).slice(-MAX_REFUSAL_LINES).join('\n') || gitErrorLine(stderr);
}

/** The fields in the output of a command with `-z`. A last field without its zero byte was cut off, and is left out. */
export const splitAtZeros = (output: string): string[] => output.split('\0').slice(0, -1);

/** Paths for a command's standard input, in which all characters are allowed. */
export const joinWithZeros = (paths: readonly string[]): string => paths.map(path => `${path}\0`).join('');
