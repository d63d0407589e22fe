import { type Argument, count, request, text } from './channel.js';
import { task, type TaskIdentity } from './task.js';

const fields = (value: unknown) => Object(value) as Record<string, unknown>;
const asText = (value: unknown) => (value ? String(value) : '');

export interface CommitInput {
  paths: string[];
  message: string;
  push: boolean;
}
const commit: Argument<CommitInput> = {
  page: 'asGiven',
  main(value) {
    const { paths, message, push } = fields(value);
    return { paths: Array.isArray(paths) ? paths.map(String) : [], message: asText(message), push: Boolean(push) };
  },
};

export interface BranchOptions {
  base?: string;
  name?: string;
  /** Made in a worktree unless this is exactly false. */
  worktree?: boolean;
}
const branchOptions: Argument<BranchOptions> = {
  page: 'asGiven',
  main(value) {
    const { base, name, worktree } = fields(value);
    return { ...(base ? { base: String(base) } : {}), ...(name ? { name: String(name) } : {}), worktree: worktree !== false };
  },
};

export interface PullRequestInput {
  branch: string;
  base: string;
  title: string;
  body: string;
  draft: boolean;
}
const pullRequest: Argument<PullRequestInput> = {
  page: 'asGiven',
  main(value) {
    const { branch, base, title, body, draft } = fields(value);
    return { branch: asText(branch), base: asText(base), title: asText(title), body: asText(body), draft: Boolean(draft) };
  },
};

export interface MergeInput {
  number: number;
  branch: string;
  method: string;
  deleteRemote: boolean;
}
const merge: Argument<MergeInput> = {
  page: 'asGiven',
  main(value) {
    const { number, branch, method, deleteRemote } = fields(value);
    return { number: Number(number), branch: asText(branch), method: asText(method), deleteRemote: Boolean(deleteRemote) };
  },
};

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
