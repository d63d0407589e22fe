// Asks Claude Code for its plan's usage. This uses the tool's own login, and no tokens, since it sends no prompt.
import { parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { readLines } from '../../../system/lines.js';
import { killTree, spawnTree } from '../../../system/process-tree.js';
import type { Environment } from '../child-env.js';

const CLAUDE_PROBE_TIMEOUT_MS = 20_000;
const CLAUDE_PROBE_MAX_OUTPUT = 4 * 1024 * 1024;
/**
 * Comes back in the answer, which tells it apart from the answer to `initialize`.
 */
const CLAUDE_USAGE_REQUEST_ID = 'quorvel-usage';

/** Switches off hooks, MCP servers and the saving of a session. */
const PROBE_ARGS = [
  ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
  ['--setting-sources', 'user', '--settings', '{"disableAllHooks":true}'],
  ['--strict-mcp-config', '--mcp-config', '{"mcpServers":{}}', '--no-session-persistence'],
].flat();

/**
 * The line break ends the message, since the input is read as one JSON value per line.
 */
const controlRequest = (id: string, subtype: string) =>
  `${JSON.stringify({ type: 'control_request', request_id: id, request: { subtype } })}\n`;

/**
 * Resolves with the content of the usage answer, and rejects on a timeout, an early end, too much
 * output or a reported error. Whichever comes first decides, and the process is killed in each
 * case.
 */
export async function probeClaude(path: string, options: { cwd: string; env: Environment }): Promise<Record<string, unknown>> {
  const child = spawnTree(path, PROBE_ARGS, options);
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      const fail = (sentence: string) => reject(new Error(sentence));
      timer = setTimeout(fail, CLAUDE_PROBE_TIMEOUT_MS, 'Claude Code did not report usage in time.');
      child.on('error', reject).on('close', () => fail('Claude Code closed before reporting usage.'));
      // Nobody reads the error output, but it has to be drained, or a full pipe could block the
      // process.
      child.stderr.resume();
      readLines(child.stdout, {
        maxChars: CLAUDE_PROBE_MAX_OUTPUT,
        onOverflow: () => fail('Claude Code sent an unexpected amount of output.'),
        onLine(line) {
          const message = parseRecord(line);
          const { request_id: id, subtype, response, error } = recordOf(message?.['response']);
          // Skips the answer to `initialize`, other message types and lines that are not JSON
          // records.
          if (message?.['type'] !== 'control_response' || id !== CLAUDE_USAGE_REQUEST_ID) return;
          if (subtype === 'success') resolve(recordOf(response));
          else fail(textOf(error) || 'Claude Code could not report usage.');
        },
      });
      // Both requests go out together, in this order. The input stays open until `finally`, so
      // that its end cannot stop the process before it answers.
      child.stdin.write(controlRequest('quorvel-init', 'initialize') + controlRequest(CLAUDE_USAGE_REQUEST_ID, 'get_usage'));
    });
  } finally {
    clearTimeout(timer);
    child.stdin.end();
    killTree(child);
  }
}
