// The folder as it is on disk, as a git tree. The user's index and stash play no part.
import { sentenceOf } from '../../../contract/channel.js';
import { joinWithZeros, splitAtZeros } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';
import { findOnDisk } from './index-files.js';
import { takeNotes, type FolderNotes } from './notes.js';
import { LITERAL_PATHSPECS, SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import type { Target } from './target.js';

/** A submodule or a nested repository, of which a tree holds only the commit's name. */
export const GITLINK_MODE = '160000';
const FILE_MODE = '100644';
/** Without the flag git refuses files outside a sparse checkout, which an agent may well create. */
async function sparseFlag(top: string): Promise<string[]> {
  const isSparse = await checkpointGit(top, ['config', '--type=bool', 'core.sparseCheckout']).catch(() => '');
  return isSparse.trim() === 'true' ? ['--sparse'] : [];
}

/** As `git init` leaves it. Git then adds nothing at all. */
const WITHOUT_COMMIT = /^error: '(.+)\/' does not have a commit checked out$/;

/** Enters repositories without a commit as it enters the others, under an id that no commit has. */
async function addLinks(top: string, index: IndexEnvironment, repositories: string[]): Promise<void> {
  const id = (await checkpointGit(top, ['hash-object', '--stdin'])).trim();
  const input = joinWithZeros(repositories.map(path => `${GITLINK_MODE} ${id} 0\t${path}`));
  await checkpointGit(top, ['update-index', '-z', '--index-info'], { env: index, input });
}

async function addAll({ top, pathspec }: Target, index: IndexEnvironment): Promise<void> {
  const options = { env: index, timeLimit: SNAPSHOT_TIMEOUT_MS };
  const command = ['-c', 'core.safecrlf=false', 'add', '-A', ...(await sparseFlag(top)), '--', `:(literal)${pathspec}`];
  const withoutCommit: string[] = [];
  for (;;) {
    const exclusions = withoutCommit.map(path => `:(exclude,literal)${path}`);
    const failure = await checkpointGit(top, [...command, ...exclusions], options).then(() => null, sentenceOf);
    if (failure === null) break;
    const [, path] = WITHOUT_COMMIT.exec(failure) ?? [];
    if (!path || withoutCommit.includes(path)) throw new Error(failure);
    withoutCommit.push(path);
  }
  if (withoutCommit.length > 0) await addLinks(top, index, withoutCommit);
}

async function updateIndex(top: string, index: IndexEnvironment, flags: string[], paths: string[]): Promise<void> {
  if (paths.length === 0) return;
  const options = { env: index, input: joinWithZeros(paths), timeLimit: SNAPSHOT_TIMEOUT_MS };
  await checkpointGit(top, ['update-index', ...flags, '-z', '--stdin'], options);
}

const forgetFiles = (top: string, index: IndexEnvironment, paths: string[]): Promise<void> =>
  updateIndex(top, index, ['--force-remove'], paths);

/** Records files and links as they are on the disk, whatever the rules and marks of the repository say about them. */
export async function recordFiles(top: string, index: IndexEnvironment, paths: string[]): Promise<void> {
  await forgetFiles(top, index, paths); // with their marks
  await updateIndex(top, index, ['--add', '--replace'], paths);
}

/**
 * Git does not look at files that are marked as unchanged or as left out of the checkout. Those that are there are recorded all the
 * same. The others stay as the index has them, or they would count as created since, once the checkout is widened. Answers the
 * paths of the first.
 */
async function addMarked({ top, pathspec }: Target, index: IndexEnvironment): Promise<string[]> {
  const args = ['ls-files', '-v', '-z', '--', pathspec];
  const listing = splitAtZeros(await checkpointGit(top, args, { env: { ...index, ...LITERAL_PATHSPECS } }));
  const marked = listing.filter(entry => /^[a-zS] /.test(entry)).map(entry => entry.slice(2));
  const { files, replaced } = await findOnDisk(top, marked);
  const present = files.map(({ path }) => path);
  await forgetFiles(top, index, replaced);
  await recordFiles(top, index, present);
  return present;
}

export interface Snapshot {
  tree: string;
  notes: FolderNotes;
}

interface SnapshotIndex {
  env: IndexEnvironment;
  marked: string[];
}

/** Runs `work` with a temporary index that holds every tracked and untracked file of the target, but no ignored one. */
export const withSnapshot = <T>(target: Target, work: (index: SnapshotIndex) => Promise<T>): Promise<T> =>
  withIndexCopy(target.top, async env => {
    const marked = await addMarked(target, env); // first, as git refuses to add a folder in which all files are marked
    await addAll(target, env);
    return work({ env, marked });
  });

/** The index as a tree, once it holds what is really in the files. */
export async function snapshotOf(target: Target, { env, marked }: SnapshotIndex): Promise<Snapshot> {
  const notes = { ...(await takeNotes(target, env)), marked };
  return { notes, tree: (await checkpointGit(target.top, ['write-tree'], { env })).trim() };
}

export const takeSnapshot = (target: Target): Promise<Snapshot> => withSnapshot(target, index => snapshotOf(target, index));

const fileChange = (path: string, status: string): TreeChange => ({
  path,
  status,
  oldMode: FILE_MODE,
  newMode: FILE_MODE,
  oldId: '',
  newId: '',
});

/** Files that only have other line ends now, and marked ones that are no longer there. The trees do not tell. */
async function hiddenChanges(top: string, from: FolderNotes, now: FolderNotes): Promise<TreeChange[]> {
  const [before, after] = [new Set(from.crlf), new Set(now.crlf)];
  const turned = [...before, ...after].filter(path => before.has(path) !== after.has(path));
  const present = new Set((await findOnDisk(top, from.marked)).files.map(({ path }) => path));
  const deleted = from.marked.filter(path => !present.has(path));
  return [...turned.map(path => fileChange(path, 'M')), ...deleted.map(path => fileChange(path, 'D'))];
}

/** What has happened since a checkpoint. */
export async function changesSince({ top, pathspec }: Target, from: Snapshot, now: Snapshot): Promise<TreeChange[]> {
  const args = ['diff-tree', '-r', '--no-renames', '--raw', '-z', from.tree, now.tree, '--', pathspec];
  const changes = parseTreeChanges(await checkpointGit(top, args, { env: LITERAL_PATHSPECS }));
  const known = new Set(changes.map(({ path }) => path));
  return [...changes, ...(await hiddenChanges(top, from.notes, now.notes)).filter(({ path }) => !known.has(path))];
}
