// Puts a folder back to a checkpoint. Whatever it overwrites or deletes is first saved in a checkpoint of its own.
import { isAbsolute } from 'node:path';
import type { RevertResult } from '../../../contract/checkpoints.js';
import { parentsOf } from '../parents-of.js';
import { joinWithZeros } from '../run.js';
import { withEmptyIndex } from '../temporary-index.js';
import { NULL_MODE, type TreeChange } from '../tree-changes.js';
import { checkpointTree, createCheckpoint } from './refs.js';
import { removeCreatedFiles } from './remove-created.js';
import { rescueWhatIsInTheWay } from './rescue.js';
import { SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import { GITLINK_MODE, treeChanges, withSnapshot, writeTree } from './snapshot.js';
import type { Target } from './target.js';

/** What a name's bytes become when they are no UTF-8. The file could then be neither saved nor restored by that name. */
const UNDECODABLE = '\uFFFD';

function safePath(path: string): boolean {
  const parts = path.split('/');
  return path !== '' && !isAbsolute(path) && !parts.includes('..') && parts[0] !== '.git';
}

/** Submodules are left alone, and so are the files that lie where one was at the checkpoint. */
function planRevert(changes: TreeChange[]): { restore: string[]; created: string[] } {
  const wasRepository = new Set(changes.filter(change => change.oldMode === GITLINK_MODE).map(change => change.path));
  const own = changes.filter(
    ({ path, oldMode, newMode }) =>
      ![oldMode, newMode].includes(GITLINK_MODE) && safePath(path) && !parentsOf(path).some(parent => wasRepository.has(parent)),
  );
  const restore = own.filter(change => change.oldMode !== NULL_MODE).map(change => change.path);
  const unreadable = restore.find(path => path.includes(UNDECODABLE));
  if (unreadable) throw new Error(`Nothing was reverted, because the name of ${unreadable} is not valid UTF-8.`);
  return { restore, created: own.filter(change => change.oldMode === NULL_MODE).map(change => change.path) };
}

const restoreFiles = (top: string, tree: string, paths: string[]): Promise<void> =>
  withEmptyIndex(async env => {
    await checkpointGit(top, ['read-tree', tree], { env });
    const options = { env, input: joinWithZeros(paths), timeLimit: SNAPSHOT_TIMEOUT_MS };
    await checkpointGit(top, ['checkout-index', '-f', '-z', '--stdin'], options);
  });

/** The caller holds the scope's lock. */
export async function revertCheckpoint(target: Target, scope: string, n: number): Promise<RevertResult> {
  const { top } = target;
  const tree = await checkpointTree(top, scope, n);
  // One snapshot serves as the plan and as the way back, so that no file is deleted which the way back lacks.
  const { restore, created, safetyTree } = await withSnapshot(target, async index => {
    const plan = planRevert(await treeChanges(target, tree, await writeTree(top, index)));
    await rescueWhatIsInTheWay(top, index, plan.restore);
    return { ...plan, safetyTree: await writeTree(top, index) };
  });
  const safety = await createCheckpoint(top, scope, safetyTree, `Before revert to checkpoint ${n}`);
  if (restore.length > 0) await restoreFiles(top, tree, restore);
  return { restored: restore.length, removed: await removeCreatedFiles(top, created, restore), undo: safety.n };
}
