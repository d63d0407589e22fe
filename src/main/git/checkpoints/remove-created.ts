// The last step of a revert: files that were created since the checkpoint go. Folders that this empties stay.
import { lstat, realpath, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { parentsOf } from '../parents-of.js';
import { joinWithZeros, splitAtZeros } from '../run.js';
import { checkpointGit } from './run.js';

const NOTHING_MATCHED_EXIT = 1;

/** The device and inode of a file or link. Null for anything else, and for a path that leads through a link. */
async function fileIdentity(top: string, path: string): Promise<string | null> {
  const file = join(top, path);
  try {
    if ((await realpath(dirname(file))) !== dirname(file)) return null;
    const stats = await lstat(file, { bigint: true });
    return stats.isFile() || stats.isSymbolicLink() ? `${stats.dev}:${stats.ino}` : null;
  } catch {
    return null;
  }
}

async function notIgnored(top: string, paths: string[]): Promise<string[]> {
  // With "./" in front, a name that begins with a colon is no pathspec magic. This command refuses GIT_LITERAL_PATHSPECS.
  const input = joinWithZeros(paths.map(path => `./${path}`));
  const args = ['check-ignore', '--no-index', '-z', '--stdin'];
  const ignored = new Set(splitAtZeros(await checkpointGit(top, args, { input, acceptedExit: NOTHING_MATCHED_EXIT })));
  return paths.filter(path => !ignored.has(`./${path}`));
}

/** Created ignore files go first, from the top down, so that only the checkpoint's own rules judge the other files. */
function inRounds(paths: string[]): string[][] {
  const roundOf = (path: string) => (basename(path) === '.gitignore' ? parentsOf(path).length : Number.MAX_SAFE_INTEGER);
  const rounds = [...new Set(paths.map(roundOf))].sort((a, b) => a - b);
  return rounds.map(round => paths.filter(path => roundOf(path) === round));
}

/** A file that the checkpoint's rules ignore may have been there before it, and stays. Answers how many were deleted. */
export async function removeCreatedFiles(top: string, created: string[], restored: string[]): Promise<number> {
  const identitiesOf = (paths: string[]) => Promise.all(paths.map(path => fileIdentity(top, path)));
  // Where the disk ignores case, a created README.md is the very file that was just restored as Readme.md.
  const kept = new Set([null, ...(await identitiesOf(restored))]);
  const identities = await identitiesOf(created);

  let removed = 0;
  for (const round of inRounds(created.filter((_, at) => !kept.has(identities[at] ?? null)))) {
    const outcomes = await Promise.allSettled((await notIgnored(top, round)).map(path => unlink(join(top, path))));
    removed += outcomes.filter(outcome => outcome.status === 'fulfilled').length;
  }
  return removed;
}
