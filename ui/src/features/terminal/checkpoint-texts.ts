import type { Checkpoint, CheckpointChanges, RevertResult } from '#contract/checkpoints.js';

const NOTE_PATHS = 20;

export const checkpointTime = (at: string): string =>
  new Date(at).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });

/** The comment that tells a task's readers of a revert. */
export function revertNote(
  { n, label, at }: Checkpoint,
  { restored, removed }: RevertResult,
  files: CheckpointChanges['files'],
): string {
  return [
    `Reverted the agent's changes in the working folder to checkpoint ${n} ("${label}", ${checkpointTime(at)}): ${restored} files restored, ${removed} removed.`,
    '',
    ...files.slice(0, NOTE_PATHS).map(({ path }) => `- ${path}`),
    ...(files.length > NOTE_PATHS ? [`- and ${files.length - NOTE_PATHS} more`] : []),
  ].join('\n');
}
