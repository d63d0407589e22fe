// The processor time and memory that a program and all its children use. Only works on Linux; elsewhere every figure is 0.
import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

/** The kernel counts processor time in hundredths of a second. */
const TICK_MS = 10;

const read = (pid: number, file: string) => readFile(`/proc/${pid}/${file}`, 'utf8').catch(() => '');
/** The fields of a process's `stat` that follow its name, which may hold blanks. */
const statOf = async (pid: number) => (await read(pid, 'stat')).split(') ').at(-1)!.split(' ').map(Number);

export async function processesOf(root: number): Promise<number[]> {
  const parents = new Map<number, number>();
  for (const name of await readdir('/proc').catch(() => []))
    if (/^\d+$/.test(name)) parents.set(Number(name), (await statOf(Number(name)))[1]!);
  const isBelow = (pid: number): boolean => pid === root || (parents.has(pid) && isBelow(parents.get(pid)!));
  return [...parents.keys()].filter(isBelow);
}

async function sumOver(root: number, figureOf: (pid: number) => Promise<number>): Promise<number> {
  const figures = await Promise.all((await processesOf(root)).map(figureOf));
  return figures.reduce((sum, figure) => sum + (figure || 0), 0);
}

/** In bytes, each shared piece counted once. */
export const memoryOf = (root: number): Promise<number> =>
  sumOver(root, async pid => Number(/^Pss:\s+(\d+)/m.exec(await read(pid, 'smaps_rollup'))?.[1]) * 1024);

/** In milliseconds since the start, with the time of children that have ended. */
const processorTimeOf = (root: number): Promise<number> =>
  sumOver(root, async pid => (await statOf(pid)).slice(11, 15).reduce((sum, ticks) => sum + ticks, 0) * TICK_MS);

/** In percent of one core, over the next `ms`. */
export async function shareOfCore(root: number, ms: number): Promise<number> {
  const before = await processorTimeOf(root);
  await sleep(ms);
  return (100 * ((await processorTimeOf(root)) - before)) / ms;
}

/** Files, sockets and pipes of this one process. */
export const openFilesOf = async (pid: number): Promise<number> => (await readdir(`/proc/${pid}/fd`).catch(() => [])).length;
