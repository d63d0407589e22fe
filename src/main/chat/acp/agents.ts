// How each agent is started so that it asks before it acts, whatever the user's own settings allow.
import type { AcpCli } from '../../../contract/chat.js';
import type { Environment } from '../../agents/child-env.js';
import { BRIDGE_NAME } from './permissions.js';

interface AcpAgent {
  args(start: { codeFolder: string | null; geminiPolicyFile: () => string }): string[];
  env: Environment;
  /** The command with which the user signs in. */
  login: string;
}

const OPENCODE_PERMISSIONS = {
  edit: 'ask',
  bash: 'ask',
  read: 'ask',
  webfetch: 'ask',
  // The code lies outside the chat folder. Its request for that folder names no tool, so the reading tools ask in its place.
  external_directory: 'allow',
  grep: 'ask',
  glob: 'ask',
  list: 'ask',
  [`${BRIDGE_NAME}_*`]: 'ask',
};

const ASKING_MODE = ['--experimental-acp', '--approval-mode', 'default'];

export const ACP_AGENTS: Record<AcpCli, AcpAgent> = {
  opencode: {
    args: () => ['acp'],
    env: { OPENCODE_CONFIG_CONTENT: JSON.stringify({ permission: OPENCODE_PERMISSIONS }) },
    login: 'opencode auth login',
  },
  gemini: {
    args: ({ codeFolder, geminiPolicyFile }) =>
      [
        ASKING_MODE,
        ['--allowed-mcp-server-names', BRIDGE_NAME],
        ['--admin-policy', geminiPolicyFile()],
        // It reads only in the folders that it is given, and would split a path with a comma into two others.
        codeFolder && !codeFolder.includes(',') ? ['--include-directories', codeFolder] : [],
      ].flat(),
    env: { GEMINI_CLI_TRUST_WORKSPACE: 'true' }, // else it starts no MCP server, and does not say so
    login: 'gemini',
  },
  qwen: {
    args: () => ASKING_MODE,
    env: { QWEN_CODE_LEGACY_MCP_BLOCKING: '1' }, // else the turn may begin before the bridge's tools are known
    login: 'qwen',
  },
};
