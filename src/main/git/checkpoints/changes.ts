import type { CheckpointChanges } from '../../../contract/checkpoints.js';
import { DIFF_COMMAND, MAX_DIFF_BYTES, wholeFilesOf } from '../diff-text.js';
import { LITERAL_PATHSPECS, checkpointGit } from './run.js';
import { takeSnapshot, treeChanges } from './snapshot.js';
import type { Target } from './target.js';

const MAX_LIST_FILES = 2000;
/** If the text is longer than this, it is not read to its end, and nothing of it is shown. */
const MAX_READ_BYTES = 4 * MAX_DIFF_BYTES;

async function diffText({ top, pathspec }: Target, from: string, to: string): Promise<{ diff: string; cut: boolean }> {
  const args = [...DIFF_COMMAND, '--no-renames', from, to, '--', pathspec];
  const text = await checkpointGit(top, args, { env: LITERAL_PATHSPECS, outputLimit: MAX_READ_BYTES }).catch(() => null);
  if (text === null) return { diff: '', cut: true };
  if (Buffer.byteLength(text) <= MAX_DIFF_BYTES) return { diff: text, cut: false };
  return { diff: wholeFilesOf(Buffer.from(text).toString('utf8', 0, MAX_DIFF_BYTES)), cut: true };
}

/** The changes from a checkpoint to the folder as it is now. */
export async function checkpointDiff(target: Target, tree: string): Promise<CheckpointChanges> {
  const now = await takeSnapshot(target);
  const [changes, { diff, cut }] = await Promise.all([treeChanges(target, tree, now), diffText(target, tree, now)]);
  const files = changes.slice(0, MAX_LIST_FILES).map(({ path, status }) => ({ path, status }));
  return { files, diff, truncated: cut || changes.length > MAX_LIST_FILES };
}
