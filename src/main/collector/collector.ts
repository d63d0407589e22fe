// Agent session tracking as the rest of the app sees it. It runs while the user is signed in and has it turned on.
import { join } from 'node:path';
import { AGENTS } from '../../contract/agent-tools.js';
import type { LocalSessionList } from '../../contract/agents.js';
import { realPath } from '../../system/real-path.js';
import { TOKEN_FILE } from './constants.js';
import { clearToken } from './device-token.js';
import { allSources } from './sources/all-sources.js';
import type { Machine } from './sources/source.js';
import { startTrackingRun, type RunOptions, type TrackingRun } from './tracking-run.js';
import { lastReply } from './transcript-text.js';

export interface CollectorOptions extends Omit<RunOptions, 'serverOrigin' | 'sources' | 'ignoreDirs'> {
  machine: Machine;
  /** Where the Home chat's agents run. Their sessions are never tracked. */
  chatFolder: () => string;
}

export type Collector = ReturnType<typeof createCollector>;

export function createCollector({ machine, chatFolder, ...runOptions }: CollectorOptions) {
  const sources = allSources(machine);
  let run: TrackingRun | null = null;
  let lastOrigin: string | null = null;

  function stop(): void {
    run?.stop();
    run = null;
  }

  return {
    start(serverOrigin: string): void {
      if (run?.serverOrigin === serverOrigin) return;
      stop();
      lastOrigin = serverOrigin;
      const chat = chatFolder();
      // Tools report their folder with its links resolved.
      run = startTrackingRun({ ...runOptions, serverOrigin, sources, ignoreDirs: [chat, realPath(chat)] });
    },
    stop,
    /** Deletes the stored device token. A run under way keeps its own. */
    forgetToken: (): void => clearToken(join(runOptions.dataDir, TOKEN_FILE)),

    /** `claudeSettings` is the file that makes a launched Claude Code report its status at once. */
    status: () => ({ running: run !== null, serverOrigin: lastOrigin, claudeSettings: run?.claudeSettings() ?? null }),

    deviceToken: async (): Promise<string | null> => run?.deviceToken() ?? null,

    /** The app has started an agent for a task, so the session that begins in this folder belongs to that task. */
    hintLaunch(toolId: string, cwd: string, taskRef: string, spinoffRef?: string | null): void {
      const agent = AGENTS.find(({ id, startIsHinted }) => id === toolId && startIsHinted);
      if (!agent || !cwd || !taskRef) return;
      run?.engine.hint({ cli: agent.sessionName ?? agent.id, cwd: realPath(cwd), taskRef, spinoffRef });
    },

    listSessions: (): LocalSessionList => ({ tracking: run !== null, sessions: run?.engine.list() ?? [] }),

    async lastAgentMessage(uuid: string): Promise<string | null> {
      const file = [...(run?.engine.sessions.values() ?? [])].find(session => session.uuid === uuid)?.files.at(-1);
      return file ? lastReply(file) : null;
    },
  };
}
