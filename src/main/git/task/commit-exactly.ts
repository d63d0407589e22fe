// Commits the chosen changes and nothing else. `git commit -- PATH` cannot: it takes what lies on the disk for a file that is to go,
// takes a path for all that lies below it too, and refuses files outside a sparse checkout. So the commit is put together in an
// index of the app's own, as git itself does it for chosen paths.
import { NETWORK_TIMEOUT_MS, git, gitErrorLine, gitOutput, joinWithZeros, linesOf, refusalOf, runRaw } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';

export interface CommitChoice {
  /** Paths that the commit removes, whatever is on the disk. */
  removed: string[];
  /** Paths that the commit takes from the disk. Of a path that is also removed, this counts. */
  written: string[];
  /** Paths that the commit takes as they are staged, also where a sparse checkout leaves them out of the disk. */
  staged: string[];
}

const pathsOf = ({ removed, written, staged }: CommitChoice): Set<string> => new Set([...removed, ...written, ...staged]);

const writeTree = async (checkout: string, env: IndexEnvironment): Promise<string> =>
  (await gitOutput(checkout, ['write-tree'], { env })).trim();

const treeOf = (checkout: string, commit: string): Promise<string> => git(checkout, ['rev-parse', `${commit}^{tree}`]);

/** How the index differs from a tree. It is the user's index, unless `env` names another. */
async function differencesFrom(checkout: string, tree: string, env: Partial<IndexEnvironment> = {}): Promise<TreeChange[]> {
  // Of a file that is only announced (git add -N) nothing is staged. Git would else call it staged, and empty.
  const args = ['diff-index', '--cached', '--ita-invisible-in-index', '--no-renames', '--raw', '-z', tree];
  return parseTreeChanges(await gitOutput(checkout, args, { env }));
}

/** Gives each path the older or the newer side of its change, in the user's index unless `env` names another. */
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

/** Gives these paths the state in the user's index that they have in the tree. */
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
  const { ok, err } = await runRaw('git', checkout, ['update-index', ...flags, '-z', '--stdin'], options);
  if (ok) return;
  const [, clash] = /'(.*)' appears as both a file and as a directory/s.exec(err) ?? [];
  if (clash)
    throw new Error(`${clash} cannot be committed: the branch has something else there, which this checkout leaves out.`);
  throw new Error(gitErrorLine(err));
}

/** Makes the index that of the last commit with the choice applied, and answers its tree. `changes` are all that are staged. */
async function applyChoice(
  checkout: string,
  env: IndexEnvironment,
  { removed, written, staged }: CommitChoice,
  changes: TreeChange[],
): Promise<string> {
  // Without -i git refuses if a file has changed that it was told to take for unchanged.
  await gitOutput(checkout, ['read-tree', '--reset', '-i', 'HEAD'], { env });
  // A committed file that is empty, and was removed and announced anew, is still only announced, and would be committed as gone.
  await stageSide(checkout, 'old', await differencesFrom(checkout, 'HEAD', env), env);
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

/** The commit that was made of this index since. An agent may have committed more while a slow hook ran after it. */
async function findCommit(checkout: string, env: IndexEnvironment, before: string): Promise<string | undefined> {
  const tree = await writeTree(checkout, env);
  const since = linesOf(await git(checkout, ['log', '--reverse', '--format=%H %T', `${before}..HEAD`]));
  return since.find(line => line.endsWith(` ${tree}`))?.split(' ')[0];
}

/**
 * A commit that was put together on `before` would bring back the old state of what an agent has committed since. Git starts the
 * editor once it has read HEAD, and refuses by itself if HEAD moves later. So an editor that fails then gives the commit up in time.
 */
const editorFor = (before: string) => ({ GIT_EDITOR: `unmoved() { test "$(git rev-parse HEAD)" = ${before}; }; unmoved` });

/** In place of a commit's hash: an agent has committed meanwhile, or switched the branch, and nothing was committed. */
export const HEAD_MOVED = Symbol('HEAD moved');
type Made = string | typeof HEAD_MOVED;

/** Runs git, with the repository's hooks. */
async function commitIndex(checkout: string, env: IndexEnvironment, message: string, before: string): Promise<Made> {
  // Git tidies up now and then. As it sees this index in place of the user's, it would delete what only the user's refers to.
  const args = ['-c', 'gc.auto=0', 'commit', '--edit', '--no-status', '--cleanup=whitespace', '-m', message];
  const options = { env: { ...env, ...editorFor(before) }, timeLimit: NETWORK_TIMEOUT_MS };
  const done = await runRaw('git', checkout, args, options);
  const made = await findCommit(checkout, env, before);
  if (made) return made; // also if a slow hook that runs after the commit has taken git past its time limit
  const head = await git(checkout, ['rev-parse', 'HEAD']);
  if (done.ok) return head; // a hook has amended it
  if (head !== before && !done.stopped) return HEAD_MOVED;
  throw new Error(refusalOf('commit', done));
}

/** A hook that formats files and adds them does so for the commit alone. The user's index would list them as changed. */
async function stageWorkOfHooks(checkout: string, tree: string, commit: string): Promise<void> {
  const changes = parseTreeChanges(await gitOutput(checkout, ['diff-tree', '-r', '--no-renames', '--raw', '-z', tree, commit]));
  if (changes.length > 0) await stageFrom(checkout, commit, new Set(changes.map(({ path }) => path)));
}

/** Answers the new commit's hash, or null when the choice changes nothing. A failed commit leaves what was staged as it was. */
export const commitExactly = (checkout: string, choice: CommitChoice, message: string): Promise<Made | null> =>
  withIndexCopy(checkout, async env => {
    const before = await git(checkout, ['rev-parse', 'HEAD']);
    const changes = await differencesFrom(checkout, before);
    const tree = await applyChoice(checkout, env, choice, changes);
    if (tree === (await treeOf(checkout, before))) return null;

    const paths = pathsOf(choice);
    const staged = changes.filter(({ path }) => paths.has(path));
    async function restoreStaged(): Promise<void> {
      if ((await git(checkout, ['rev-parse', 'HEAD'])) !== before) return; // an agent has committed, maybe the same files
      await stageFrom(checkout, before, paths);
      await stageSide(checkout, 'new', staged);
    }

    // The user's index follows first. An agent that commits at the same time would else take the old state for a change.
    await stageFrom(checkout, tree, paths);
    try {
      const commit = await commitIndex(checkout, env, message, before);
      if (commit === HEAD_MOVED) return HEAD_MOVED;
      await stageWorkOfHooks(checkout, tree, commit).catch(() => {}); // the commit stands
      return commit;
    } catch (error) {
      await restoreStaged().catch(() => {}); // the first reason counts
      throw error;
    } finally {
      // Git reads files again whose size and time its index lacks.
      await runRaw('git', checkout, ['update-index', '-q', '--refresh']);
    }
  });
