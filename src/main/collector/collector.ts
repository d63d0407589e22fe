// Tracks the sessions of agents while the user is signed in and has tracking turned on.
import { join } from 'node:path';
import type { AgentAccount } from '../../contract/accounts.js';
import { AGENTS, agentOf, type KnownAgent } from '../../contract/agent-tools.js';
import type { LocalSessionList } from '../../contract/agents.js';
import { isInside } from '../../system/inside.js';
import { TOKEN_FILE } from './constants.js';
import { clearToken } from './device-token.js';
import type { LaunchHint } from './links.js';
import { allSources } from './sources/all-sources.js';
import type { Machine } from './sources/source.js';
import { startTrackingRun, type RunOptions, type TrackingRun } from './tracking-run.js';
import { sessionKey } from './state-file.js';
import { lastReply } from './transcript-text.js';

export interface CollectorOptions extends Omit<RunOptions, 'serverOrigin' | 'sources' | 'ignoreDirs' | 'accountFolders'> {
  machine: Machine;
  /** The user's further logins of the tools. */
  listAccounts: () => Pick<AgentAccount, 'id' | 'kind' | 'dir'>[];
  /** The folder of the Home chat's agents. Their sessions are never tracked. */
  chatFolder: () => string;
}

const sessionNameOf = ({ sessionName, id }: KnownAgent): string => sessionName ?? id;

export type Collector = ReturnType<typeof createCollector>;

export function createCollector({ machine, listAccounts, chatFolder, ...runOptions }: CollectorOptions) {
  const sources = allSources(machine);
  let run: TrackingRun | null = null;
  let lastOrigin: string | null = null;
  /** Includes starts from before tracking was turned on: a click on one of those sessions must not start a second agent in it. */
  const launches: LaunchHint[] = [];

  const accountFolders = (cli: string): string[] =>
    listAccounts()
      .filter(({ kind }) => sessionNameOf(agentOf(kind)) === cli)
      .map(({ dir }) => dir);

  function stop(): void {
    run?.stop();
    run = null;
  }

  return {
    start(serverOrigin: string): void {
      if (run?.serverOrigin === serverOrigin) return;
      stop();
      lastOrigin = serverOrigin;
      run = startTrackingRun({ ...runOptions, serverOrigin, sources, accountFolders, ignoreDirs: [chatFolder()] });
      for (const launch of launches) run.engine.hint(launch);
    },
    stop,
    /** Deletes the stored device token. A running collector keeps its own. */
    forgetToken: (): void => clearToken(join(runOptions.dataDir, TOKEN_FILE)),

    /** `claudeSettings` is the file that makes Claude Code report its status at once. */
    status: () => ({ running: run !== null, serverOrigin: lastOrigin, claudeSettings: run?.claudeSettings() ?? null }),

    deviceToken: async (): Promise<string | null> => run?.deviceToken() ?? null,

    /** Call this for an agent that the app has started. The session that begins in this folder then belongs to the app and the task. */
    hintLaunch(toolId: string, cwd: string, taskRef?: string, spinoffRef?: string | null, pid?: number, resumes?: string): void {
      const agent = AGENTS.find(({ id }) => id === toolId);
      if (!agent || !cwd) return;
      const launch = { cli: sessionNameOf(agent), cwd, taskRef, spinoffRef, pid, resumes, at: Date.now() };
      launches.push(launch);
      run?.engine.hint(launch);
    },

    listSessions: (): LocalSessionList => ({ tracking: run !== null, sessions: run?.engine.list() ?? [] }),

    /** The account whose folder contains the session, unless it is the tool's default one, and the task for which the app started it. */
    startOf(toolId: string, sessionId: string): { account?: string | undefined; taskUniqId?: string | undefined } {
      const agent = AGENTS.find(({ id }) => id === toolId);
      const session = agent && run?.engine.sessions.get(sessionKey(sessionNameOf(agent), sessionId));
      if (!session) return {};
      const holdsIt = ({ kind, dir }: Pick<AgentAccount, 'kind' | 'dir'>) =>
        kind === toolId && session.files.some(file => isInside(file, dir));
      return { account: listAccounts().find(holdsIt)?.id, taskUniqId: session.launchedFor ?? undefined };
    },

    async lastAgentMessage(uuid: string): Promise<string | null> {
      const file = [...(run?.engine.sessions.values() ?? [])].find(session => session.uuid === uuid)?.files.at(-1);
      return file ? lastReply(file) : null;
    },
  };
}
