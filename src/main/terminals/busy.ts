// Whether a terminal is doing work that would be lost by quitting.
import { processGroups } from '../../system/process-groups.js';
import type { PseudoTerminal } from '../../system/pseudo-terminal.js';

/** Turns "/bin/bash", "-zsh" and "pwsh.exe" into "bash", "zsh" and "pwsh". */
export const programName = (file = ''): string =>
  file
    .replace(/^.*[/\\]/, '')
    .replace(/^-|\.exe$/gi, '')
    .trim()
    .toLowerCase();

/** Whether a job runs in the foreground of a shell; undefined if that cannot be read. */
async function foregroundJob(pid: number): Promise<boolean | undefined> {
  const groups = await processGroups(pid);
  return groups && groups.foreground !== groups.own;
}

interface Running {
  pty: Pick<PseudoTerminal, 'pid' | 'alive' | 'foregroundProgram'>;
  kind: string;
  /** The name of the launched program, by `programName`. */
  program: string;
}

export async function isBusy({ pty, kind, program }: Running): Promise<boolean> {
  if (kind !== 'shell') return true;
  if (process.platform === 'win32') return false;
  try {
    const job = await foregroundJob(pty.pid);
    if (job !== undefined) return job;
    const inFront = programName(pty.foregroundProgram);
    // If this is not certain, the user is asked. That is better than losing work.
    return (inFront !== '' && inFront !== program) || pty.alive;
  } catch {
    return false;
  }
}
