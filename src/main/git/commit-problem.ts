import { sentenceOf } from '../../contract/channel.js';
import { run } from './run.js';
import { hasTrackedChanges } from './status.js';

/** In a sentence for the user. Null when no file that git knows has changed. */
export const changesProblem = async (folder: string): Promise<string | null> =>
  (await hasTrackedChanges(folder)) ? `${folder} has changes that are not committed.` : null;

/** Why a folder does not show what the commit holds. Null when it does, whatever else lies there. */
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
