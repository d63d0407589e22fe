// Restores a folder from a checkpoint. Everything that this overwrites or deletes is first saved in another checkpoint.
import { lstat, readdir, realpath, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { RevertResult } from '../../../contract/checkpoints.js';
import { withTemporaryFolder } from '../../../system/temporary-folder.js';
import { parentsOf } from '../parents-of.js';
import { joinWithZeros, splitAtZeros } from '../run.js';
import { withEmptyIndex, type IndexEnvironment } from '../temporary-index.js';
import { NULL_MODE, type TreeChange } from '../tree-changes.js';
import { createCheckpoint, readCheckpoint } from './refs.js';
import { SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import { GITLINK_MODE, recordFiles, treeChanges, withSnapshot, writeTree } from './snapshot.js';
import type { Target } from './target.js';

const NOTHING_MATCHED_EXIT = 1;
/** Replaces bytes of a name that are not UTF-8. Such a file could be neither saved nor restored by its name. */
const UNDECODABLE = '\uFFFD';

const refusal = (what: string) => new Error(`Nothing was reverted, because ${what}.`);

function safePath(path: string): boolean {
  const parts = path.split('/');
  return path !== '' && !isAbsolute(path) && !parts.includes('..') && parts[0] !== '.git';
}

/** Leaves submodules and nested repositories alone, as well as files in the place of one. */
function planRevert(changes: TreeChange[]): { restore: string[]; created: string[] } {
  const isRepository = ({ oldMode, newMode }: TreeChange) => [oldMode, newMode].includes(GITLINK_MODE);
  const repositories = new Set(changes.filter(isRepository).map(({ path }) => path));
  const own = changes.filter(({ path }) => safePath(path) && ![...parentsOf(path), path].some(step => repositories.has(step)));
  const restore = own.filter(change => change.oldMode !== NULL_MODE).map(change => change.path);
  const unreadable = restore.find(path => path.includes(UNDECODABLE));
  if (unreadable) throw refusal(`the name of ${unreadable} is not valid UTF-8`);
  return { restore, created: own.filter(change => change.oldMode === NULL_MODE).map(change => change.path) };
}

const checkOut = (top: string, index: IndexEnvironment, paths: string[], options: string[] = []): Promise<string> =>
  checkpointGit(top, ['checkout-index', '-f', ...options, '-z', '--stdin'], {
    env: index,
    input: joinWithZeros(paths),
    timeLimit: SNAPSHOT_TIMEOUT_MS,
  });

/** Leaves out the files that the checkpoint's own rules ignore, as those may be older than the checkpoint. */
const withoutIgnored = (top: string, checkpoint: IndexEnvironment, paths: string[]): Promise<string[]> =>
  withTemporaryFolder(tmpdir(), 'index', async folder => {
    const held = splitAtZeros(await checkpointGit(top, ['ls-files', '-z'], { env: checkpoint }));
    const rules = held.filter(path => basename(path) === '.gitignore');
    await checkOut(top, checkpoint, rules, [`--prefix=${folder}/`]);
    const env = { GIT_DIR: (await checkpointGit(top, ['rev-parse', '--absolute-git-dir'])).trimEnd(), GIT_WORK_TREE: folder };
    // "./" keeps a name with a colon from being a special pathspec. This command refuses GIT_LITERAL_PATHSPECS.
    const input = joinWithZeros(paths.map(path => `./${path}`));
    const args = ['check-ignore', '--no-index', '-z', '--stdin'];
    const printed = await checkpointGit(folder, args, { env, input, acceptedExit: NOTHING_MATCHED_EXIT });
    const ignored = new Set(splitAtZeros(printed));
    return paths.filter(path => !ignored.has(`./${path}`));
  });

async function holdsOnly(top: string, folder: string, files: Set<string>): Promise<boolean> {
  for (const entry of await readdir(join(top, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (!(entry.isDirectory() ? await holdsOnly(top, path, files) : files.has(path))) return false;
  }
  return true;
}

/**
 * Returns the file or link that restoring the path would replace: the path itself, or one in the place of its folder. Git would
 * also replace a whole folder. That is refused unless all files there are created ones, since others cannot be restored.
 */
async function fileInTheWay(top: string, path: string, created: Set<string>): Promise<string | null> {
  for (const step of [...parentsOf(path), path]) {
    const stats = await lstat(join(top, step)).catch(() => null);
    if (!stats) return null;
    if (!stats.isDirectory()) return step;
  }
  if (await holdsOnly(top, path, created)) return null;
  throw refusal(`${path} is a folder now and holds ignored files or a repository, which a checkpoint cannot bring back`);
}

/** Never deletes through a link, and only files and links. */
async function removeCreatedFile(top: string, path: string): Promise<boolean> {
  const file = join(top, path);
  try {
    const stats = await lstat(file);
    if ((await realpath(dirname(file))) !== dirname(file) || !(stats.isFile() || stats.isSymbolicLink())) return false;
    await unlink(file);
    return true;
  } catch {
    return false;
  }
}

/** The caller must hold the scope's lock. */
export async function revertCheckpoint(target: Target, scope: string, n: number): Promise<RevertResult> {
  const { top } = target;
  const tree = await readCheckpoint(top, scope, n);
  return withEmptyIndex(async checkpoint => {
    await checkpointGit(top, ['read-tree', tree], { env: checkpoint });
    // One snapshot is used for the plan and for undoing it, so that no file is deleted which cannot be restored.
    const { restore, remove, wayBack } = await withSnapshot(target, async now => {
      const plan = planRevert(await treeChanges(target, tree, await writeTree(top, now)));
      const [created, inTheWay] = [new Set(plan.created), new Set<string>()];
      for (const path of plan.restore) {
        const file = await fileInTheWay(top, path, created);
        if (file !== null) inTheWay.add(file);
      }
      await recordFiles(top, now, [...inTheWay]); // the snapshot lacks some of them, such as files that are ignored now
      const remove = await withoutIgnored(top, checkpoint, plan.created);
      return { restore: plan.restore, remove, wayBack: await writeTree(top, now) };
    });
    const safety = await createCheckpoint(top, scope, wayBack, `Before revert to checkpoint ${n}`);

    const removed = await Promise.all(remove.map(path => removeCreatedFile(top, path)));
    // These contain the rules by which git writes the other files.
    const isRuleFile = (path: string) => basename(path) === '.gitattributes';
    await checkOut(top, checkpoint, restore.filter(isRuleFile));
    await checkOut(
      top,
      checkpoint,
      restore.filter(path => !isRuleFile(path)),
    );
    return { restored: restore.length, removed: removed.filter(Boolean).length, undo: safety.n };
  });
}
