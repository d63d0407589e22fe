// Decides which command line a terminal runs for a tool, and starts the workspace apps that have windows of their own.
import { AGENTS, type KnownAgent } from '../../contract/agent-tools.js';
import { sentenceOf } from '../../contract/channel.js';
import type { AgentToolset } from '../../contract/settings.js';
import { MODEL_PATTERN, RESUME_ID_PATTERN, type Tool } from '../../contract/tools.js';
import { commandOf, type Command } from '../../system/command.js';
import { isFolder } from '../../system/is-folder.js';
import { launch } from '../../system/run.js';
import { validAgentToolset } from '../bridge-tools/agent-settings.js';
import { TERMINAL_HEADER, TERMINAL_VARIABLE, type BridgeInfo } from '../bridge/info.js';
import { AGENT_FILES_DIR } from '../git/marker.js';
import { assertOwnFolder } from '../git/repository-files.js';
import { commitProblem } from '../git/commit-problem.js';
import { promptLine, taskAgentRules, withRules, type TaskRules } from './brief.js';
import { toolEnv } from './child-env.js';
import type { Detection } from './detection.js';
import { knownShells, knownWorkspaces } from './known-tools.js';
import type { OpenCodeConfigs } from './opencode-config.js';
import { rulesProblem, whyAskFirst } from './ask-first.js';

export interface LaunchSpec extends Command {
  name: string;
  kind: 'shell' | 'agent' | 'workspace';
  /** Tells the user what the agent has to do without. */
  notice?: string | undefined;
}

export interface LaunchOptions {
  prompt?: string | undefined;
  /** The session to open in a workspace tool that runs in a terminal. */
  session?: string | undefined;
  /** Codex and OpenCode read its token from QUORVEL_API_TOKEN, which the caller has to set. */
  bridge?: BridgeInfo | undefined;
  /** Which of the bridge's tools the agent gets; all of them when this is missing. */
  toolset?: AgentToolset | undefined;
  /** One of the agent's own sessions to reopen; with `fork`, as a new session. */
  resume?: { id: string; fork: boolean } | undefined;
  model?: string | undefined;
  /** The user's home folder when this is missing. */
  cwd?: string | undefined;
  autoApprove?: boolean | undefined;
  /** The agent starts by itself: the user is not there to read a notice. */
  unasked?: boolean | undefined;
  /** The file of hooks through which Claude Code reports its status. */
  claudeSettings?: string | null | undefined;
}

/**
 * This setting changes nothing, but any `-c` keeps Codex out of its daemon. There its work would go on after the terminal
 * has closed, with the environment of whichever terminal came first.
 */
const CODEX_WITHOUT_DAEMON = ['-c', 'sandbox_workspace_write={}'];

/** Other users of the computer can read all command lines, so a prompt that is long enough to tell of a task goes into a file. */
const COMMAND_LINE_MAX_CHARS = 200;

/** A prompt that begins with a hyphen must not be read as an option. */
function promptArgs({ promptArg, promptFlag }: KnownAgent, prompt: string): string[] {
  if (!prompt || !promptArg) return [];
  const looksLikeOption = prompt.startsWith('-');
  if (promptArg === 'positional') return [looksLikeOption ? ` ${prompt}` : prompt];
  return looksLikeOption ? [`${promptFlag}=${prompt}`] : [promptFlag!, prompt];
}

const mcpUrlOf = (bridge: BridgeInfo, toolset: AgentToolset) => (toolset === 'on_demand' ? bridge.minMcpUrl : bridge.leanMcpUrl);

function withMcpArgs(agent: KnownAgent, prompt: string[], bridge: BridgeInfo | undefined, toolset: AgentToolset): string[] {
  if (agent.mcp === 'codex') {
    if (!bridge) return [...CODEX_WITHOUT_DAEMON, ...prompt];
    // Without "required", its first turn may begin before it knows the bridge's tools.
    const wiring = [
      `url=${mcpUrlOf(bridge, toolset)}`,
      'bearer_token_env_var=QUORVEL_API_TOKEN',
      `env_http_headers={"${TERMINAL_HEADER}"="${TERMINAL_VARIABLE}"}`,
      'required=true',
    ];
    return [...wiring.flatMap(setting => ['-c', `mcp_servers.quorvel.${setting}`]), ...prompt];
  }
  if (agent.mcp !== 'claude' || !bridge) return prompt;
  // The prompt comes first, since --mcp-config takes several values.
  if (toolset === 'on_demand') return [...prompt, '--mcp-config', bridge.claudeMinConfig];
  return [...prompt, '--mcp-config', bridge.claudeConfig, '--strict-mcp-config'];
}

function resumeArgs(agent: KnownAgent, { id, fork }: { id: string; fork: boolean }): string[] {
  if (!RESUME_ID_PATTERN.test(id)) throw new Error('This session cannot be resumed: its id is not valid.');
  if (!agent.resume) throw new Error(`${agent.name} sessions cannot be resumed from here yet.`);
  if (fork && !agent.forks)
    throw new Error(`This ${agent.name} session is still running in another app. Stop it there, then resume it here.`);
  if (agent.resume === 'codex') return ['resume', id];
  return ['--resume', id, ...(fork ? ['--fork-session'] : [])];
}

export function installedPath({ name, path }: Tool): string {
  if (!path) throw new Error(`${name} is not installed.`);
  return path;
}

/** An agent that starts elsewhere would work on whatever lies there. */
function assertFolder(folder: string): void {
  if (!isFolder(folder)) throw new Error(`No agent can start in ${folder}, because this folder is not there.`);
}

function assertAgentFolder(folder: string): void {
  assertFolder(folder);
  assertOwnFolder(folder, AGENT_FILES_DIR);
}

export interface LauncherOptions
  extends Pick<OpenCodeConfigs, 'writeOpenCodeConfig'>, Pick<Detection, 'catalogueWith' | 'findAgent'> {
  env: NodeJS.ProcessEnv;
  home: string;
  now: () => number;
}

export function createLauncher({ catalogueWith, findAgent, writeOpenCodeConfig, env, home, now }: LauncherOptions) {
  async function agentStart(agent: KnownAgent, options: LaunchOptions): Promise<{ args: string[]; notice?: string }> {
    const { cwd = home, resume, autoApprove, claudeSettings, unasked } = options;
    // Whatever may refuse the start comes before any file is written.
    const reopening = resume ? resumeArgs(agent, resume) : [];
    assertAgentFolder(cwd);
    const asked = resume ? undefined : options.prompt;
    const rules: TaskRules = asked ? await taskAgentRules(cwd) : { text: '' };
    const refusal = unasked && rulesProblem(rules);
    if (refusal) throw new Error(refusal);

    const toolset = validAgentToolset(options.toolset) ?? 'full';
    const bridge = toolset === 'off' ? undefined : options.bridge;
    const model = options.model && MODEL_PATTERN.test(options.model) ? options.model : undefined;
    if (agent.mcp === 'opencode')
      await writeOpenCodeConfig(cwd, { model: agent.modelInConfig && model, mcpUrl: bridge && mcpUrlOf(bridge, toolset) });

    const prompt = asked ? await promptLine(withRules(asked, rules.text), cwd, now(), COMMAND_LINE_MAX_CHARS) : '';
    const { modelArg, autoArgs = [], taskArgs = [], rulesArgs = [] } = agent;
    const args = [
      model && modelArg ? [modelArg, model] : [],
      autoApprove ? autoArgs : [],
      withMcpArgs(agent, promptArgs(agent, prompt), bridge, toolset),
      prompt ? taskArgs : [],
      rules.text ? rulesArgs : [],
      agent.id === 'claude' && claudeSettings ? ['--settings', claudeSettings] : [],
      reopening,
    ].flat();
    return { args, ...(rules.refusal && { notice: `${agent.name} works without the repository's rules: ${rules.refusal}.` }) };
  }

  return {
    /** May write a brief and OpenCode's configuration into `cwd`. Fails with a sentence for the user. */
    async resolveLaunch(toolId: string, options: LaunchOptions = {}): Promise<LaunchSpec> {
      const { shells, agents, workspaces } = await catalogueWith(toolId);
      const isAsked = ({ id }: { id: string }) => id === toolId;

      const workspace = workspaces.find(isAsked);
      if (workspace?.mode === 'terminal') {
        if (options.cwd) assertFolder(options.cwd);
        const args = options.session ? ['--session', options.session.replace(/[^A-Za-z0-9_-]/g, '-')] : [];
        return { ...commandOf(installedPath(workspace), args), name: workspace.name, kind: 'workspace' };
      }
      const shell = shells.find(isAsked);
      if (shell)
        return { file: installedPath(shell), args: knownShells(env).find(isAsked)!.args, name: shell.name, kind: 'shell' };

      const agent = AGENTS.find(isAsked);
      if (!agent) throw new Error(`Unknown tool: ${toolId}`);
      const path = agents.find(isAsked)?.path;
      if (!path) throw new Error(`${agent.name} is not installed. Install it and try again.`);
      const { args, notice } = await agentStart(agent, options);
      return { ...commandOf(path, args), name: agent.name, kind: 'agent', notice };
    },

    agentPromptLine: (prompt: string, folder: string): Promise<string> => promptLine(prompt, folder, now()),

    /** Known before the start, so that nothing is recorded of an agent that never began. Null when one can start. */
    async agentStartProblem(folder: string, commit?: string): Promise<string | null> {
      try {
        assertAgentFolder(folder);
      } catch (error) {
        return sentenceOf(error);
      }
      return commit ? commitProblem(folder, commit) : null;
    },

    async whyAskFirst(folder: string, unaskedTool?: string): Promise<string | null> {
      if (unaskedTool) installedPath(await findAgent(unaskedTool)); // or a start would be reported of which only its tab knows better
      return whyAskFirst(folder, unaskedTool, { env, home });
    },

    async launchExternal(toolId: string, folder?: string): Promise<{ name: string }> {
      const tool = (await catalogueWith(toolId)).workspaces.find(({ id, mode }) => id === toolId && mode === 'external');
      if (!tool) throw new Error(`Unknown workspace app: ${toolId}`);
      const path = installedPath(tool);
      const { args = [] } = knownWorkspaces(env).find(({ id }) => id === toolId)!;
      const options = { cwd: folder && isFolder(folder) ? folder : home, wholeEnv: toolEnv(path, {}, env), showWindow: true };
      const started = await (path.endsWith('.app') ? launch('open', ['-a', path], options) : launch(path, args, options));
      if (!started) throw new Error(`${tool.name} could not be started.`);
      return { name: tool.name };
    },
  };
}
