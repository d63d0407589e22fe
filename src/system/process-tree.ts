// Starts programs that start others, so that all of them can be stopped together, also when the app exits or is killed.
import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { basename } from 'node:path';
import { commandOf } from './command.js';
import { sendSignal } from './process-groups.js';
import { run } from './run.js';
import { stdioWithoutTerminals } from './terminal-handles.js';

/** The time between SIGTERM and SIGKILL. */
const KILL_GRACE_MS = 3000;

/** The process groups that got SIGTERM and wait for SIGKILL. */
const pendingKills = new Set<number>();
let isExitHooked = false;

/**
 * Stops the program if the app is killed, which leaves no time to do it here. A shell waits on a pipe: if the program ends first,
 * it gets a line; if the pipe closes without one, the app has gone.
 */
function endWithApp(child: ChildProcess): void {
  const watcher = spawn('/bin/sh', ['-c', `read line || kill -TERM -${child.pid}`], {
    env: {},
    stdio: stdioWithoutTerminals('pipe', 'ignore', 'ignore'),
    detached: true,
  });
  watcher.on('error', () => {}).unref(); // the program also runs without this
  watcher.stdin?.on('error', () => {});
  child.once('close', () => watcher.stdin?.end('\n'));
}

/** `env` is the program's whole environment. Except on Windows, the program leads a process group of its own. */
export function spawnTree(
  program: string,
  programArgs: readonly string[],
  { cwd, env }: { cwd: string; env: NodeJS.ProcessEnv },
): ChildProcessWithoutNullStreams {
  const { file, args, verbatim = false } = commandOf(program, programArgs);
  const detached = process.platform !== 'win32';
  const stdio = stdioWithoutTerminals('pipe', 'pipe', 'pipe');
  const child = spawn(file, args, { cwd, env, stdio, detached, windowsHide: true, windowsVerbatimArguments: verbatim });
  if (!(child.stdin as typeof child.stdin | undefined)) {
    child.on('error', () => {}); // the error is thrown below: its event would come too late for a caller that reads the streams
    throw new Error(
      `${basename(program)} could not be started, as too many files are open on this computer. Close some and try again.`,
    );
  }
  child.stdin.on('error', () => {}); // the program has ended, and its exit says why
  if (detached && child.pid !== undefined) endWithApp(child);
  return child;
}

function forceKill(leader: number): void {
  if (pendingKills.delete(leader)) sendSignal(-leader, 'SIGKILL');
}

/** Sends the pending SIGKILLs now, since no timer runs after the app's exit. */
export function forcePendingKills(): void {
  for (const leader of pendingKills) forceKill(leader);
}

/** Returns at once. The group gets the signal even if its leader has exited, since its children may still run. */
export function killTree(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === 'win32') {
    if (child.exitCode === null && child.signalCode === null) void run('taskkill', ['/pid', String(pid), '/T', '/F']);
    return;
  }
  if (!sendSignal(-pid, 'SIGTERM')) return void child.kill('SIGTERM');
  pendingKills.add(pid);
  setTimeout(forceKill, KILL_GRACE_MS, pid).unref();
  if (!isExitHooked) process.once('exit', forcePendingKills);
  isExitHooked = true;
}
