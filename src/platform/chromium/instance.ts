// Lets one instance of the app run per data folder: a second one hands over its arguments and ends.
import { createHash } from 'node:crypto';
import { chmodSync, linkSync, openSync, renameSync, rmSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { sleep } from '../../system/signal.js';

const ANSWER_MS = 5000;
/** The pause before another try, when two instances have started at once. */
const RETRY_MS = 20;

/** Takes the arguments of a second instance; false when the app is ending. */
export type TakeArguments = (argv: string[]) => boolean;

/** Hands the arguments to the running instance. False if there is none, or it is ending. */
function handOverArguments(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)));
    socket.on('error', () => resolve(false));
    socket.on('data', answer => {
      if (String(answer) === 'taken') resolve(true);
      else socket.setTimeout(0); // the app is ending, and the connection ends with it
    });
    socket.on('close', () => resolve(false));
    socket.setTimeout(ANSWER_MS, () => {
      reject(new Error('Quorvel is running already but does not answer. End it and start again.'));
      socket.destroy();
    });
  });
}

function listen(address: string, takeArguments: TakeArguments): Promise<Server | null> {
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
        return void socket.end(); // not a message of ours
      }
      if (takeArguments(argv)) socket.end('taken');
      else socket.write('wait');
    });
  });
  server.unref();
  return new Promise(resolve => server.once('error', () => resolve(null)).listen(address, () => resolve(server)));
}

/** Identifies the socket at a path. The inode alone would not do, since its number is used again. */
function identityOf(path: string): string | undefined {
  const found = statSync(path, { throwIfNoEntry: false });
  return found && `${found.ino} ${found.mtimeMs}`;
}

/**
 * Moves `socket` to `address`, if that still holds what was `seen` there when no instance responded. Only one process at a time
 * can create the link `claim`, so no two of them replace the same stale socket.
 */
function takeAddress(address: string, socket: string, seen: string | undefined): void {
  const claim = `${address}.claim`;
  try {
    linkSync(socket, claim);
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code !== 'EEXIST') throw e;
    const age = Date.now() - (statSync(claim, { throwIfNoEntry: false })?.ctimeMs ?? Date.now());
    if (Math.abs(age) > ANSWER_MS) rmSync(claim, { force: true }); // the process that created it was killed
    return;
  }
  if (identityOf(address) === seen) renameSync(claim, address);
  else rmSync(claim, { force: true });
}

/** Returns false if a running instance has taken our arguments. If none responds, `mayStart` decides. */
export async function lockInstance(
  dataDir: string,
  argv: string[],
  takeArguments: TakeArguments,
  mayStart: () => Promise<boolean>,
): Promise<boolean> {
  const cannotWrite = `Quorvel cannot write to ${dataDir}.`;
  // For a read-only disk, Node.js reports that the folder does not exist: https://github.com/nodejs/node/issues/47098
  await mkdir(dataDir, { recursive: true, mode: 0o700 }).catch((cause: Error) => {
    throw new Error(cannotWrite, { cause });
  });
  if (process.platform === 'win32') return lockPipe(dataDir, argv, takeArguments);

  // The path of a socket can have only about 100 characters. Linux has a short one for every open folder.
  const folder = process.platform === 'linux' && dataDir.length > 80 ? `/proc/self/fd/${openSync(dataDir, 'r')}` : dataDir;
  const address = join(folder, 'instance');
  const socket = join(folder, `instance.${process.pid}`);
  let isAllowed = false;
  for (;;) {
    const seen = identityOf(address);
    if (await handOverArguments(address, argv)) return false;
    isAllowed ||= await mayStart();
    if (!isAllowed) return false;
    // The socket first gets a name of its own, so that at the common address there is always a process that responds.
    rmSync(socket, { force: true });
    const server = await listen(socket, takeArguments);
    if (!server) throw new Error(cannotWrite);
    chmodSync(socket, 0o600);
    const mine = identityOf(socket);
    takeAddress(address, socket, seen);
    rmSync(socket, { force: true });
    if (identityOf(address) === mine) {
      process.once('exit', () => identityOf(address) === mine && rmSync(address));
      return true;
    }
    server.close();
    await sleep(RETRY_MS);
  }
}

/** Windows removes a pipe together with its process. */
async function lockPipe(dataDir: string, argv: string[], takeArguments: TakeArguments): Promise<boolean> {
  const address = `\\\\.\\pipe\\quorvel-${createHash('sha256').update(dataDir).digest('hex').slice(0, 16)}`;
  while (!(await listen(address, takeArguments))) if (await handOverArguments(address, argv)) return false;
  return true;
}
