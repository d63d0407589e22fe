// How each agent is started, so that it has only what a chat allows and asks before it uses it, whatever the user's own settings
// say. Where an agent takes a list of what it may have, it gets that: each new version brings further tools that act.
import type { AcpCli } from '../../../contract/chat.js';
import type { Environment } from '../../agents/child-env.js';
import { BRIDGE_NAME } from './permissions.js';
import { qwenDefaultsFile, qwenSettings } from './qwen-settings.js';

export interface AgentStart {
  codeFolder: string | null;
  /** Writes a file of rules and answers its path. */
  policyFile(name: string, content: string): string;
  /** What agent tools get. */
  appEnv: NodeJS.ProcessEnv;
}

interface AcpAgent {
  args(start: AgentStart): string[];
  env(start: AgentStart): Environment;
  /** The mode that each session is switched to. */
  mode?: string;
  /** A command can name an agent, programs and files of its own, which then come unasked. So the chat uses none. */
  hasLooseCommands?: true;
  /** It reads attached images itself. With their data in its input, it breaks off while the machine is busy. */
  takesLinks?: true;
  /** The command with which the user signs in. */
  login: string;
}

const OPENCODE_AGENT = 'quorvel-chat';

/** The last rule that fits holds. The user's own rules reach every other agent, so the chat brings one of its own. */
const OPENCODE_PERMISSIONS = {
  '*': 'deny',
  read: 'ask',
  grep: 'ask',
  glob: 'ask',
  list: 'ask',
  webfetch: 'ask',
  [`${BRIDGE_NAME}_*`]: 'ask',
  // The code lies outside the chat folder. Its request for that folder names no tool, so the reading tools ask in its place.
  external_directory: 'allow',
  todowrite: 'allow',
  skill: 'allow',
};

const OPENCODE_CONFIG = {
  default_agent: OPENCODE_AGENT,
  agent: { [OPENCODE_AGENT]: { mode: 'primary', permission: OPENCODE_PERMISSIONS } },
  experimental: { continue_loop_on_deny: true }, // else a refusal ends the reply in the middle
};

/** The rule with the highest priority holds, and what it denies is not even offered to the model. */
const GEMINI_POLICY = `[[rule]]
toolName = "*"
decision = "deny"
priority = 1

[[rule]]
toolName = ["update_topic", "write_todos"]
decision = "allow"
priority = 2

[[rule]]
toolName = ["read_file", "read_many_files", "list_directory", "glob", "grep_search", "web_fetch", "google_web_search"]
decision = "ask_user"
priority = 2

[[rule]]
mcpName = "*"
toolName = "*"
decision = "ask_user"
priority = 2
`;

const QWEN_TOOLS = ['read_file', 'list_directory', 'glob', 'grep_search', 'web_fetch', 'web_search', 'todo_write'];
/** These it offers beside any list. */
const QWEN_EXCLUDED_TOOLS = [
  ['agent', 'list_agents', 'send_message', 'task_stop', 'workflow'],
  ['ask_user_question', 'enter_plan_mode', 'exit_plan_mode', 'enter_worktree', 'exit_worktree'],
  ['get_goal', 'update_goal', 'propose_goal', 'artifact', 'record_artifact', 'report_findings', 'image_gen'],
].flat();

const ASKING_MODE = ['--experimental-acp', '--approval-mode', 'default', '--allowed-mcp-server-names', BRIDGE_NAME];

export const ACP_AGENTS: Record<AcpCli, AcpAgent> = {
  opencode: {
    args: () => ['acp'],
    env: () => ({ OPENCODE_CONFIG_CONTENT: JSON.stringify(OPENCODE_CONFIG) }),
    mode: OPENCODE_AGENT, // a session from before goes on with the agent that it began with
    hasLooseCommands: true,
    takesLinks: true,
    login: 'opencode auth login',
  },
  gemini: {
    args: ({ codeFolder, policyFile }) =>
      [
        ASKING_MODE,
        ['--admin-policy', policyFile('quorvel-chat-policy.toml', GEMINI_POLICY)],
        // It reads only in the folders that it is given, and would split a path with a comma into two others.
        codeFolder && !codeFolder.includes(',') ? ['--include-directories', codeFolder] : [],
      ].flat(),
    env: () => ({ GEMINI_CLI_TRUST_WORKSPACE: 'true' }), // else it starts no MCP server, and does not say so
    login: 'gemini',
  },
  qwen: {
    args: () => [...ASKING_MODE, '--core-tools', ...QWEN_TOOLS, '--exclude-tools', ...QWEN_EXCLUDED_TOOLS],
    env: ({ policyFile, appEnv }) => ({
      QWEN_CODE_LEGACY_MCP_BLOCKING: '1', // else the turn may begin before the bridge's tools are known
      QWEN_CODE_SYSTEM_SETTINGS_PATH: policyFile('qwen-settings.json', qwenSettings(appEnv)),
      QWEN_CODE_SYSTEM_DEFAULTS_PATH: qwenDefaultsFile(appEnv),
    }),
    login: 'qwen',
  },
};
