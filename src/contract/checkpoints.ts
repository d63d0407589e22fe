import { numberAsGiven, request, textAsGiven } from './channel.js';

/** An undo point of a terminal's folder. */
export interface Checkpoint {
  /** Counts from 1 in each scope. */
  n: number;
  /** ISO 8601. */
  at: string;
  label: string;
}

/** What has changed in the folder since a checkpoint. */
export interface CheckpointChanges {
  /** The status is "A" for created, "D" for deleted, "M" for changed and "T" for changed in type. */
  files: { path: string; status: string }[];
  /** Unified diff text. */
  diff: string;
  /** The list or the text is incomplete. A revert still covers every change. */
  truncated: boolean;
}

export interface RevertResult {
  restored: number;
  removed: number;
  /** The number of the checkpoint that undoes the revert. */
  undo: number;
}

/** A scope is the id of a terminal tab. */
export const checkpoints = {
  create: request('checkpoints:create', textAsGiven, textAsGiven, textAsGiven).as<
    (scope: string, cwd: string, label: string) => Checkpoint
  >(),
  list: request('checkpoints:list', textAsGiven, textAsGiven).as<(scope: string, cwd: string) => Checkpoint[]>(),
  diff: request('checkpoints:diff', textAsGiven, textAsGiven, numberAsGiven).as<
    (scope: string, cwd: string, n: number) => CheckpointChanges
  >(),
  revert: request('checkpoints:revert', textAsGiven, textAsGiven, numberAsGiven).as<
    (scope: string, cwd: string, n: number) => RevertResult
  >(),
  clear: request('checkpoints:clear', textAsGiven, textAsGiven).as<(scope: string, cwd: string) => number>(),
};
