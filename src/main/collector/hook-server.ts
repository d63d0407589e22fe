// Receives the events that Claude Code's hooks send, only from this machine, and only with the key of this run.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const LOOPBACK = '127.0.0.1';
const HOOK_PATH = '/hook';
export const KEY_HEADER = 'x-qv-hook-key';
/** The header with the id of the agent's process. */
export const AGENT_HEADER = 'x-qv-agent-pid';
const KEY_BYTES = 32;
const MAX_BODY_BYTES = 256 * 1024;

export interface HookServer {
  url: string;
  key: string;
  close(): void;
}

/**
 * Resolves once the server listens, since the port is unknown before. A request must pass the
 * path, key and size checks before onHook gets its parsed body.
 */
export async function startHookServer(onHook: (payload: unknown, agentPid: number | null) => void): Promise<HookServer> {
  const key = randomBytes(KEY_BYTES).toString('hex');
  // timingSafeEqual throws on different lengths, so these are compared first: 32 random bytes make
  // 64 hex characters.
  const isKey = (given: Buffer) => given.length === key.length && timingSafeEqual(given, Buffer.from(key));

  const server = createServer((request, response) => {
    const answer = (status: number) => void response.writeHead(status, { Connection: 'close' }).end();
    if (request.method !== 'POST' || request.url !== HOOK_PATH) return answer(404);
    if (!isKey(Buffer.from(String(request.headers[KEY_HEADER] ?? '')))) return answer(403);

    const parts: Buffer[] = [];
    let size = 0;
    request.on('data', (part: Buffer) => {
      size += part.length;
      // Parts beyond the limit are dropped but still counted. The 413 goes out once, and the end
      // handler then stops at headersSent.
      if (size <= MAX_BODY_BYTES) parts.push(part);
      else if (!response.headersSent) answer(413);
    });
    request.on('end', () => {
      if (response.headersSent) return;
      try {
        // A missing, non-numeric or zero process id becomes null. If onHook throws, the answer is
        // 400, as for malformed JSON.
        onHook(JSON.parse(Buffer.concat(parts).toString()), Number(request.headers[AGENT_HEADER]) || null);
        answer(204);
      } catch {
        answer(400);
      }
    });
  });
  // Port 0 lets the system choose a free port.
  await once(server.listen(0, LOOPBACK), 'listening');
  return {
    url: `http://${LOOPBACK}:${(server.address() as AddressInfo).port}${HOOK_PATH}`,
    key,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
