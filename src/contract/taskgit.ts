import { type Argument, count, fields, flag, number, request, text, textOrNothing } from './channel.js';
import { task, type TaskIdentity } from './task.js';
import { lengthProblem } from './text.js';

export interface GithubRepository {
  owner: string;
  repo: string;
}

/** The error for a linked folder that is not in a repository. An agent then works in the folder itself. */
export const NOT_A_REPOSITORY = 'The project folder is not a git repository.';

export interface RepositoryFacts {
  /** Top folder of the working tree. */
  root: string;
  /** The main checkout: of a linked worktree, the one it belongs to. */
  mainRoot: string;
  defaultBranch: string;
  /** Null when origin is not on GitHub. */
  github: GithubRepository | null;
  /** Origin's address, without the user name and password that it may hold. */
  remoteUrl: string | null;
}

/** Branch names, the one with the newest commit first. */
export interface BranchList {
  local: string[];
  /** Origin's branches, without "origin/". */
  remote: string[];
  /** "HEAD" when it is detached, null when git cannot tell. */
  current: string | null;
}

export interface GhCliState {
  installed: boolean;
  authenticated: boolean;
  /** The user has signed in, but GitHub has not confirmed it: it refused, or could not be reached. The CLI does not say which. */
  unconfirmed?: true;
  account: string | null;
}
export const SIGN_IN_UNCONFIRMED =
  'GitHub has not confirmed the sign-in of the GitHub CLI. Check your connection, or run "gh auth login" in a terminal.';

export interface LastCommit {
  /** Abbreviated. */
  hash: string;
  subject: string;
  /** In git's words, such as "2 hours ago". */
  when: string;
}

/** Read-only facts about any folder. */
export type GitSummary =
  /** `problem` is null if git works and finds no repository. */
  | { repo: false; problem: string | null }
  | {
      repo: true;
      root: string;
      /** "HEAD" when it is detached, null without commits. */
      branch: string | null;
      /** Against the upstream; null without one. */
      ahead: number | null;
      behind: number | null;
      /** Null when git could not read the working tree. */
      changedCount: number | null;
      /** The first entries, as `git status --porcelain` prints them. */
      files: { status: string; path: string }[];
      lastCommit: LastCommit | null;
    };

export interface TaskBranchState {
  name: string;
  local: boolean;
  remote: boolean;
  /** The folder in which the branch is checked out; that may be the main checkout. */
  worktree: string | null;
  /** Git is in the middle of a rebase or a bisect of the branch there. */
  isUnfinished?: true;
  /** Commits that origin's copy lacks, and the reverse. Known only when both copies exist. */
  ahead: number | null;
  behind: number | null;
  /** Uncommitted entries. Known only when the branch is checked out. */
  changed: number | null;
  lastCommit: LastCommit | null;
}

/** The folder in which an agent can work on the branch. Null also during a rebase, when its commits would belong to no branch. */
export const agentFolderOf = ({ worktree, isUnfinished }: TaskBranchState): string | null => (isUnfinished ? null : worktree);

export interface CheckCounts {
  passed: number;
  failed: number;
  pending: number;
}

export interface PullRequestView {
  number: number;
  title: string;
  /** Null unless it is an https address. */
  url: string | null;
  /** "OPEN", "DRAFT", "MERGED" or "CLOSED". */
  state: string;
  /** GitHub's word, such as "CONFLICTING". */
  mergeable: string;
  mergeState: string;
  reviewDecision: string | null;
  base: string;
  head: string;
  headSha: string | null;
  checks: CheckCounts;
}

/** What git knows of a task, in a project whose code folder lies in a repository. */
export interface TaskRepositoryState {
  folder: string;
  repo: RepositoryFacts;
  branches: BranchList;
  suggestedBranch: string;
  branch: TaskBranchState | null;
}

/** What the search for a branch's pull request has found. */
export interface PullRequestLookup {
  gh: GhCliState;
  pr: PullRequestView | null;
  /** Why the pull request could not be looked up. */
  prError: string | null;
  /** The branch has commits that its merged pull request lacks. */
  isOutgrown: boolean;
}

/** `folder` is null when the project has no code folder that exists. Test `repo` to reach the other fields of a state. */
interface NoRepository {
  folder: string | null;
  repo: null;
}
export type TaskLocalState = TaskRepositoryState | NoRepository;
export type TaskGitState = (TaskRepositoryState & PullRequestLookup) | NoRepository;

interface FolderSearch {
  /** Why a linked folder cannot be used now. Its disk may not be connected. */
  missing: string | null;
  /** The linked folder, if the app has just replaced it by the one repository that is in it. */
  detectedFrom: string | null;
  /** The repositories in a linked folder that is not a repository itself. */
  candidates: string[];
}
export type TaskLocalAnswer = TaskLocalState & FolderSearch;
export type TaskGitAnswer = TaskGitState & FolderSearch;

export interface TaskWorktree {
  path: string;
  branch: string;
  /** False when an existing worktree was reused. */
  created: boolean;
}

export interface CreatedBranch {
  branch: string;
  /** Null for a branch without a worktree. */
  path: string | null;
}

/** Where an agent works on a task. */
export interface AgentCheckout {
  path: string;
  branch: string | null;
  /** The task's pull request is merged, so `path` is the project's own folder. */
  merged?: true;
  /** What the user has to read first. Nothing was checked out. */
  unread?: string;
}

export interface CommitInput {
  /** Files to commit as they are on the disk. */
  paths: string[];
  /** Files to remove from the branch, although some of them are still on the disk. */
  removals: string[];
  message: string;
  push: boolean;
}
const texts: Argument<string[]> = { page: 'asGiven', main: v => (Array.isArray(v) ? v.map(String) : []) };
const commit = fields({ paths: texts, removals: texts, message: text, push: flag });

export interface BranchOptions {
  base?: string | undefined;
  name?: string | undefined;
  /** Created in a worktree unless this is exactly false. */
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

/** The first is the default. */
export const MERGE_METHODS = ['squash', 'merge', 'rebase'] as const;
export type MergeMethod = (typeof MERGE_METHODS)[number];

/** The error for a merge with commits that the user has not seen. */
export const NEW_COMMITS = 'The pull request has new commits. Look at them, then begin the merge anew.';

export interface MergeInput {
  number: number;
  branch: string;
  /** The pull request's last commit as the user knows it. Nothing newer is merged. */
  headSha: string;
  method: string;
  deleteRemote: boolean;
}
const merge = fields({ number, branch: text, headSha: text, method: text, deleteRemote: flag });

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

/** Git no longer tracks the file. If it is still on the disk and not ignored, it has a second entry, as an untracked file. */
export const isStagedRemoval = ({ index, worktree }: StatusEntry): boolean => index === 'D' && worktree === ' ';

export interface CommitLimits {
  maxMessage: number;
  maxPaths: number;
}

/** Why a commit with this trimmed message and this number of files is refused, or null. */
export function commitProblem(message: string, files: number, { maxMessage, maxPaths }: CommitLimits): string | null {
  if (!message) return 'Write a commit message.';
  const tooLong = lengthProblem('the commit message', message, maxMessage);
  if (tooLong) return tooLong;
  if (files === 0) return 'Choose at least one file to commit.';
  return files > maxPaths ? `Commit at most ${maxPaths} files at a time.` : null;
}

export interface TaskStatusResult {
  branch: string | null;
  files: StatusEntry[];
  /** Why there is nothing to commit. */
  unavailable: string | null;
  limits: CommitLimits;
}

export interface CommitResult {
  branch: string;
  /** Abbreviated. */
  commit: string;
  pushed: boolean;
  /** Why the requested push failed. The commit itself succeeded. */
  pushError: string | null;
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
  /** The whole diff was cut, so that part or all of this file may be missing. */
  cut: boolean;
  untracked: boolean;
}

/** What is uncommitted in the task's checkout, or what the branch's commits changed since it left the default branch. */
export type DiffMode = 'working' | 'branch';

export interface TaskDiffResult {
  mode: DiffMode;
  branch: string | null;
  /** The default branch in mode `branch`. */
  base: string | null;
  files: ChangedFile[];
  /** Unified diff text. */
  diff: string;
  truncated: boolean;
  /** Why there is nothing to show. */
  unavailable: string | null;
}

export type CheckBucket = 'pass' | 'fail' | 'pending' | 'skipping' | 'cancel';
export interface PullRequestCheck {
  name: string;
  workflow: string | null;
  state: string;
  bucket: CheckBucket;
  /** The address of its run. */
  link: string | null;
}

export interface PullRequestChecksResult {
  available: boolean;
  /** Why the checks cannot be shown. */
  reason: string | null;
  checks: PullRequestCheck[];
}

type OfTask<Answer> = (projectKey: string, task: TaskIdentity) => Answer;

/** A file of a task's branch. */
export interface RepoFilePreview {
  base64: string;
  /** In bytes. */
  size: number;
}

export const taskGit = {
  /** The complete state, once GitHub has answered. */
  state: request('taskgit:state', text, task).as<OfTask<TaskGitAnswer>>(),
  /** The state without GitHub, which may take minutes to answer. */
  localState: request('taskgit:local-state', text, task).as<OfTask<TaskLocalAnswer>>(),
  lookUpPullRequest: request('taskgit:github-state', text, text).as<(projectKey: string, branch: string) => PullRequestLookup>(),
  diff: request('taskgit:diff', text, task, text).as<(projectKey: string, task: TaskIdentity, mode: string) => TaskDiffResult>(),
  file: request('taskgit:file', text, task, text, text).as<
    (projectKey: string, task: TaskIdentity, filePath: string, mode: string) => RepoFilePreview
  >(),
  status: request('taskgit:status', text, task).as<OfTask<TaskStatusResult>>(),
  commit: request('taskgit:commit', text, task, commit).as<
    (projectKey: string, task: TaskIdentity, input: CommitInput) => CommitResult
  >(),
  prChecks: request('taskgit:pr-checks', text, count).as<(projectKey: string, number: number) => PullRequestChecksResult>(),
  createBranch: request('taskgit:create-branch', text, task, branchOptions).as<
    (projectKey: string, task: TaskIdentity, options?: BranchOptions) => CreatedBranch
  >(),
  ensureWorktree: request('taskgit:ensure-worktree', text, task, flag).as<
    (projectKey: string, task: TaskIdentity, isUnread?: boolean) => AgentCheckout
  >(),
  push: request('taskgit:push', text, text).as<(projectKey: string, branch: string) => { branch: string }>(),
  createPullRequest: request('taskgit:create-pr', text, pullRequest).as<
    (projectKey: string, input: PullRequestInput) => PullRequestView | null
  >(),
  merge: request('taskgit:merge', text, merge).as<(projectKey: string, input: MergeInput) => PullRequestView | null>(),
};
