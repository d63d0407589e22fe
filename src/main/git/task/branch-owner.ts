// Which task a branch belongs to. The names of tasks and projects change, so a branch cannot always be found by its name. Git's
// settings therefore contain the task's id for each branch. Git renames or deletes such an entry with its branch.
import type { TaskIdentity } from '../../../contract/task.js';
import { run, runRaw, splitAtZeros } from '../run.js';

const ENTRY = 'quorvelTask';

/** The uniq ids of tasks, by branch. Most branches have no entry. */
export type BranchOwners = ReadonlyMap<string, string>;

export async function branchOwners(root: string): Promise<BranchOwners> {
  const pattern = `^branch\\..*\\.${ENTRY.toLowerCase()}$`;
  const { stdout } = await runRaw('git', root, ['config', '-z', '--get-regexp', pattern]);
  return new Map(
    splitAtZeros(stdout).map(entry => {
      const [key = '', owner = ''] = entry.split('\n');
      return [key.slice('branch.'.length, -`.${ENTRY}`.length), owner];
    }),
  );
}

/** Never fails. If another git process has locked the settings, the branch gets no entry, and is found by its name. */
export const rememberOwner = async (root: string, branch: string, { taskUniqId }: TaskIdentity): Promise<void> =>
  void (await run('git', root, ['config', `branch.${branch}.${ENTRY}`, taskUniqId]));
