/*
 * Builds the text of a comment from a checkpoint, the counts of its revert and the changed files.
 */
import type { Checkpoint, CheckpointChanges, RevertResult } from '#contract/checkpoints.js';
import { formatClock } from '../../shared/format/format-time.js';

const NOTE_PATHS = 20;

/** The comment that tells the readers of a task about a revert. */
export function revertNote(
  { n, label, at }: Checkpoint,
  { restored, removed }: RevertResult,
  files: CheckpointChanges['files'],
): string {
  // With 23 files, 20 paths are listed and the last line reads "- and 3 more".
  return [
    `Reverted the agent's changes in the working folder to checkpoint ${n} ("${label}", ${formatClock(at)}): ${restored} files restored, ${removed} removed.`,
    '',
    ...files.slice(0, NOTE_PATHS).map(({ path }) => `- ${path}`),
    ...(files.length > NOTE_PATHS ? [`- and ${files.length - NOTE_PATHS} more`] : []),
  ].join('\n');
}
