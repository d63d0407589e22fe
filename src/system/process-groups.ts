// Finds the program in the foreground of a terminal, on systems that have process groups.
import { readFile } from 'node:fs/promises';
import { run } from './run.js';

const PS_TIMEOUT_MS = 2000;

/** The process's own group, and the group in the foreground of its terminal. */
export interface ProcessGroups {
  own: number;
  foreground: number;
}

function groupsFrom(ownText: string | undefined, foregroundText: string | undefined): ProcessGroups | undefined {
  const [own, foreground] = [Number(ownText), Number(foregroundText)];
  return Number.isInteger(own) && Number.isInteger(foreground) && foreground > 0 ? { own, foreground } : undefined;
}

async function linuxGroups(pid: number): Promise<ProcessGroups | undefined> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  // The fields follow the program's name, which may itself contain spaces and parentheses.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return groupsFrom(fields[2], fields[5]);
}

async function psGroups(pid: number): Promise<ProcessGroups | undefined> {
  const { ok, stdout } = await run('ps', ['-o', 'pgid=,tpgid=', '-p', String(pid)], { timeLimit: PS_TIMEOUT_MS });
  const [own, foreground] = stdout.trim().split(/\s+/);
  return ok ? groupsFrom(own, foreground) : undefined;
}

/** Undefined when they cannot be read, or the process has no terminal. */
export async function processGroups(pid: number): Promise<ProcessGroups | undefined> {
  if (!Number.isInteger(pid) || pid <= 0) return undefined;
  return process.platform === 'linux' ? linuxGroups(pid) : psGroups(pid);
}

/** Returns whether a process got the signal. A negative id names a group; signal 0 only checks whether there is one. */
export function sendSignal(id: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(id, signal);
  } catch {
    return false;
  }
}
