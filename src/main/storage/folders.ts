// How much room a folder takes. A data folder can hold hundreds of thousands of files: the walk has limits
// and does a little at a time, so that the app goes on answering.
import { lstat } from 'node:fs';
import { opendir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { FolderUsage } from '../../contract/storage.js';

const WALK_MAX_ENTRIES = 200_000;
const WALK_MAX_MS = 8000;
const BLOCK_BYTES = 512;
/** Entries looked at together: more make the event loop wait, fewer make the walk slow. */
const AT_ONCE = 64;

/** Nearly twice as fast as the one of node:fs/promises. */
const statOf = promisify(lstat);

/** The limits of one walk, shared by all its subfolders. */
interface Budget {
  /** Entries that may still be looked at. */
  left: number;
  deadline: number;
  partial: boolean;
}

/** A link counts as the link itself, a folder with its own entry. */
async function sizeOf(top: string, budget: Budget): Promise<number> {
  const waiting = [top];
  let total = 0;
  while (waiting.length > 0) {
    if (budget.left === 0 || performance.now() > budget.deadline) {
      budget.partial = true;
      break;
    }
    const paths = waiting.splice(-Math.min(budget.left, AT_ONCE));
    budget.left -= paths.length;
    const found = await Promise.all(paths.map(path => statOf(path).catch(() => null)));
    for (const [i, entry] of found.entries()) {
      if (!entry) continue;
      total += entry.blocks > 0 ? entry.blocks * BLOCK_BYTES : entry.size;
      if (entry.isDirectory()) await addChildren(paths[i]!, waiting, budget.left);
    }
  }
  return total;
}

async function addChildren(folder: string, waiting: string[], left: number): Promise<void> {
  try {
    for await (const { name } of await opendir(folder, { bufferSize: 256 })) {
      if (waiting.length > left) return; // there are more than the walk will look at
      waiting.push(join(folder, name));
    }
  } catch {
    // not ours to read, or gone meanwhile
  }
}

export async function folderUsage(path: string, maxEntries = WALK_MAX_ENTRIES): Promise<FolderUsage> {
  const budget: Budget = { left: maxEntries, deadline: performance.now() + WALK_MAX_MS, partial: false };
  const breakdown: FolderUsage['breakdown'] = [];
  for (const name of await readdir(path).catch(() => [])) breakdown.push({ name, bytes: await sizeOf(join(path, name), budget) });
  breakdown.sort((a, b) => b.bytes - a.bytes);
  return { path, bytes: breakdown.reduce((sum, entry) => sum + entry.bytes, 0), partial: budget.partial, breakdown };
}
