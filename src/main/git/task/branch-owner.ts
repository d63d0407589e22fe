// Which task a branch belongs to. Titles and the short names of projects change, and with them the name that a task's branch would
// have. So git's settings hold the task's own id beside the branch, and git renames or deletes that entry along with the branch.
import type { TaskIdentity } from '../../../contract/task.js';
import { run, runRaw, splitAtZeros } from '../run.js';

const ENTRY = 'quorvelTask';

/** From branch to the uniq id of its task. Most branches have no entry. */
export type BranchOwners = ReadonlyMap<string, string>;

export async function branchOwners(root: string): Promise<BranchOwners> {
  const pattern = `^branch\\..*\\.${ENTRY.toLowerCase()}$`;
  const { out } = await runRaw('git', root, ['config', '-z', '--get-regexp', pattern]);
  return new Map(
    splitAtZeros(out).map(entry => {
      const [key = '', owner = ''] = entry.split('\n');
      return [key.slice('branch.'.length, -`.${ENTRY}`.length), owner];
    }),
  );
}

/** Never fails. While another git has locked the settings, the branch goes without an entry, and is found by its name. */
export const rememberOwner = async (root: string, branch: string, { taskUniqId }: TaskIdentity): Promise<void> =>
  void (await run('git', root, ['config', `branch.${branch}.${ENTRY}`, taskUniqId]));
