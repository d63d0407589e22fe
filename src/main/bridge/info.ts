// How agents reach the bridge: its addresses, and the four configuration files for Claude Code.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { writeWhole } from '../../system/write-file.js';

export const HOST = '127.0.0.1';

/** Marks the agents of the Home chat. */
export const ORIGIN_HEADER = 'x-quorvel-origin';
export const CHAT_ORIGIN = 'chat';
/** A caller that sends this header may only read. */
export const ACCESS_HEADER = 'x-quorvel-access';
export const READ_ACCESS = 'read';
/** Identifies the agents of one terminal. Each of the app's terminals has its own value in this variable. */
export const TERMINAL_HEADER = 'x-quorvel-terminal';
export const TERMINAL_VARIABLE = 'QUORVEL_API_TERMINAL';
/** With this header, a result that is not a JSON object is wrapped in one. Gemini CLI fails if the result of a call is a list. */
export const RESULTS_HEADER = 'x-quorvel-results';
export const STRUCTURED_RESULTS = 'structured';

/** Which tools a connection lists; without this, all of them. */
export const TOOLSET_PARAM = 'tools';
export const LEAN_TOOLSET = 'lean';
export const MIN_TOOLSET = 'min';

export interface BridgeInfo {
  mcpUrl: string;
  leanMcpUrl: string;
  minMcpUrl: string;
  apiUrl: string;
  /** New in each run of the app. Never logged, never on a command line, never given to the page. */
  token: string;
  claudeConfig: string;
  claudeMinConfig: string;
  chatConfig: string;
  chatReadConfig: string;
  originHeader: string;
  chatOrigin: string;
  accessHeader: string;
  readAccess: string;
}

export function infoOf(options: { port: number; token: string; userData: string }): BridgeInfo {
  const address = `http://${HOST}:${options.port}`;
  const config = (name: string) => join(options.userData, 'mcp', name);
  return {
    mcpUrl: `${address}/mcp`,
    leanMcpUrl: `${address}/mcp?${TOOLSET_PARAM}=${LEAN_TOOLSET}`,
    minMcpUrl: `${address}/mcp?${TOOLSET_PARAM}=${MIN_TOOLSET}`,
    apiUrl: `${address}/api`,
    token: options.token,
    claudeConfig: config('quorvel-claude.json'),
    claudeMinConfig: config('quorvel-claude-min.json'),
    chatConfig: config('quorvel-chat.json'),
    chatReadConfig: config('quorvel-chat-read.json'),
    originHeader: ORIGIN_HEADER,
    chatOrigin: CHAT_ORIGIN,
    accessHeader: ACCESS_HEADER,
    readAccess: READ_ACCESS,
  };
}

/** The configuration files contain the token, so only the user may read them. */
export function writeClaudeConfigs(info: BridgeInfo, userData: string): void {
  const chat = { [ORIGIN_HEADER]: CHAT_ORIGIN };
  const terminal = { [TERMINAL_HEADER]: `\${${TERMINAL_VARIABLE}:-}` }; // Claude Code replaces the variable
  const files: [file: string, url: string, headers: Record<string, string>][] = [
    [info.claudeConfig, info.mcpUrl, terminal],
    [info.claudeMinConfig, info.minMcpUrl, terminal],
    [info.chatConfig, info.mcpUrl, chat],
    [info.chatReadConfig, info.mcpUrl, { ...chat, [ACCESS_HEADER]: READ_ACCESS }],
  ];
  mkdirSync(join(userData, 'mcp'), { recursive: true, mode: 0o700 });
  for (const [file, url, more] of files) {
    const quorvel = { type: 'http', url, headers: { Authorization: `Bearer ${info.token}`, ...more } };
    writeWhole(file, JSON.stringify({ mcpServers: { quorvel } }, null, 2));
  }
}
