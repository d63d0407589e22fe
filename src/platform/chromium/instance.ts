// One running app per data folder: a second launch hands its arguments over and ends.
import { createHash } from 'node:crypto';
import { chmodSync, openSync, rmSync, statSync } from 'node:fs';
import { link, mkdir, rename } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { sleep } from '../../system/signal.js';

const ANSWER_MS = 5000;

/** Takes the arguments of a second launch; false when the app is just ending. */
export type Take = (argv: string[]) => boolean;

function tell(address: string, argv: string[]): Promise<'taken' | 'nobody' | 'stale'> {
  return new Promise((resolve, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)));
    socket.on('error', (e: NodeJS.ErrnoException) => resolve(e.code === 'ENOENT' ? 'nobody' : 'stale'));
    socket.on('data', answer => {
      if (String(answer) === 'taken') resolve('taken');
      else socket.setTimeout(0); // the app is ending, and the connection ends with it
    });
    socket.on('close', () => resolve('stale'));
    socket.setTimeout(ANSWER_MS, () => {
      reject(new Error('Quorvel is running already but does not answer. End it and start again.'));
      socket.destroy();
    });
  });
}

function listen(address: string, take: Take): Promise<Server | null> {
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = '';
    socket.setEncoding('utf8').on('data', (part: string) => {
      text += part;
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      let argv: string[];
      try {
        argv = (JSON.parse(text) as unknown[]).map(String);
      } catch {
        return void socket.end(); // not one of ours
      }
      if (take(argv)) socket.end('taken');
      else socket.write('wait');
    });
  });
  server.unref();
  return new Promise(resolve => server.once('error', () => resolve(null)).listen(address, () => resolve(server)));
}

const inodeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.ino;

/** False: a running instance has taken our arguments. */
export async function lockInstance(dataDir: string, argv: string[], take: Take): Promise<boolean> {
  await mkdir(dataDir, { recursive: true, mode: 0o700 });
  if (process.platform === 'win32') return lockPipe(dataDir, argv, take);

  // The path of a socket may have some 100 letters. Linux has a short one for every open folder.
  const folder = process.platform === 'linux' && dataDir.length > 80 ? `/proc/self/fd/${openSync(dataDir, 'r')}` : dataDir;
  const address = join(folder, 'instance');
  const own = join(folder, `instance.${process.pid}`);
  for (;;) {
    const told = await tell(address, argv);
    if (told === 'taken') return false;
    // Listens under a name of its own first, so that the common one always leads to somebody who answers.
    rmSync(own, { force: true });
    const server = await listen(own, take);
    if (!server) throw new Error(`Quorvel cannot write to ${dataDir}.`);
    chmodSync(own, 0o600);
    const mine = inodeOf(own);
    // A link fails when another launch was faster. Of several that replace the same stale socket the last one
    // holds the address, and the others give way.
    const got = told === 'stale' ? rename(own, address).then(() => sleep(100)) : link(own, address);
    await got.catch(() => {});
    rmSync(own, { force: true });
    if (inodeOf(address) === mine) {
      process.once('exit', () => inodeOf(address) === mine && rmSync(address));
      return true;
    }
    server.close();
  }
}

/** Windows forgets a pipe together with its process. */
async function lockPipe(dataDir: string, argv: string[], take: Take): Promise<boolean> {
  const address = `\\\\.\\pipe\\quorvel-${createHash('sha256').update(dataDir).digest('hex').slice(0, 16)}`;
  while (!(await listen(address, take))) if ((await tell(address, argv)) === 'taken') return false;
  return true;
}
