// A checkpoint is a commit under a ref of the app's own. All worktrees of a repository share these refs.
import type { Checkpoint } from '../../../contract/checkpoints.js';
import { cut } from '../../../contract/text.js';
import { linesOf } from '../run.js';
import { checkpointGit } from './run.js';

const REF_ROOT = 'refs/quorvel/checkpoints';
const MAX_CHECKPOINTS = 20;
const MAX_LABEL_CHARS = 120;
const FOLDER_LINE = 'folder: ';
const [NAME, EMAIL] = ['Quorvel Desktop', 'desktop@quorvel.invalid'];
const CHECKPOINT_AUTHOR = {
  GIT_AUTHOR_NAME: NAME,
  GIT_AUTHOR_EMAIL: EMAIL,
  GIT_COMMITTER_NAME: NAME,
  GIT_COMMITTER_EMAIL: EMAIL,
};

const refOf = (scope: string, n: number) => `${REF_ROOT}/${scope}/${n}`;

/** Oldest first. */
export async function scopeRefs(top: string, scope: string): Promise<Checkpoint[]> {
  const prefix = `${REF_ROOT}/${scope}/`;
  const format = '--format=%(refname)%00%(creatordate:iso-strict)%00%(contents:subject)';
  return linesOf(await checkpointGit(top, ['for-each-ref', format, prefix]))
    .flatMap(line => {
      const [ref = '', at = '', label = ''] = line.split('\0');
      const number = ref.slice(prefix.length);
      return /^[1-9]\d*$/.test(number) ? [{ n: Number(number), at, label }] : [];
    })
    .sort((a, b) => a.n - b.n);
}

export async function deleteCheckpoints(top: string, scope: string, checkpoints: Checkpoint[]): Promise<void> {
  if (checkpoints.length === 0) return;
  const input = checkpoints.map(({ n }) => `delete ${refOf(scope, n)}\n`).join('');
  await checkpointGit(top, ['update-ref', '--stdin'], { input });
}

/** Saves the folder as the scope's next checkpoint, and removes the oldest beyond the limit. The caller must hold the lock. */
export async function createCheckpoint(top: string, scope: string, tree: string, givenLabel: string): Promise<Checkpoint> {
  const label = cut(givenLabel.replace(/\s+/g, ' ').trim(), MAX_LABEL_CHARS) || 'Checkpoint';
  const head = (await checkpointGit(top, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}']).catch(() => '')).trim();
  const commit = await checkpointGit(top, ['commit-tree', tree, ...(head ? ['-p', head] : []), '-F', '-'], {
    env: CHECKPOINT_AUTHOR,
    input: `${label}\n\n${FOLDER_LINE}${top}\n`,
  });
  const earlier = await scopeRefs(top, scope);
  const n = (earlier.at(-1)?.n ?? 0) + 1;
  await checkpointGit(top, ['update-ref', refOf(scope, n), commit.trim()]);
  await deleteCheckpoints(top, scope, earlier.slice(0, 1 - MAX_CHECKPOINTS));
  return { n, at: new Date().toISOString(), label };
}

/** Returns the checkpoint's tree. Fails for a checkpoint of another worktree, whose files do not belong here. */
export async function readCheckpoint(top: string, scope: string, n: number): Promise<string> {
  const args = ['log', '-1', '--no-show-signature', '--format=%T%n%B', refOf(scope, n), '--'];
  const [tree, ...message] = linesOf(await checkpointGit(top, args).catch(() => ''));
  if (!tree) throw new Error('That checkpoint no longer exists.');
  const folderLine = message.findLast(line => line.startsWith(FOLDER_LINE)); // the label may begin with the same word
  if (folderLine?.slice(FOLDER_LINE.length).trim() !== top.trim())
    throw new Error('That checkpoint was taken in another folder.');
  return tree;
}
