import { linesOf, runRaw, type CommandOptions } from '../run.js';

const GIT_TIMEOUT_MS = 30_000;
/** For commands that read or write a whole folder. */
export const SNAPSHOT_TIMEOUT_MS = 120_000;

/** Makes git take names literally, never as patterns. */
export const LITERAL_PATHSPECS = { GIT_LITERAL_PATHSPECS: '1' };

/** Returns git's unchanged output. Fails with its first line that is more than a warning, unless it exits with `acceptedExit`. */
export async function checkpointGit(
  folder: string,
  args: readonly string[],
  { acceptedExit = 0, ...options }: CommandOptions & { acceptedExit?: number } = {},
): Promise<string> {
  const done = await runRaw('git', folder, args, { timeLimit: GIT_TIMEOUT_MS, ...options });
  if (done.ok || (!done.stopped && done.code === acceptedExit)) return done.stdout;
  throw new Error(errorLineOf(done.stderr));
}

export function errorLineOf(stderr: string): string {
  const lines = linesOf(stderr.trim());
  return lines.find(line => !/^(?:warning|hint):/.test(line)) ?? lines[0] ?? 'git failed';
}
