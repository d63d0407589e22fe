// Runs git and the GitHub CLI, which work in a folder, never ask anything and always end.
import { stripVTControlCharacters } from 'node:util';
import { run as runProgram, type RunOptions, type RunResult } from '../../system/run.js';

const LOCAL_TIMEOUT_MS = 15_000;
export const NETWORK_TIMEOUT_MS = 90_000;
/** Enough for a listing that names every file of a very large repository. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

const OWN_ENVIRONMENT = {
  // The app reads what git says. LC_ALL would do the same, but also decides how a repository's hooks read and sort text.
  LANGUAGE: 'en',
  // If the app was started by a git hook, for one, these would send every command to that repository.
  GIT_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_NAMESPACE: undefined,
  GIT_PREFIX: undefined,
  GIT_TERMINAL_PROMPT: '0',
  GH_PROMPT_DISABLED: '1',
  // Otherwise `git status` locks the index to refresh it, and an agent's `git add` fails in that moment.
  GIT_OPTIONAL_LOCKS: '0',
};

export type CommandOptions = Omit<RunOptions, 'cwd'>;

export interface CommandResult {
  ok: boolean;
  stdout: string;
  /** Of a command that failed without a word, the reason. */
  stderr: string;
}

/** These only read. All others may run the repository's hooks, which would inherit the options below, and can break on them. */
const READING = [
  ...['status', 'diff', 'diff-index', 'diff-tree', 'ls-files'],
  ...['rev-parse', 'cat-file', 'log', 'for-each-ref', 'merge-base', 'rev-list'],
];
/**
 * With these, a command that only reads runs nothing that the repository brings: no folder among its files passes for a repository
 * with settings of its own, and no program starts to watch the files.
 */
const HARMLESS = ['-c', 'safe.bareRepository=explicit', '-c', 'core.fsmonitor=false'];

const commandOf = (args: readonly string[]) => args.find((arg, i) => !arg.startsWith('-') && args[i - 1] !== '-c') ?? '';

/** The one place where git and gh are started. It never fails, and leaves the output as it came. */
export async function runRaw(
  program: 'git' | 'gh',
  folder: string,
  args: readonly string[],
  { env, timeLimit = LOCAL_TIMEOUT_MS, outputLimit = MAX_OUTPUT_BYTES, ...options }: CommandOptions = {},
): Promise<RunResult> {
  const before = program === 'git' && READING.includes(commandOf(args)) ? HARMLESS : [];
  const ownOptions = { cwd: folder, env: { ...OWN_ENVIRONMENT, ...env }, timeLimit, outputLimit };
  return runProgram(program, [...before, ...args], { ...options, ...ownOptions });
}

/** Never fails. Output is trimmed at both ends. */
export async function run(
  program: 'git' | 'gh',
  folder: string,
  args: readonly string[],
  timeLimit = LOCAL_TIMEOUT_MS,
): Promise<CommandResult> {
  const { ok, out, err } = await runRaw(program, folder, args, { timeLimit });
  return { ok, stdout: out.trim(), stderr: err.trim() };
}

/** Git's untrimmed output, in which a file name may begin or end with a blank. Fails with git's last error line. */
export async function gitOutput(folder: string, args: readonly string[], options?: CommandOptions): Promise<string> {
  const { ok, out, err } = await runRaw('git', folder, args, options);
  if (!ok) throw new Error(gitErrorLine(err) || 'git failed');
  return out;
}

/** As `gitOutput`, but output beyond the cap is no failure: git is stopped, and what it has printed is the answer. */
export async function gitPrefix(
  folder: string,
  args: readonly string[],
  options?: CommandOptions,
): Promise<{ text: string; truncated: boolean }> {
  const { ok, out, err, stopped } = await runRaw('git', folder, args, options);
  if (!ok && stopped !== 'output') throw new Error(gitErrorLine(err) || 'git failed');
  return { text: out, truncated: !ok };
}

/** Git's trimmed output. Fails with git's last error line. */
export const git = async (folder: string, args: readonly string[], timeLimit = LOCAL_TIMEOUT_MS): Promise<string> =>
  (await gitOutput(folder, args, { timeLimit })).trim();

/** After the reason for a refused merge, gh names options of its own that would get around it. */
const GH_ADVICE = /^To .* add the `--\w+` flag\.$/gm;

/** Fails with the CLI's last two error lines that are more than advice. */
export async function gh(folder: string, args: readonly string[]): Promise<string> {
  const { ok, stdout, stderr } = await run('gh', folder, args, NETWORK_TIMEOUT_MS);
  const reason = stderr.replace(GH_ADVICE, '').replace(/^X /, ''); // its sign for a failure
  if (!ok) throw new Error(lastLines(reason, 2) || 'gh failed');
  return stdout;
}

/** The lines that are not empty. */
export const linesOf = (output: string): string[] => output.split(/\r?\n/).filter(Boolean);

export const lastLines = (output: string, count: number): string => linesOf(output.trim()).slice(-count).join(' ');

/** What git prints after the reason of a failure: advice, and that it has therefore failed. */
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

/** The reason of a failure, which is git's last error line that is more than advice. */
export const gitErrorLine = (stderr: string): string =>
  lastLines(stderr.replace(AFTER_THE_REASON, ''), 1) || lastLines(stderr, 1);

/** Linters print at the end what they have found. */
const MAX_REFUSAL_LINES = 10;

/** Why git did not do it. A hook or the server may have refused it, and the last line alone seldom tells their reason. */
export function refusalOf(action: 'commit' | 'push', { out, err, stopped }: RunResult): string {
  // By then a hook may have printed a lot, of which nothing is the reason.
  if (stopped === 'time')
    return `The ${action} took longer than ${NETWORK_TIMEOUT_MS / 1000} seconds. A hook may need more: ${action} in a terminal.`;
  const printed = out === err ? out : `${out}\n${err}`; // they are the same when there was no error output
  const said = stripVTControlCharacters(printed).replace(AFTER_THE_REASON, '').trim();
  return linesOf(said).slice(-MAX_REFUSAL_LINES).join('\n') || gitErrorLine(err);
}

/** The fields of a listing made with `-z`. A last field without its zero byte was cut off, and is dropped. */
export const splitAtZeros = (output: string): string[] => output.split('\0').slice(0, -1);

/** Paths for a command's standard input, where no character of theirs has a meaning. */
export const joinWithZeros = (paths: readonly string[]): string => paths.map(path => `${path}\0`).join('');
