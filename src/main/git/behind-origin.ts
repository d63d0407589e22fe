import { currentBranch } from './branches.js';
import { aheadBehind, originRef } from './refs.js';

/** The folder's branch, if origin has commits of it that are missing there. As of the last fetch, and never fails. */
export async function branchBehindOrigin(folder: string): Promise<string | null> {
  const branch = await currentBranch(folder);
  if (!branch) return null;
  const { behind } = await aheadBehind(folder, 'HEAD', originRef(branch));
  return behind ? branch : null;
}
