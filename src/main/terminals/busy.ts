// Whether a terminal does work that quitting would lose.
import { processGroups } from '../../system/process-groups.js';
import type { PseudoTerminal } from '../../system/pseudo-terminal.js';

/** "/bin/bash", "-zsh" and "pwsh.exe" become "bash", "zsh" and "pwsh". */
export const programName = (file = ''): string =>
  file
    .replace(/^.*[/\\]/, '')
    .replace(/^-|\.exe$/gi, '')
    .trim()
    .toLowerCase();

/** Whether a shell has given its terminal to a job; nothing when that cannot be read. */
async function foregroundJob(pid: number): Promise<boolean | undefined> {
  const groups = await processGroups(pid);
  return groups && groups.foreground !== groups.own;
}

interface Running {
  pty: Pick<PseudoTerminal, 'pid' | 'alive' | 'foregroundProgram'>;
  kind: string;
  /** Of the launched file, by `programName`. */
  program: string;
}

export async function isBusy({ pty, kind, program }: Running): Promise<boolean> {
  if (kind !== 'shell') return true;
  if (process.platform === 'win32') return false;
  try {
    const job = await foregroundJob(pty.pid);
    if (job !== undefined) return job;
    const inFront = programName(pty.foregroundProgram);
    // In doubt a living shell costs the user one question, and not their work.
    return (inFront !== '' && inFront !== program) || pty.alive;
  } catch {
    return false;
  }
}
