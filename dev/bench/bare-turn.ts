// Runs one chat turn of an agent tool without the app, up to its first text.
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { killTree, spawnTree } from '../../src/system/process-tree.js';
import type { Environment, ToolId } from '../agents/tools.js';

export interface BareTurn {
  env: Environment;
  cwd: string;
  prompt: string;
  /** The scripted model's answer to the prompt. */
  reply: string;
  /** The file from which Claude Code reads the bridge's address. Every tool connects there, to load as much as in the app. */
  mcpConfig: string;
}

interface McpConfig {
  mcpServers: { quorvel: { url: string; headers: { Authorization: string } } };
}

/** A tool's answer to a call of the Agent Client Protocol. */
interface Answer {
  id?: string;
  result?: { sessionId?: string };
}

const TURN_LIMIT_MS = 90_000;

const ENV = {
  ENABLE_TOOL_SEARCH: 'auto:1',
  GEMINI_CLI_TRUST_WORKSPACE: 'true', // otherwise it starts no MCP server, without any message
  QWEN_CODE_LEGACY_MCP_BLOCKING: '1', // otherwise the turn may begin before the bridge's tools are known
};

function argsOf(tool: ToolId, mcpConfig: string, bridgeUrl: string): string[] {
  if (tool === 'claude') {
    const output = ['--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
    return ['-p', ...output, '--mcp-config', mcpConfig, '--strict-mcp-config'];
  }
  if (tool === 'codex') {
    const settings = [
      `mcp_servers.quorvel.url="${bridgeUrl}"`,
      'mcp_servers.quorvel.bearer_token_env_var="QUORVEL_API_TOKEN"',
      'mcp_servers.quorvel.required=true', // otherwise the turn may begin before the bridge's tools are known
    ];
    return ['exec', '--json', '--skip-git-repo-check', ...settings.flatMap(setting => ['-c', setting])];
  }
  return tool === 'opencode' ? ['acp'] : ['--experimental-acp'];
}

/** Returns the milliseconds from the start of the tool to its first text. */
export async function timeBareTurn(tool: ToolId, { env, cwd, prompt, reply, mcpConfig }: BareTurn): Promise<number> {
  const { quorvel } = (JSON.parse(await readFile(mcpConfig, 'utf8')) as McpConfig).mcpServers;
  const url = `${quorvel.url}?tools=lean`;
  const { Authorization } = quorvel.headers;
  const token = Authorization.replace('Bearer ', '');

  const started = performance.now();
  const child = spawnTree(tool, argsOf(tool, mcpConfig, url), { cwd, env: { ...ENV, ...env, QUORVEL_API_TOKEN: token } });
  const ended = once(child, 'exit');
  const limit = setTimeout(killTree, TURN_LIMIT_MS, child);
  let output = '';
  child.stderr.on('data', text => (output += text));

  /** The method is also the call's id, which comes back in the answer. */
  const call = (method: string, params: object) =>
    child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: method, method, params })}\n`);
  if (tool === 'claude' || tool === 'codex') child.stdin.end(prompt);
  else call('initialize', { protocolVersion: 1 });
  try {
    for await (const line of createInterface(child.stdout)) {
      if (line.includes(reply)) return performance.now() - started;
      output += line;
      const { id, result } = (line.startsWith('{') ? JSON.parse(line) : {}) as Answer;
      if (id === 'initialize') {
        const headers = [{ name: 'Authorization', value: Authorization }];
        call('session/new', { cwd, mcpServers: [{ type: 'http', name: 'quorvel', url, headers }] });
      }
      if (id === 'session/new')
        call('session/prompt', { sessionId: result?.sessionId, prompt: [{ type: 'text', text: prompt }] });
    }
    throw new Error(`The turn had no text.\n${output.slice(-2000)}`);
  } finally {
    clearTimeout(limit);
    killTree(child);
    await ended;
  }
}
