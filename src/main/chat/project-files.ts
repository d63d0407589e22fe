// Lists the files of a project's code folder, which the composer offers after "@". Their content is not read.
import { readdir } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { MAX_FILE_QUERY_CHARS, MAX_FILE_RESULTS, type ProjectFiles } from '../../contract/chat.js';
import { cut, searchFor, searchForm } from '../../contract/text.js';
import { remembered } from '../../system/remembered.js';
import { runRaw } from '../git/run.js';

const MAX_LISTED_FILES = 20_000;
const MAX_WALK_DEPTH = 8;
const GIT_TIMEOUT_MS = 5000;
const GIT_MAX_BUFFER = 16 * 1024 * 1024;
const LISTING_TTL_MS = 30_000;
/** The search also skips all hidden folders. */
const SKIPPED_DIRS = ['node_modules', 'vendor', 'dist', 'build', 'out', 'tmp', 'coverage', '__pycache__'];

/** Null outside a checkout. Without -z, git would quote names with non-ASCII letters. */
async function gitFiles(folder: string): Promise<string[] | null> {
  const args = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const { ok, stdout } = await runRaw('git', folder, args, { timeLimit: GIT_TIMEOUT_MS, outputLimit: GIT_MAX_BUFFER });
  return ok ? [...new Set(stdout.split('\0'))].filter(Boolean) : null; // a file with a merge conflict is listed several times
}

/** Breadth first. Links are not followed. */
async function walkFiles(folder: string): Promise<string[]> {
  const files: string[] = [];
  const queue = [{ path: '', depth: 0 }];
  for (const { path, depth } of queue) {
    if (files.length >= MAX_LISTED_FILES) break;
    for (const entry of await readdir(join(folder, path), { withFileTypes: true }).catch(() => [])) {
      const isEntered = depth < MAX_WALK_DEPTH && !entry.name.startsWith('.') && !SKIPPED_DIRS.includes(entry.name);
      if (entry.isFile()) files.push(posix.join(path, entry.name));
      else if (entry.isDirectory() && isEntered) queue.push({ path: posix.join(path, entry.name), depth: depth + 1 });
    }
  }
  return files;
}

const listFiles = async (folder: string) => ((await gitFiles(folder)) ?? (await walkFiles(folder))).slice(0, MAX_LISTED_FILES);

/** Files whose name begins with the typed text come first, then shorter paths. */
function bestMatches(files: string[], typed: string): string[] {
  const isFound = searchFor(typed);
  const begin = searchForm(typed);
  const matches = typed ? files.filter(path => isFound(path)) : files.slice(0, MAX_FILE_RESULTS);
  return matches
    .map(path => ({ path, rank: searchForm(posix.basename(path)).startsWith(begin) ? 0 : 1 }))
    .sort((a, b) => a.rank - b.rank || a.path.length - b.path.length)
    .slice(0, MAX_FILE_RESULTS)
    .map(({ path }) => path);
}

export function createFileSearch(now: () => number) {
  const listing = remembered(LISTING_TTL_MS, listFiles, now);

  return async function searchProjectFiles(folder: string | null, query: string): Promise<ProjectFiles> {
    if (!folder) return { folder: false, files: [] };
    return { folder: true, files: bestMatches(await listing(folder), cut(query.trim(), MAX_FILE_QUERY_CHARS)) };
  };
}
