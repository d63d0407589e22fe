// Saves the folder as it is on disk as a git tree, with a copy of the user's index, so that git need not read all files.
import { linesOf, joinWithZeros, runRaw, splitAtZeros } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';
import { LITERAL_PATHSPECS, SNAPSHOT_TIMEOUT_MS, checkpointGit, errorLineOf } from './run.js';
import type { Target } from './target.js';

/** The mode of a submodule or a nested repository, of which a tree contains only the commit's id. */
export const GITLINK_MODE = '160000';
/** Git's error for a nested repository without a commit. All other files are added nevertheless. */
const NO_COMMIT = /^error: '(.+)\/' does not have a commit checked out$/;
/** Since version 2.53, git reports such a repository a second time. Only the name of a folder ends with a slash here. */
const NO_COMMIT_AGAIN = /^error: unable to index file '.+\/'$/;
/** Git's error for a file that was deleted after git had listed it, such as an agent's temporary one. */
const FILE_GONE = /^(?:fatal: unable to stat|error: open\().*No such file or directory$/m;
const MAX_ATTEMPTS = 10;

/** Adds files and links as they are on disk, even if they are ignored or git was told not to check them. */
export async function recordFiles(top: string, index: IndexEnvironment, paths: string[]): Promise<void> {
  const options = { env: index, input: joinWithZeros(paths), timeLimit: SNAPSHOT_TIMEOUT_MS };
  await checkpointGit(top, ['update-index', '--force-remove', '-z', '--stdin'], options); // removes marks that tell git not to check a file
  await checkpointGit(
    top,
    ['-c', 'core.safecrlf=false', 'update-index', '--add', '--remove', '--replace', '-z', '--stdin'],
    options,
  );
}

/** Adds repositories without a commit like other nested ones, with an id that no commit has, so that a revert leaves them alone. */
async function addEmptyRepositories(top: string, index: IndexEnvironment, paths: string[]): Promise<void> {
  const id = (await checkpointGit(top, ['hash-object', '--stdin'])).trim();
  const input = joinWithZeros(paths.map(path => `${GITLINK_MODE} ${id}\t${path}`));
  await checkpointGit(top, ['update-index', '-z', '--index-info'], { env: index, input });
}

async function addFolder(target: Target, index: IndexEnvironment, attempt = 1): Promise<void> {
  const { top, pathspec } = target;
  const args = ['-c', 'core.safecrlf=false', 'add', '-A', '--sparse', '--ignore-errors', '--', pathspec];
  const done = await runRaw('git', top, args, { env: { ...index, ...LITERAL_PATHSPECS }, timeLimit: SNAPSHOT_TIMEOUT_MS });
  if (done.ok) return;
  if (attempt < MAX_ATTEMPTS && FILE_GONE.test(done.stderr)) return addFolder(target, index, attempt + 1);
  const errors = linesOf(done.stderr).filter(line => /^(?:error|fatal):/.test(line) && !NO_COMMIT_AGAIN.test(line));
  const withoutCommit = errors.flatMap(line => NO_COMMIT.exec(line)?.[1] ?? []);
  if (done.stopped || withoutCommit.length === 0 || withoutCommit.length < errors.length)
    throw new Error(errorLineOf(done.stderr));
  await addEmptyRepositories(top, index, withoutCommit);
}

/**
 * Files outside a linked subfolder that have to be saved as well: the .gitignore files above it, since a revert uses the rules of
 * that time; and files with a merge conflict, since git creates no tree while a file has several versions.
 */
async function outerFiles({ top, pathspec }: Target, index: IndexEnvironment): Promise<string[]> {
  if (pathspec === '.') return [];
  const rules = pathspec.split('/').map((_, depth, steps) => [...steps.slice(0, depth), '.gitignore'].join('/'));
  const versions = splitAtZeros(await checkpointGit(top, ['ls-files', '--unmerged', '-z'], { env: index }));
  return [...rules, ...versions.map(version => version.slice(version.indexOf('\t') + 1))];
}

/** Calls `work` with an index of the folder's present state. */
export const withSnapshot = <T>(target: Target, work: (index: IndexEnvironment) => Promise<T>): Promise<T> =>
  withIndexCopy(target.top, async index => {
    await addFolder(target, index);
    await recordFiles(target.top, index, await outerFiles(target, index));
    return work(index);
  });

export const writeTree = async (top: string, index: IndexEnvironment): Promise<string> =>
  (await checkpointGit(top, ['write-tree'], { env: index })).trim();

export const takeSnapshot = (target: Target): Promise<string> => withSnapshot(target, index => writeTree(target.top, index));

export async function treeChanges({ top, pathspec }: Target, from: string, to: string): Promise<TreeChange[]> {
  const args = ['diff-tree', '-r', '--no-renames', '--raw', '-z', from, to, '--', pathspec];
  return parseTreeChanges(await checkpointGit(top, args, { env: LITERAL_PATHSPECS }));
}
