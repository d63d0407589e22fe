import { type Argument, count, fields, flag, number, request, text, textOrNothing } from './channel.js';
import { task, type TaskIdentity } from './task.js';

export interface CommitInput {
  paths: string[];
  message: string;
  push: boolean;
}
const texts: Argument<string[]> = { page: 'asGiven', main: v => (Array.isArray(v) ? v.map(String) : []) };
const commit = fields({ paths: texts, message: text, push: flag });

export interface BranchOptions {
  base?: string | undefined;
  name?: string | undefined;
  /** Made in a worktree unless this is exactly false. */
  worktree?: boolean;
}
const unlessFalse: Argument<boolean> = { page: 'asGiven', main: v => v !== false };
const branchOptions = fields({ base: textOrNothing, name: textOrNothing, worktree: unlessFalse });

export interface PullRequestInput {
  branch: string;
  base: string;
  title: string;
  body: string;
  draft: boolean;
}
const pullRequest = fields({ branch: text, base: text, title: text, body: text, draft: flag });

export interface MergeInput {
  number: number;
  branch: string;
  method: string;
  deleteRemote: boolean;
}
const merge = fields({ number, branch: text, method: text, deleteRemote: flag });

/** An uncommitted file of a checkout. Paths begin at its top folder. */
export interface StatusEntry {
  path: string;
  /** Of a renamed or copied file. */
  oldPath: string | null;
  /** Git's letters for what is staged and what is not; a blank for no change. */
  index: string;
  worktree: string;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  conflicted: boolean;
}

export interface ChangedFile {
  path: string;
  /** Before it was renamed or copied. */
  oldPath: string | null;
  /** Git's letter, or "?" for an untracked file. */
  status: string;
  additions: number;
  deletions: number;
  binary: boolean;
  /** Its diff is never sent: it is binary or too large. */
  omitted: boolean;
  /** The whole diff was cut, so that of this file may be missing. */
  cut: boolean;
  untracked: boolean;
}

export type CheckBucket = 'pass' | 'fail' | 'pending' | 'skipping' | 'cancel';
export interface PullRequestCheck {
  name: string;
  workflow: string | null;
  state: string;
  bucket: CheckBucket;
  /** To its run. */
  link: string | null;
}

type OfTask = (projectKey: string, task: TaskIdentity) => unknown;

export const taskGit = {
  state: request('taskgit:state', text, task).as<OfTask>(),
  diff: request('taskgit:diff', text, task, text).as<(projectKey: string, task: TaskIdentity, mode: string) => unknown>(),
  file: request('taskgit:file', text, task, text, text).as<
    (projectKey: string, task: TaskIdentity, filePath: string, mode: string) => unknown
  >(),
  status: request('taskgit:status', text, task).as<OfTask>(),
  commit: request('taskgit:commit', text, task, commit).as<
    (projectKey: string, task: TaskIdentity, input: CommitInput) => unknown
  >(),
  prChecks: request('taskgit:pr-checks', text, count).as<(projectKey: string, number: number) => unknown>(),
  createBranch: request('taskgit:create-branch', text, task, branchOptions).as<
    (projectKey: string, task: TaskIdentity, options?: BranchOptions) => unknown
  >(),
  ensureWorktree: request('taskgit:ensure-worktree', text, task).as<OfTask>(),
  push: request('taskgit:push', text, text).as<(projectKey: string, branch: string) => unknown>(),
  createPullRequest: request('taskgit:create-pr', text, pullRequest).as<
    (projectKey: string, input: PullRequestInput) => unknown
  >(),
  merge: request('taskgit:merge', text, merge).as<(projectKey: string, input: MergeInput) => unknown>(),
};
