// One running app per data folder: a second launch hands its arguments over and ends.
import { mkdir, rm, stat } from 'node:fs/promises';
import { createHash } from 'node:crypto';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { sleep } from '../../system/signal.js';

function addressOf(dataDir: string): string {
  return process.platform === 'win32'
    ? `\\\\.\\pipe\\quorvel-${createHash('sha256').update(dataDir).digest('hex').slice(0, 16)}`
    : join(dataDir, 'instance');
}

type Told = 'taken' | 'nobody' | 'stale';

function tell(address: string, argv: string[]): Promise<Told> {
  return new Promise(resolve => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)));
    socket.on('error', (e: NodeJS.ErrnoException) => resolve(e.code === 'ENOENT' ? 'nobody' : 'stale'));
    socket.on('data', () => resolve('taken'));
  });
}

function listen(address: string, take: (argv: string[]) => void): Promise<Server | null> {
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = '';
    socket.setEncoding('utf8').on('data', (part: string) => {
      text += part;
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      socket.end('taken');
      try {
        take((JSON.parse(text) as unknown[]).map(String));
      } catch {
        /* not one of ours */
      }
    });
  });
  return new Promise(resolve => server.once('error', () => resolve(null)).listen(address, () => resolve(server)));
}

/** False: a running instance has taken our arguments. */
export async function lockInstance(dataDir: string, argv: string[], take: (argv: string[]) => void): Promise<boolean> {
  await mkdir(dataDir, { recursive: true, mode: 0o700 });
  const address = addressOf(dataDir);
  for (let tries = 0; tries < 20; tries++) {
    const told = await tell(address, argv);
    if (told === 'taken') return false;
    if (told === 'stale') await rm(address, { force: true });
    const server = await listen(address, take);
    if (!server) continue;
    server.unref();
    if (told === 'nobody') return true;
    // Two launches may have removed the same stale socket: the later one holds the address, the other gives way.
    const mine = (await stat(address).catch(() => null))?.ino;
    await sleep(100);
    if (mine !== undefined && (await stat(address).catch(() => null))?.ino === mine) return true;
    server.close();
  }
  throw new Error(`Another instance holds ${address} but does not answer.`);
}
