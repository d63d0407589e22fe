import { linesOf, runRaw, type CommandOptions } from '../run.js';

const GIT_TIMEOUT_MS = 30_000;
/** For the commands that look at a whole folder. */
export const SNAPSHOT_TIMEOUT_MS = 120_000;
/** A busy machine with a slow disk writes no more than a few hundred files a second. */
const MS_PER_FILE = 10;

/** For the commands that read or write so many files. */
export const timeFor = (files: number): number => SNAPSHOT_TIMEOUT_MS + files * MS_PER_FILE;

/** A folder's name is never read as a pattern. */
export const LITERAL_PATHSPECS = { GIT_LITERAL_PATHSPECS: '1' };

/** Git's untouched output. Fails with its first error line that is more than a warning, unless it exits with `acceptedExit`. */
export async function checkpointGit(
  top: string,
  args: readonly string[],
  { acceptedExit = 0, ...options }: CommandOptions & { acceptedExit?: number } = {},
): Promise<string> {
  const done = await runRaw('git', top, args, { timeLimit: GIT_TIMEOUT_MS, ...options });
  if (done.ok || (!done.stopped && done.code === acceptedExit)) return done.out;
  const lines = linesOf(done.err.trim());
  throw new Error(lines.find(line => !/^(?:warning|hint):/.test(line)) ?? lines[0] ?? 'git failed');
}
