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
  /** Tells the user what the agent will be missing. */
  notice?: string | undefined;
}

export interface LaunchOptions {
  prompt?: string | undefined;
  /** The session to open in a workspace tool that runs in a terminal. */
  session?: string | undefined;
  /** Codex and OpenCode read its token from QUORVEL_API_TOKEN, which the caller has to set. */
  bridge?: BridgeInfo | undefined;
  /** The tools of the bridge that the agent gets; without this, all of them. */
  toolset?: AgentToolset | undefined;
  /** One of the agent's own sessions to reopen. With `fork`, the agent continues a copy of it. */
  resume?: { id: string; fork: boolean } | undefined;
  model?: string | undefined;
  /** The default is the user's home folder. */
  cwd?: string | undefined;
  autoApprove?: boolean | undefined;
  /** The agent starts without the user's request, so nobody may be there to read a notice. */
  unasked?: boolean | undefined;
  /** The file with the hooks by which Claude Code reports its status. */
  claudeSettings?: string | null | undefined;
}

/**
 * This setting changes nothing, but any `-c` keeps Codex from using its daemon. There, its work would continue after the terminal
 * has closed, and in the environment of the first terminal that started it.
 */
const CODEX_WITHOUT_DAEMON = ['-c', 'sandbox_workspace_write={}'];

/** Other users of the computer can read all command lines. So a prompt that is long enough to reveal anything goes into a file. */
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
    // Without "required", the first turn may begin before Codex has loaded the bridge's tools.
    const wiring = [
      `url=${mcpUrlOf(bridge, toolset)}`,
      'bearer_token_env_var=QUORVEL_API_TOKEN',
      `env_http_headers={"${TERMINAL_HEADER}"="${TERMINAL_VARIABLE}"}`,
      'required=true',
    ];
    return [...wiring.flatMap(setting => ['-c', `mcp_servers.quorvel.${setting}`]), ...prompt];
  }
  if (agent.mcp !== 'claude' || !bridge) return prompt;
  // The prompt comes first, since --mcp-config takes all values that follow it.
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

/** Otherwise the agent would start in another folder, and work on what is there. */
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
    // All checks that may refuse the start come before any file is written.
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
    /** Fails with a sentence for the user. May write a brief and OpenCode's configuration into `cwd`. */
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

    /** Why no agent can start in the folder, or null. Asked before the start, so that none is recorded that never began. */
    async agentStartProblem(folder: string, commit?: string): Promise<string | null> {
      try {
        assertAgentFolder(folder);
      } catch (error) {
        return sentenceOf(error);
      }
      return commit ? commitProblem(folder, commit) : null;
    },

    async whyAskFirst(folder: string, unaskedTool?: string): Promise<string | null> {
      if (unaskedTool) installedPath(await findAgent(unaskedTool)); // otherwise only the agent's own tab would show that it could not start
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
