// Asks a shell as a terminal would start it: an interactive one also reads files such as .bashrc, where nvm adds its folder.
import { killTree, spawnTree } from '../../system/process-tree.js';

/** A start file may load much, and may wait for an answer that nobody gives. */
const TIME_LIMIT_MS = 10_000;
const END = 'quorvel-has-asked';

/** What the script prints, after whatever the shell's start files print. Never fails. */
export function askInteractiveShell(
  shell: { path: string; args: readonly string[] },
  script: string,
  place: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<string> {
  return new Promise<string>(resolve => {
    // It leads a session of its own: it would take the terminal from an app that was started with "&", which then stops.
    const child = spawnTree(shell.path, [...shell.args, '-i', '-c', `${script}; echo ${END}`], place);
    let output = '';
    const finish = () => {
      clearTimeout(timer);
      killTree(child);
      resolve(output.split(`\n${END}`)[0]!);
    };
    const timer = setTimeout(finish, TIME_LIMIT_MS);
    // What a start file leaves running may hold the output open, so its end is not waited for.
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.includes(`\n${END}\n`)) finish();
    });
    child.stderr.resume();
    child.stdin.end();
    child.on('error', finish).on('close', finish);
  }).catch(() => '');
}
