// Converts a request of the page to a program, a folder and an environment. The page names a tool, never a command line.
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { DEFAULT_SHELL_ID, type TerminalRequest } from '../../contract/terminal.js';
import { numberOf, recordOf, textOf } from '../../contract/values.js';
import { isFolder } from '../../system/is-folder.js';
import type { Agents } from '../agents/agents.js';
import { toolEnv, type Environment } from '../agents/child-env.js';
import type { LaunchSpec } from '../agents/launch.js';
import { toolsetFor } from '../bridge-tools/agent-settings.js';
import { TERMINAL_VARIABLE, type BridgeInfo } from '../bridge/info.js';
import type { Settings } from '../settings.js';

export interface TerminalStart extends LaunchSpec {
  cwd: string;
  /** The whole environment. It contains the bridge's token, so it must never be logged. */
  env: Environment;
}

/** Checks all fields except the size. */
export function readTerminalRequest(sent: TerminalRequest): TerminalRequest {
  const text = (value: unknown) => textOf(value) || undefined;
  const { id, fork } = recordOf(sent.resume);
  return {
    toolId: textOf(sent.toolId),
    cwd: text(sent.cwd),
    prompt: text(sent.prompt),
    session: text(sent.session),
    taskUniqId: text(sent.taskUniqId),
    taskId: numberOf(sent.taskId) ?? undefined,
    resume: id ? { id: String(id), fork: Boolean(fork) } : undefined,
    model: text(sent.model),
    spinoffRef: text(sent.spinoffRef),
    autoApprove: Boolean(sent.autoApprove),
    unasked: Boolean(sent.unasked),
    account: text(sent.account),
    cols: sent.cols,
    rows: sent.rows,
  };
}

const bridgeVariables = ({ apiUrl, mcpUrl, token }: BridgeInfo, { taskId, taskUniqId }: TerminalRequest): Environment => ({
  QUORVEL_API_URL: apiUrl,
  QUORVEL_MCP_URL: mcpUrl,
  QUORVEL_API_TOKEN: token,
  [TERMINAL_VARIABLE]: randomUUID(),
  ...(taskId && { QUORVEL_TASK_ID: String(taskId) }),
  ...(taskUniqId && { QUORVEL_TASK_UNIQ_ID: taskUniqId }),
});

/** If the app was started in one of its own terminals, it has inherited the variables for that terminal's bridge and task. */
const withoutBridgeVariables = (env: NodeJS.ProcessEnv) =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !/^QUORVEL_(API|MCP|TASK)_/.test(name)));

export interface StartOptions {
  agents: Pick<Agents, 'catalogueWith' | 'resolveLaunch' | 'accountEnv' | 'defaultCwd' | 'env' | 'shellEnv'>;
  settings: Pick<Settings, 'get'>;
  bridgeInfo: () => BridgeInfo | undefined;
  /** The file with the hooks by which Claude Code reports its status; null while nothing would receive the reports. */
  claudeSettings: () => string | null;
}

async function toolIdFor(asked: string, agents: StartOptions['agents']): Promise<string> {
  if (asked !== DEFAULT_SHELL_ID || process.platform === 'win32') return asked;
  return (await agents.catalogueWith('shell')).shells.find(shell => shell.installed)?.id ?? asked;
}

/** Fails with a sentence for the user. */
export async function prepareStart(request: TerminalRequest, options: StartOptions): Promise<TerminalStart> {
  const { agents, settings, bridgeInfo, claudeSettings } = options;
  const { prompt, session, resume, model, autoApprove, unasked } = request;
  const toolset = toolsetFor({ ...request, spinoff: request.spinoffRef }, settings.get('agentQuorvelTools'));
  const bridge = toolset === 'off' ? undefined : bridgeInfo();
  const folder = request.cwd && isAbsolute(request.cwd) ? request.cwd : agents.defaultCwd();
  const toolId = await toolIdFor(request.toolId, agents);
  const wanted = {
    prompt,
    session,
    bridge,
    toolset,
    resume,
    model,
    cwd: folder,
    autoApprove,
    unasked,
    claudeSettings: claudeSettings(),
  };
  const launch = await agents.resolveLaunch(toolId, wanted);
  // All other tools have failed by now if their folder is missing.
  const cwd = isFolder(folder) ? folder : agents.defaultCwd();
  // A shell gets any agent's account, for an agent that the user may start there.
  const account = agents.accountEnv(launch.kind === 'shell' ? null : toolId, request.account);
  if (!bridge && launch.kind !== 'shell' && toolset !== 'off')
    throw new Error('The Quorvel bridge is not running yet, so the agent would have no Quorvel tools. Try again in a moment.');
  const added = { ...(bridge && bridgeVariables(bridge, request)), ...account, COLORTERM: 'truecolor', TERM_PROGRAM: 'Quorvel' };
  const inherited = withoutBridgeVariables(launch.kind === 'shell' ? agents.shellEnv : agents.env);
  return { ...launch, cwd, env: toolEnv(launch.file, added, inherited) };
}
