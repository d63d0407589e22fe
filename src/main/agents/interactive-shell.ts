// Runs a script in an interactive shell, as in a terminal. Such a shell also reads .bashrc, for example, where nvm adds its
// folder.
import { killTree, spawnTree } from '../../system/process-tree.js';

/** A start file may wait for an input that never comes. On a slow disk, others take more than ten seconds after a cold start. */
const TIME_LIMIT_MS = 30_000;
const END = 'quorvel-has-asked';

/** Returns the output of the script, without that of the shell's start files; null if these did not come to an end. Never fails. */
export function askInteractiveShell(
  shell: { path: string; args: readonly string[] },
  script: string,
  place: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<string | null> {
  return new Promise<string | null>(resolve => {
    // It leads a session of its own, or it would take the terminal from an app that was started with "&", which then stops.
    const child = spawnTree(shell.path, [...shell.args, '-i', '-c', `${script}; echo ${END}`], place);
    let output = '';
    const end = (answer: string | null) => {
      clearTimeout(timer);
      killTree(child);
      resolve(answer);
    };
    const finish = () => end(output.split(`\n${END}`)[0]!);
    const timer = setTimeout(() => (child.exitCode === null ? end(null) : finish()), TIME_LIMIT_MS);
    // A program that a start file has left running may keep the output open, so its end does not matter.
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.includes(`\n${END}\n`)) finish();
    });
    child.stderr.resume();
    child.stdin.end();
    child.on('error', finish).on('close', finish);
  }).catch(() => '');
}
