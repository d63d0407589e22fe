// A checkpoint is a commit under a ref of the app's own. All worktrees of a repository share these refs.
import type { Checkpoint } from '../../../contract/checkpoints.js';
import { cut } from '../../../contract/text.js';
import { linesOf } from '../run.js';
import { readNotes } from './notes.js';
import { checkpointGit } from './run.js';
import type { EarlierSnapshot, Snapshot } from './snapshot.js';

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
/** Of a file's content, which no list of commits shows. */
const notesRefOf = (scope: string, n: number) => `${refOf(scope, n)}-notes`;

const updateRefs = (top: string, commands: string[]): Promise<string> =>
  checkpointGit(top, ['update-ref', '--stdin'], { input: commands.map(command => `${command}\n`).join('') });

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
  await updateRefs(
    top,
    checkpoints.flatMap(({ n }) => [`delete ${refOf(scope, n)}`, `delete ${notesRefOf(scope, n)}`]),
  );
}

/** Records the folder as the scope's next checkpoint and drops the oldest beyond the limit. The caller holds the scope's lock. */
export async function createCheckpoint(
  top: string,
  scope: string,
  { tree, notes }: Snapshot,
  givenLabel: string,
): Promise<Checkpoint> {
  const label = cut(givenLabel.replace(/\s+/g, ' ').trim(), MAX_LABEL_CHARS) || 'Checkpoint';
  const head = (await checkpointGit(top, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}']).catch(() => '')).trim();
  const commit = await checkpointGit(top, ['commit-tree', tree, ...(head ? ['-p', head] : []), '-F', '-'], {
    env: CHECKPOINT_AUTHOR,
    input: `${label}\n\n${FOLDER_LINE}${top}\n`,
  });
  const noted = await checkpointGit(top, ['hash-object', '-w', '--stdin'], { input: JSON.stringify(notes) });
  const earlier = await scopeRefs(top, scope);
  const n = (earlier.at(-1)?.n ?? 0) + 1;
  await updateRefs(top, [`update ${notesRefOf(scope, n)} ${noted.trim()}`, `update ${refOf(scope, n)} ${commit.trim()}`]);
  await deleteCheckpoints(top, scope, earlier.slice(0, 1 - MAX_CHECKPOINTS));
  return { n, at: new Date().toISOString(), label };
}

/** Fails for a checkpoint of another worktree, whose files do not belong here. */
export async function readCheckpoint(top: string, scope: string, n: number): Promise<EarlierSnapshot> {
  const args = ['log', '-1', '--no-show-signature', '--format=%T%n%B', refOf(scope, n), '--'];
  const [tree, ...message] = linesOf(await checkpointGit(top, args).catch(() => ''));
  if (!tree) throw new Error('That checkpoint no longer exists.');
  const folderLine = message.findLast(line => line.startsWith(FOLDER_LINE)); // the label may begin with the same word
  if (folderLine?.slice(FOLDER_LINE.length).trim() !== top.trim())
    throw new Error('That checkpoint was taken in another folder.');
  const notes = await checkpointGit(top, ['cat-file', 'blob', notesRefOf(scope, n)]).catch(() => '');
  return { tree, notes: readNotes(notes) };
}
