// Links a session to its task, or else to a project, and to the spin-off for which it was started.
import { resolve, sep } from 'node:path';
import { realPath } from '../../system/real-path.js';
import { remembered } from '../../system/remembered.js';
import { branchOwners } from '../git/task/branch-owner.js';
import { worktreesFolder } from '../git/worktrees.js';
import { IDLE_AFTER_MS, LAUNCH_HINT_SKEW_MS, LAUNCH_HINT_WINDOW_MS } from './constants.js';
import { learn, type AgentSession } from './session.js';
import { currentBranch, resolveTaskRef } from './task-ref.js';

const BRANCH_CACHE_TTL_MS = 60_000;

/** A start of an agent by the app, usually for a task. */
export interface LaunchHint {
  cli: string;
  cwd: string;
  taskRef?: string | undefined;
  spinoffRef?: string | null | undefined;
  /** The id of the agent's process. */
  pid?: number | undefined;
  /** The session that it continues, by the tool's own id. */
  resumes?: string | undefined;
  /** The default is now. */
  at?: number;
}

interface Launch extends LaunchHint {
  at: number;
  /** The process reports by hooks in which session it is, so it is never matched by a guess. */
  reports?: boolean;
}

/** The form in which folders are compared, but never uploaded. Tools report their folder with its links resolved. */
export function normalizeDir(folder: string): string {
  const path = realPath(resolve(folder)).replace(/[/\\]+$/, '');
  return process.platform === 'win32' ? path.toLowerCase() : path;
}

/** The project of the innermost linked folder that contains this one. */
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
      hint.cwd === normalizeDir(cwd); // checked last, since it reads the disk
    return hints.filter(hint => hint.cli === cli && (isOwn(hint, session) || beganThere(hint)));
  }

  /** The start to which a session belongs: one with its id or process, else the last one before the session began. */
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
     * If the app has started the session for a task, that task is certain. Otherwise a marker or a branch may replace an earlier
     * task. A task is never removed.
     */
    async linkTask(session: AgentSession): Promise<void> {
      const launch = launchOf(session);
      const parent = parentOf(session);
      if (launch || parent?.isInApp) learn(session, { isInApp: true });
      // Hooks are more reliable, as they also report when the process continues another session.
      if (!session.hookDriven) learn(session, { agentPid: launch?.pid });
      else if (launch) launch.reports = true;
      if (!session.launchedFor) learn(session, { launchedFor: launch?.taskRef ?? parent?.launchedFor });
      if (!session.spinoffRef) learn(session, { spinoffRef: launch?.spinoffRef });

      // For a session that has ended, the branch that is checked out today says nothing.
      const isActive = now() - (session.lastEventAt ?? 0) < IDLE_AFTER_MS;
      if (!session.branch && session.cwd && isActive) {
        const branch = await branchOf(session.cwd);
        if (!session.branch) learn(session, { branch }); // meanwhile, the transcript may have named one
      }
      const named = session.launchedFor ?? (await resolveTaskRef(session.cwd, session.branch, ownersOf));
      learn(session, { taskRef: named ?? session.taskRef ?? parent?.taskRef });
      if (!session.taskRef && session.cwd) learn(session, { projectRef: projectRefFor(session.cwd, projectFolders()) });
    },
  };
}
