// Reads refs and their commits. Branches are always given by their full names, since a tag may have the same short name.
import type { LastCommit } from '../../contract/taskgit.js';
import { run } from './run.js';

export const localRef = (branch: string): string => `refs/heads/${branch}`;
export const originRef = (branch: string): string => `refs/remotes/origin/${branch}`;
/** Points to origin's default branch. */
export const ORIGIN_HEAD = originRef('HEAD');

export const refExists = async (root: string, ref: string): Promise<boolean> =>
  (await run('git', root, ['rev-parse', '--verify', '--quiet', ref])).ok;

export interface AheadBehind {
  ahead: number | null;
  behind: number | null;
}
export const UNCOUNTED: AheadBehind = { ahead: null, behind: null };

/** How many commits of `left` are missing in `right`, and the reverse. */
export async function aheadBehind(root: string, left: string, right: string, timeLimit?: number): Promise<AheadBehind> {
  const { ok, stdout } = await run('git', root, ['rev-list', '--left-right', '--count', `${left}...${right}`, '--'], timeLimit);
  const counts = /^(\d+)\s+(\d+)$/.exec(stdout);
  return ok && counts ? { ahead: Number(counts[1]), behind: Number(counts[2]) } : UNCOUNTED;
}

export async function lastCommit(root: string, ref: string, timeLimit?: number): Promise<LastCommit | null> {
  const args = ['log', '-1', '--no-show-signature', '--format=%h%x09%s%x09%cr', ref, '--'];
  const { ok, stdout } = await run('git', root, args, timeLimit);
  const [hash, ...rest] = stdout.split('\t'); // the subject may contain tabs as well
  return ok && hash ? { hash, subject: rest.slice(0, -1).join('\t'), when: rest.at(-1) ?? '' } : null;
}
