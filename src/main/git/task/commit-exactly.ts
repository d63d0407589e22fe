// Commits exactly the chosen changes. `git commit -- PATH` cannot do that: it commits a file from the disk even if it is to be
// removed, includes everything below a path, and refuses files outside a sparse checkout. So the commit is built in an index of
// its own, as git itself does for chosen paths.
import { NETWORK_TIMEOUT_MS, git, gitErrorLine, gitOutput, joinWithZeros, linesOf, refusalOf, runRaw } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';

export interface CommitChoice {
  /** Paths that the commit removes, even if they are on the disk. */
  removed: string[];
  /** Paths that the commit takes from the disk. If a path is also in `removed`, this one counts. */
  written: string[];
  /** Paths that the commit takes as they are staged, even if a sparse checkout leaves them out of the disk. */
  staged: string[];
}

const pathsOf = ({ removed, written, staged }: CommitChoice): Set<string> => new Set([...removed, ...written, ...staged]);

const writeTree = async (checkout: string, env: IndexEnvironment): Promise<string> =>
  (await gitOutput(checkout, ['write-tree'], { env })).trim();

const treeOf = (checkout: string, commit: string): Promise<string> => git(checkout, ['rev-parse', `${commit}^{tree}`]);

/** How an index differs from a tree. This is the user's index, unless `env` names another. */
async function differencesFrom(checkout: string, tree: string, env: Partial<IndexEnvironment> = {}): Promise<TreeChange[]> {
  // Without this option, git would report a file that was only announced (git add -N) as staged and empty.
  const args = ['diff-index', '--cached', '--ita-invisible-in-index', '--no-renames', '--raw', '-z', tree];
  return parseTreeChanges(await gitOutput(checkout, args, { env }));
}

/** Sets each path in an index to the old or the new side of its change. This is the user's index, unless `env` names another. */
async function stageSide(
  checkout: string,
  side: 'old' | 'new',
  changes: TreeChange[],
  env: Partial<IndexEnvironment> = {},
): Promise<void> {
  if (changes.length === 0) return;
  const lines = changes.map(change => `${change[`${side}Mode`]} ${change[`${side}Id`]}\t${change.path}`);
  await gitOutput(checkout, ['update-index', '-z', '--index-info'], { env, input: joinWithZeros(lines) });
}

/** Sets these paths in the user's index to their state in the tree. */
async function stageFrom(checkout: string, tree: string, paths: ReadonlySet<string>): Promise<void> {
  await stageSide(
    checkout,
    'old',
    (await differencesFrom(checkout, tree)).filter(({ path }) => paths.has(path)),
  );
}

async function updateIndex(checkout: string, env: IndexEnvironment, flags: string[], paths: string[]): Promise<void> {
  if (paths.length === 0) return;
  const options = { env, input: joinWithZeros(paths), timeLimit: NETWORK_TIMEOUT_MS }; // a filter may send large files to a server
  const { ok, stderr } = await runRaw('git', checkout, ['update-index', ...flags, '-z', '--stdin'], options);
  if (ok) return;
  const [, clash] = /'(.*)' appears as both a file and as a directory/s.exec(stderr) ?? [];
  if (clash)
    throw new Error(`${clash} cannot be committed: the branch has something else there, which this checkout leaves out.`);
  throw new Error(gitErrorLine(stderr));
}

/** Fills the index with the last commit plus the choice, and returns its tree. `changes` are all staged changes. */
async function applyChoice(
  checkout: string,
  env: IndexEnvironment,
  before: string,
  { removed, written, staged }: CommitChoice,
  changes: TreeChange[],
): Promise<string> {
  // Without -i, git refuses if a file has changed that it was told to treat as unchanged.
  await gitOutput(checkout, ['read-tree', '--reset', '-i', before], { env });
  // An empty file that was committed, removed and announced again still counts as announced, and the commit would remove it.
  await stageSide(checkout, 'old', await differencesFrom(checkout, before, env), env);
  await updateIndex(checkout, env, ['--force-remove'], removed);
  const asStaged = new Set(staged);
  await stageSide(
    checkout,
    'new',
    changes.filter(({ path }) => asStaged.has(path)),
    env,
  );
  await updateIndex(checkout, env, ['--add', '--remove'], written);
  return writeTree(checkout, env);
}

/** Finds the commit that was made from this index. An agent may have added more commits while a slow hook was running. */
async function findCommit(checkout: string, env: IndexEnvironment, before: string): Promise<string | undefined> {
  const tree = await writeTree(checkout, env);
  const since = linesOf(await git(checkout, ['log', '--reverse', '--format=%H %T', `${before}..HEAD`]));
  return since.find(line => line.endsWith(` ${tree}`))?.split(' ')[0];
}

/**
 * Makes git give up if HEAD has moved: the commit would undo what an agent has committed meanwhile. Git starts the editor after
 * it has read HEAD, and notices later changes itself. So the editor checks HEAD, and fails if it has changed.
 */
const editorFor = (before: string) => ({ GIT_EDITOR: `unmoved() { test "$(git rev-parse HEAD)" = ${before}; }; unmoved` });

/** Returned instead of a commit's hash if an agent has committed meanwhile, or switched the branch. Nothing was committed then. */
export const HEAD_MOVED = Symbol('HEAD moved');
type Made = string | typeof HEAD_MOVED;

/** Runs `git commit`, with the repository's hooks. */
async function commitIndex(checkout: string, env: IndexEnvironment, message: string, before: string): Promise<Made> {
  // Git deletes unused objects now and then. With this index, it would include those that only the user's index needs.
  const args = ['-c', 'gc.auto=0', 'commit', '--edit', '--no-status', '--cleanup=whitespace', '-m', message];
  const options = { env: { ...env, ...editorFor(before) }, timeLimit: NETWORK_TIMEOUT_MS };
  const done = await runRaw('git', checkout, args, options);
  // If git has refused, a commit of the same files is an agent's.
  const made = done.code ? undefined : await findCommit(checkout, env, before);
  if (made) return made; // also if a slow hook after the commit has exceeded the time limit
  const head = await git(checkout, ['rev-parse', 'HEAD']);
  if (done.ok) return head; // a hook has amended the commit
  if (head !== before && !done.stopped) return HEAD_MOVED;
  throw new Error(refusalOf('commit', done));
}

/** A hook that formats and adds files changes only the commit. Without this, the user's index would show those files as changed. */
async function stageWorkOfHooks(checkout: string, tree: string, commit: string): Promise<void> {
  const changes = parseTreeChanges(await gitOutput(checkout, ['diff-tree', '-r', '--no-renames', '--raw', '-z', tree, commit]));
  if (changes.length > 0) await stageFrom(checkout, commit, new Set(changes.map(({ path }) => path)));
}

/** Returns the new commit's hash, or null if the choice changes nothing. After a failure, the same files are staged as before. */
export const commitExactly = (checkout: string, choice: CommitChoice, message: string): Promise<Made | null> =>
  withIndexCopy(checkout, async env => {
    const before = await git(checkout, ['rev-parse', 'HEAD']);
    const changes = await differencesFrom(checkout, before);
    const tree = await applyChoice(checkout, env, before, choice, changes);
    if (tree === (await treeOf(checkout, before))) return null;

    const paths = pathsOf(choice);
    const staged = changes.filter(({ path }) => paths.has(path));
    async function restoreStaged(): Promise<void> {
      if ((await git(checkout, ['rev-parse', 'HEAD'])) !== before) return; // an agent has committed, perhaps the same files
      await stageFrom(checkout, before, paths);
      await stageSide(checkout, 'new', staged);
    }

    // The user's index is updated first. Otherwise an agent that commits at the same time would commit the old state as a change.
    await stageFrom(checkout, tree, paths);
    try {
      const commit = await commitIndex(checkout, env, message, before);
      if (commit === HEAD_MOVED) return HEAD_MOVED;
      await stageWorkOfHooks(checkout, tree, commit).catch(() => {}); // the commit itself was successful
      return commit;
    } catch (error) {
      await restoreStaged().catch(() => {}); // the first error is the one to report
      throw error;
    } finally {
      // Adds the files' sizes and times to the index, without which git would read them all again.
      await runRaw('git', checkout, ['update-index', '-q', '--refresh']);
    }
  });
