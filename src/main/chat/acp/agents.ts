// How each agent is started so that it has only what a chat allows, and asks before it uses it, whatever the user's own settings
// say. Where possible, the allowed tools are listed, not the forbidden ones, since new versions bring further tools.
import type { AcpCli } from '../../../contract/chat.js';
import type { Environment } from '../../agents/child-env.js';
import { BRIDGE_NAME } from './permissions.js';
import { qwenDefaultsFile, qwenSettings } from './qwen-settings.js';

export interface AgentStart {
  codeFolder: string | null;
  /** Writes a file of rules, and returns its path. */
  policyFile(name: string, content: string): string;
  /** The environment of agent tools. */
  appEnv: NodeJS.ProcessEnv;
}

interface AcpAgent {
  args(start: AgentStart): string[];
  env(start: AgentStart): Environment;
  /** The mode to which each session is switched. */
  mode?: string;
  /** A command can name another agent, programs and files, which are then used without asking. So the chat offers none. */
  hasLooseCommands?: true;
  /** The agent reads attached images by itself. If their data were in its input, it would break off on a busy machine. */
  takesLinks?: true;
  /** The command by which the user signs in. */
  login: string;
}

const OPENCODE_AGENT = 'quorvel-chat';

/** The last matching rule counts. The user's own rules apply to every other agent, so the chat defines one of its own. */
const OPENCODE_PERMISSIONS = {
  '*': 'deny',
  read: 'ask',
  grep: 'ask',
  glob: 'ask',
  list: 'ask',
  webfetch: 'ask',
  [`${BRIDGE_NAME}_*`]: 'ask',
  // The code is outside the chat folder. The request for that folder does not name a tool, so each reading tool asks instead.
  external_directory: 'allow',
  todowrite: 'allow',
  skill: 'allow',
};

const OPENCODE_CONFIG = {
  default_agent: OPENCODE_AGENT,
  agent: { [OPENCODE_AGENT]: { mode: 'primary', permission: OPENCODE_PERMISSIONS } },
  experimental: { continue_loop_on_deny: true }, // otherwise a refusal ends the reply in the middle
};

/** The rule with the highest priority counts. The model is not even offered a denied tool. */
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
/** Qwen Code offers these tools in addition to any list. */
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
    mode: OPENCODE_AGENT, // an older session may still use another agent
    hasLooseCommands: true,
    takesLinks: true,
    login: 'opencode auth login',
  },
  gemini: {
    args: ({ codeFolder, policyFile }) =>
      [
        ASKING_MODE,
        ['--admin-policy', policyFile('quorvel-chat-policy.toml', GEMINI_POLICY)],
        // Gemini CLI reads only in the given folders. It would split a path with a comma into two.
        codeFolder && !codeFolder.includes(',') ? ['--include-directories', codeFolder] : [],
      ].flat(),
    env: () => ({ GEMINI_CLI_TRUST_WORKSPACE: 'true' }), // without this, it silently starts no MCP server
    login: 'gemini',
  },
  qwen: {
    args: () => [...ASKING_MODE, '--core-tools', ...QWEN_TOOLS, '--exclude-tools', ...QWEN_EXCLUDED_TOOLS],
    env: ({ policyFile, appEnv }) => ({
      QWEN_CODE_LEGACY_MCP_BLOCKING: '1', // otherwise the turn may begin before the bridge's tools are loaded
      QWEN_CODE_SYSTEM_SETTINGS_PATH: policyFile('qwen-settings.json', qwenSettings(appEnv)),
      QWEN_CODE_SYSTEM_DEFAULTS_PATH: qwenDefaultsFile(appEnv),
    }),
    login: 'qwen',
  },
};
