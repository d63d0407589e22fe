// Puts a folder back to a checkpoint. Whatever it overwrites or deletes is first saved in a checkpoint of its own.
import { basename, isAbsolute } from 'node:path';
import type { RevertResult } from '../../../contract/checkpoints.js';
import { parentsOf } from '../parents-of.js';
import { joinWithZeros } from '../run.js';
import { withEmptyIndex } from '../temporary-index.js';
import { NULL_MODE, type TreeChange } from '../tree-changes.js';
import { indexedFiles, measure } from './index-files.js';
import { correctLineEnds } from './line-ends.js';
import { restorePermissions, wasIgnored } from './notes.js';
import { createCheckpoint, readCheckpoint } from './refs.js';
import { removeCreatedFiles } from './remove-created.js';
import { rescueWhatIsInTheWay } from './rescue.js';
import { checkpointGit, timeFor } from './run.js';
import { GITLINK_MODE, changesSince, snapshotOf, withSnapshot, type EarlierSnapshot } from './snapshot.js';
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

const isRuleFile = (path: string): boolean => basename(path) === '.gitattributes';

async function restoreFiles(target: Target, { tree, notes }: EarlierSnapshot, paths: string[]): Promise<void> {
  const { top } = target;
  await withEmptyIndex(async env => {
    await checkpointGit(top, ['read-tree', tree], { env });
    // Git writes the other files by the rules of these.
    const rounds = [paths.filter(isRuleFile), paths.filter(path => !isRuleFile(path))];
    for (const round of rounds.filter(files => files.length > 0)) {
      const options = { env, input: joinWithZeros(round), timeLimit: timeFor(round.length) };
      await checkpointGit(top, ['checkout-index', '-f', '-z', '--stdin'], options);
    }
    if (!notes) return;
    const restored = new Set(paths);
    const written = await indexedFiles(target, env, path => restored.has(path));
    await correctLineEnds(top, await measure(top, written), notes);
  });
  if (notes) await restorePermissions(top, paths, notes);
}

/** The caller holds the scope's lock. */
export async function revertCheckpoint(target: Target, scope: string, n: number): Promise<RevertResult> {
  const { top } = target;
  const checkpoint = await readCheckpoint(top, scope, n);
  // One snapshot serves as the plan and as the way back, so that no file is deleted which the way back lacks.
  const { restore, created, wayBack } = await withSnapshot(target, async index => {
    const now = await snapshotOf(target, index);
    const plan = planRevert(await changesSince(target, checkpoint, now));
    const rescued = await rescueWhatIsInTheWay(top, index.env, plan.restore);
    return { ...plan, wayBack: rescued ? await snapshotOf(target, index) : now };
  });
  const safety = await createCheckpoint(top, scope, wayBack, `Before revert to checkpoint ${n}`);
  if (restore.length > 0) await restoreFiles(target, checkpoint, restore);
  // A file may show as created only because a rule that ignored it has gone.
  const isOlder = checkpoint.notes ? wasIgnored(checkpoint.notes) : () => false;
  const removed = await removeCreatedFiles(
    top,
    created.filter(path => !isOlder(path)),
    restore,
  );
  return { restored: restore.length, removed, undo: safety.n };
}
