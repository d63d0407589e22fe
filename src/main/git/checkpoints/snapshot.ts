// The folder as it is on disk, as a git tree. The user's index and stash play no part.
import { sentenceOf } from '../../../contract/channel.js';
import { joinWithZeros } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';
import { LITERAL_PATHSPECS, SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import type { Target } from './target.js';

/** A submodule or a nested repository, of which a tree holds only the commit's name. */
export const GITLINK_MODE = '160000';
export const writeTree = async (top: string, index: IndexEnvironment): Promise<string> =>
  (await checkpointGit(top, ['write-tree'], { env: index })).trim();

/** Without the flag git refuses files outside a sparse checkout, which an agent may well create. */
async function sparseFlag(top: string): Promise<string[]> {
  const isSparse = await checkpointGit(top, ['config', '--type=bool', 'core.sparseCheckout']).catch(() => '');
  return isSparse.trim() === 'true' ? ['--sparse'] : [];
}

/** As `git init` leaves it. Git then adds nothing at all. */
const WITHOUT_COMMIT = /^error: '(.+)\/' does not have a commit checked out$/;

/** Enters repositories without a commit as it enters the others, under an id that no commit has. */
async function addLinks(top: string, index: IndexEnvironment, repositories: string[]): Promise<void> {
  const id = (await checkpointGit(top, ['hash-object', '--stdin'])).trim();
  const input = joinWithZeros(repositories.map(path => `${GITLINK_MODE} ${id} 0\t${path}`));
  await checkpointGit(top, ['update-index', '-z', '--index-info'], { env: index, input });
}

async function addAll({ top, pathspec }: Target, index: IndexEnvironment): Promise<void> {
  const options = { env: { ...index, LC_ALL: 'C' }, timeLimit: SNAPSHOT_TIMEOUT_MS };
  const command = ['-c', 'core.safecrlf=false', 'add', '-A', ...(await sparseFlag(top)), '--', `:(literal)${pathspec}`];
  const withoutCommit: string[] = [];
  for (;;) {
    const exclusions = withoutCommit.map(path => `:(exclude,literal)${path}`);
    const failure = await checkpointGit(top, [...command, ...exclusions], options).then(() => null, sentenceOf);
    if (failure === null) break;
    const [, path] = WITHOUT_COMMIT.exec(failure) ?? [];
    if (!path || withoutCommit.includes(path)) throw new Error(failure);
    withoutCommit.push(path);
  }
  if (withoutCommit.length > 0) await addLinks(top, index, withoutCommit);
}

/** Runs `work` with a temporary index that holds every tracked and untracked file of the target, but no ignored one. */
export const withSnapshot = <T>(target: Target, work: (index: IndexEnvironment) => Promise<T>): Promise<T> =>
  withIndexCopy(target.top, async index => {
    await addAll(target, index);
    return work(index);
  });

export const snapshotTree = (target: Target): Promise<string> => withSnapshot(target, index => writeTree(target.top, index));

export async function treeChanges({ top, pathspec }: Target, from: string, to: string): Promise<TreeChange[]> {
  const args = ['diff-tree', '-r', '--no-renames', '--raw', '-z', from, to, '--', pathspec];
  return parseTreeChanges(await checkpointGit(top, args, { env: LITERAL_PATHSPECS }));
}
