/*
 * Connects the channels on which the page asks for git work to the functions that do it.
 * Operations wrapped in `inLinkedFolder` receive the project's folder where the page sent its key,
 * and are not started without one. The two state channels go through `withFolderSearch` instead,
 * which also answers for a project without a folder and adds what the search found. The checkpoint
 * and sync handlers are built by their own modules and spread in last, so an entry of theirs would
 * replace one above with the same name.
 */
import type { Handlers } from '../../contract/channels.js';
import type { TaskIdentity } from '../../contract/task.js';
import { countedUntilDone } from '../../system/unfinished-work.js';
import type { Settings } from '../settings.js';
import { checkpointHandlers } from './checkpoints/handlers.js';
import { branchPullRequest } from './github/branch-pull-request.js';
import { pullRequestChecks } from './github/checks.js';
import { createPullRequest, mergePullRequest } from './github/pull-requests.js';
import { gitInfo } from './info.js';
import { pushBranch } from './push.js';
import { repoSyncHandlers } from './sync/handlers.js';
import { ensureTaskWorktree } from './task/agent-checkout.js';
import { taskCommit, taskStatus } from './task/commit.js';
import { createBranch } from './task/create-branch.js';
import { taskDiff } from './task/diff.js';
import { taskFilePreview } from './task/file-preview.js';
import { taskGitState, taskLocalState } from './task/state.js';
import { NO_LINKED_FOLDER, createTaskWorktree } from './task/worktree.js';

/** What git needs to know about the projects' code folders. These are themselves found with git's help. */
interface LinkedFolders {
  projectFolders(): Record<string, string>;
  /**
   * Gives null where no folder is linked; creating a worktree then goes on to
   * `chooseProjectFolder`.
   */
  projectFolder(projectKey: string): string | null;
  resolveProjectFolder(
    projectKey: string,
  ): Promise<{ folder: string | null; missing?: string; detectedFrom?: string; candidates?: string[] }>;
  chooseProjectFolder(projectKey: string): Promise<string | null>;
}

type GitHandlers = Handlers<'taskgit' | 'git' | 'checkpoints' | 'reposync'>;

export function gitHandlers(folders: LinkedFolders, settings: Settings): GitHandlers {
  /** The page names a project, never a path. The operation gets the project's folder in place of its key. */
  const inLinkedFolder =
    <Args extends unknown[], Answer>(operation: (folder: string, ...args: Args) => Promise<Answer>) =>
    async (projectKey: string, ...args: Args): Promise<Answer> => {
      const { folder, missing } = await folders.resolveProjectFolder(projectKey);
      // An empty string counts as no folder too. The throw is inside an async function, so the
      // caller gets a rejected promise, with the search's own reason if there is one.
      if (!folder) throw new Error(missing ?? NO_LINKED_FOLDER);
      return operation(folder, ...args);
    };

  /** Adds the result of the search for the project's repository to a state. The project may have no folder. */
  const withFolderSearch =
    <State>(stateOf: (folder: string | null, task: TaskIdentity) => Promise<State>) =>
    async (projectKey: string, task: TaskIdentity) => {
      // The defaults replace undefined, so the page gets null or an empty list and never a field
      // that is absent.
      const { folder, missing = null, detectedFrom = null, candidates = [] } = await folders.resolveProjectFolder(projectKey);
      // The search's three fields are written after the state's, so they win if a state has a
      // field of the same name.
      return { ...(await stateOf(folder, task)), missing, detectedFrom, candidates };
    };

  return {
    'taskgit:state': withFolderSearch(taskGitState),
    'taskgit:local-state': withFolderSearch(taskLocalState),
    'taskgit:github-state': inLinkedFolder(branchPullRequest),
    'taskgit:diff': inLinkedFolder(taskDiff),
    'taskgit:file': inLinkedFolder(taskFilePreview),
    'taskgit:status': inLinkedFolder(taskStatus),
    'taskgit:commit': countedUntilDone(inLinkedFolder(taskCommit)),
    'taskgit:pr-checks': inLinkedFolder(pullRequestChecks),
    'taskgit:create-branch': inLinkedFolder(createBranch),
    'taskgit:ensure-worktree': inLinkedFolder(ensureTaskWorktree),
    'taskgit:push': countedUntilDone(inLinkedFolder(pushBranch)),
    'taskgit:create-pr': countedUntilDone(inLinkedFolder(createPullRequest)),
    'taskgit:merge': inLinkedFolder(mergePullRequest),
    'git:info': gitInfo,
    // Does not run the search that the wrappers use. Without a linked folder it asks for one, and
    // if that gives none either, it answers null instead of failing and creates nothing.
    async 'git:create-worktree'(projectKey, task) {
      const folder = folders.projectFolder(projectKey) ?? (await folders.chooseProjectFolder(projectKey));
      return folder ? createTaskWorktree(folder, task) : null;
    },
    ...checkpointHandlers(() => Object.values(folders.projectFolders())),
    ...repoSyncHandlers({ settings, folders, now: Date.now }),
  };
}
