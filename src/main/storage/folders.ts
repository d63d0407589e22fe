// Measures the size of a folder. A data folder can contain hundreds of thousands of files, so there are limits, and the work is
// done in small steps that leave the app responsive.
import { lstat } from 'node:fs';
import { opendir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { FolderUsage } from '../../contract/storage.js';

const WALK_MAX_ENTRIES = 200_000;
const WALK_MAX_MS = 8000;
const BLOCK_BYTES = 512;
/** How many entries are read at the same time. More would block the event loop, fewer would be slow. */
const AT_ONCE = 64;

/** Nearly twice as fast as the function of node:fs/promises. */
const statOf = promisify(lstat);

/** The limits for one folder and all its subfolders. */
interface Budget {
  /** The number of entries that may still be read. */
  left: number;
  deadline: number;
  partial: boolean;
}

/** A link counts by its own size, and a folder includes its own entry. */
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
      if (waiting.length > left) return; // there are more entries than may be read
      waiting.push(join(folder, name));
    }
  } catch {
    // it cannot be read, or no longer exists
  }
}

export async function folderUsage(path: string, maxEntries = WALK_MAX_ENTRIES): Promise<FolderUsage> {
  const budget: Budget = { left: maxEntries, deadline: performance.now() + WALK_MAX_MS, partial: false };
  const breakdown: FolderUsage['breakdown'] = [];
  for (const name of await readdir(path).catch(() => [])) breakdown.push({ name, bytes: await sizeOf(join(path, name), budget) });
  breakdown.sort((a, b) => b.bytes - a.bytes);
  return { path, bytes: breakdown.reduce((sum, entry) => sum + entry.bytes, 0), partial: budget.partial, breakdown };
}
