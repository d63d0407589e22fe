import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';

/** Starts an X display that nobody sees, with its own keyboard and clipboard. Null if Xvfb is not installed. */
export async function startDisplay(): Promise<{ name: string; server: ChildProcess } | null> {
  // By default the server resets when its last client leaves, and refuses clients that connect at that moment. It would also
  // repeat (-r) a key that a busy machine releases late.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1440x900x24', '-nolisten', 'tcp', '-noreset', '-r'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const number = new Promise<string>(r => (server.stdio[3] as Readable).setEncoding('utf8').once('data', r));
  const missing = new Promise<null>(r => server.once('error', () => r(null)));
  const name = await Promise.race([number, missing]);
  return name === null ? null : { name: `:${name.trim()}`, server };
}
