// Links a session to its task, or failing that to a project, and to the spin-off that it was launched for.
import { resolve, sep } from 'node:path';
import { realPath } from '../../system/real-path.js';
import { remembered } from '../../system/remembered.js';
import { branchOwners } from '../git/task/branch-owner.js';
import { worktreesFolder } from '../git/worktrees.js';
import { IDLE_AFTER_MS, LAUNCH_HINT_SKEW_MS, LAUNCH_HINT_WINDOW_MS } from './constants.js';
import { learn, type AgentSession } from './session.js';
import { currentBranch, resolveTaskRef } from './task-ref.js';

const BRANCH_CACHE_TTL_MS = 60_000;

/** The app has started an agent, mostly for a task. */
export interface LaunchHint {
  cli: string;
  cwd: string;
  taskRef?: string | undefined;
  spinoffRef?: string | null | undefined;
  /** The agent's process. */
  pid?: number | undefined;
  /** The session that it goes on with, by the tool's own id. */
  resumes?: string | undefined;
  /** Missing: now. */
  at?: number;
}

interface Launch extends LaunchHint {
  at: number;
  /** Its process tells by hooks in which sessions it is, so no session is given to it by a guess. */
  reports?: boolean;
}

/** For comparing folders, never for what is uploaded. Tools report theirs with its links resolved. */
export function normalizeDir(folder: string): string {
  const path = realPath(resolve(folder)).replace(/[/\\]+$/, '');
  return process.platform === 'win32' ? path.toLowerCase() : path;
}

/** The project of the deepest linked folder that holds this one. */
function projectRefFor(cwd: string, projectFolders: Record<string, string>): string | undefined {
  const path = normalizeDir(cwd) + sep;
  return Object.entries(projectFolders)
    .filter(([, folder]) => folder)
    .map(([project, folder]) => ({ project, folder: normalizeDir(folder) }))
    .filter(({ folder }) => path.startsWith(folder + sep) || path.startsWith(worktreesFolder(folder) + sep))
    .sort((a, b) => b.folder.length - a.folder.length)[0]?.project;
}

export function createLinks({
  now,
  sessions,
  projectFolders,
}: {
  now: () => number;
  sessions: ReadonlyMap<string, AgentSession>;
  projectFolders: () => Record<string, string>;
}) {
  const branchOf = remembered(BRANCH_CACHE_TTL_MS, currentBranch, now);
  const ownersOf = remembered(BRANCH_CACHE_TTL_MS, branchOwners, now);
  const hints: Launch[] = [];

  const isOwn = ({ resumes, pid }: Launch, { externalId, agentPid }: AgentSession) => resumes === externalId || pid === agentPid;

  function fittingHints(session: AgentSession): Launch[] {
    const { cli, cwd, parentUuid, startedAt } = session;
    if (parentUuid || !cwd || startedAt === null) return [];
    const beganThere = (hint: Launch) =>
      startedAt >= hint.at - LAUNCH_HINT_SKEW_MS &&
      startedAt <= hint.at + LAUNCH_HINT_WINDOW_MS &&
      hint.cwd === normalizeDir(cwd); // last, as it asks the disk
    return hints.filter(hint => hint.cli === cli && (isOwn(hint, session) || beganThere(hint)));
  }

  /** The start from which a session comes: its own or that of its process, else the last one before it. */
  function launchOf(session: AgentSession): Launch | undefined {
    const fitting = fittingHints(session);
    const others = fitting.filter(({ reports }) => !reports);
    return fitting.findLast(hint => isOwn(hint, session)) ?? others.findLast(({ at }) => at <= session.startedAt!) ?? others[0];
  }

  const parentOf = ({ parentUuid }: AgentSession) =>
    parentUuid ? [...sessions.values()].find(({ uuid }) => uuid === parentUuid) : undefined;

  return {
    hint(launch: LaunchHint): void {
      hints.push({ at: now(), ...launch, cwd: normalizeDir(launch.cwd) });
    },

    wasLaunched: (session: AgentSession): boolean => fittingHints(session).length > 0,

    /**
     * The task for which the app has started a session is certain. Otherwise a marker or a branch may replace an earlier task, and
     * nothing ever clears one.
     */
    async linkTask(session: AgentSession): Promise<void> {
      const launch = launchOf(session);
      const parent = parentOf(session);
      if (launch || parent?.isInApp) learn(session, { isInApp: true });
      // Hooks know better: they also tell when the process goes on with another session.
      if (!session.hookDriven) learn(session, { agentPid: launch?.pid });
      else if (launch) launch.reports = true;
      if (!session.launchedFor) learn(session, { launchedFor: launch?.taskRef ?? parent?.launchedFor });
      if (!session.spinoffRef) learn(session, { spinoffRef: launch?.spinoffRef });

      // What is checked out today says nothing of a session that ended yesterday.
      const isActive = now() - (session.lastEventAt ?? 0) < IDLE_AFTER_MS;
      if (!session.branch && session.cwd && isActive) {
        const branch = await branchOf(session.cwd);
        if (!session.branch) learn(session, { branch }); // or its transcript has named one meanwhile
      }
      const named = session.launchedFor ?? (await resolveTaskRef(session.cwd, session.branch, ownersOf));
      learn(session, { taskRef: named ?? session.taskRef ?? parent?.taskRef });
      if (!session.taskRef && session.cwd) learn(session, { projectRef: projectRefFor(session.cwd, projectFolders()) });
    },
  };
}
