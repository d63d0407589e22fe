import { sentenceOf } from '../../contract/channel.js';
import { run } from './run.js';
import { hasTrackedChanges } from './status.js';

/** A sentence for the user, or null if no tracked file has changed. */
export const changesProblem = async (folder: string): Promise<string | null> =>
  (await hasTrackedChanges(folder)) ? `${folder} has changes that are not committed.` : null;

/** Why the folder's files differ from the commit; null if they do not. Untracked files are ignored. */
export async function commitProblem(folder: string, commit: string): Promise<string | null> {
  const short = commit.slice(0, 8);
  try {
    const changes = await changesProblem(folder);
    if (changes) return changes;
    const head = await run('git', folder, ['rev-parse', '--verify', '--quiet', 'HEAD']);
    return head.stdout === commit ? null : `${folder} is not at commit ${short}.`;
  } catch (error) {
    return `Git could not tell whether ${folder} is at commit ${short}: ${sentenceOf(error)}`;
  }
}
