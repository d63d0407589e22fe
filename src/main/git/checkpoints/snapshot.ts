// The folder as it is on disk, as a git tree. The user's index and stash play no part.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { splitAtZeros } from '../run.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { parseTreeChanges, type TreeChange } from '../tree-changes.js';
import { folderStatus, type FolderStatus } from './folder-status.js';
import { enterContents, findOnDisk, updateIndex } from './index-files.js';
import { forgetFilesOf, unchangedFiles, type Reading } from './known-files.js';
import { changedPermissions, takeNotes, type FolderNotes } from './notes.js';
import { LITERAL_PATHSPECS, checkpointGit } from './run.js';
import type { Target } from './target.js';

/** A submodule or a nested repository, of which a tree holds only the commit's name. */
export const GITLINK_MODE = '160000';
const FILE_MODE = '100644';

const forgetFiles = (top: string, index: IndexEnvironment, paths: string[]): Promise<void> =>
  updateIndex(top, index, ['--force-remove'], paths);

/** Records files and links as they are on the disk, whatever the rules and marks of the repository say about them. */
export async function recordFiles(top: string, index: IndexEnvironment, paths: string[]): Promise<void> {
  await forgetFiles(top, index, paths); // with their marks
  await updateIndex(top, index, ['--add', '--replace'], paths);
}

/**
 * Git does not look at files that are marked as unchanged or as left out of the checkout. Those that are there are recorded all the
 * same, and answered. Of the others, those that are left out stay as the index has them, or they would count as created since, once
 * the checkout is widened. The rest was deleted.
 */
async function addMarked({ top, pathspec }: Target, index: IndexEnvironment): Promise<string[]> {
  const args = ['ls-files', '-v', '-z', '--', pathspec];
  const listing = splitAtZeros(await checkpointGit(top, args, { env: { ...index, ...LITERAL_PATHSPECS } }));
  const pathsWith = (mark: RegExp) => listing.filter(entry => mark.test(entry)).map(entry => entry.slice(2));
  const { files, replaced } = await findOnDisk(top, pathsWith(/^[a-zS] /));
  const present = files.map(({ path }) => path);
  const found = new Set([...present, ...replaced]);
  const deleted = pathsWith(/^[a-rt-z] /).filter(path => !found.has(path));
  await forgetFiles(top, index, [...replaced, ...deleted]);
  await recordFiles(top, index, present);
  return present;
}

/** Git refuses a repository without a commit. It is entered as the others are, under an id that no commit has. */
async function addRepository(top: string, index: IndexEnvironment, path: string): Promise<void> {
  try {
    await updateIndex(top, index, ['--add', '--replace'], [path]);
  } catch {
    const id = (await checkpointGit(top, ['hash-object', '--stdin'])).trim();
    await enterContents(top, index, [{ mode: GITLINK_MODE, id, path }]);
  }
}

/** Brings the index to the state of the folder. Answers the files that did not have to be read for it. */
async function addChanges(top: string, index: IndexEnvironment, status: FolderStatus): Promise<Reading['spared']> {
  const spared = await unchangedFiles(top, status.changed);
  const unread = status.changed.filter(path => !spared.has(path));
  await forgetFiles(top, index, status.gone);
  await enterContents(top, index, [...spared.values()]);
  await updateIndex(top, index, ['--add', '--replace', '--remove'], unread); // some may be gone by now
  // Of a file whose place such a repository has taken, git only says that it is gone.
  const inPlaceOfFiles = (await findOnDisk(top, status.gone)).replaced.filter(path => existsSync(join(top, path, '.git')));
  for (const path of [...status.repositories, ...inPlaceOfFiles]) await addRepository(top, index, path);
  return spared;
}

export interface Snapshot {
  tree: string;
  notes: FolderNotes;
}

/** Of a checkpoint, which may have no notes. */
export interface EarlierSnapshot {
  tree: string;
  notes: FolderNotes | null;
}

interface SnapshotIndex extends Pick<FolderNotes, 'marked' | 'ignored'> {
  env: IndexEnvironment;
  reading: Reading;
}

const snapshotIndex = <T>(target: Target, work: (index: SnapshotIndex) => Promise<T>): Promise<T> =>
  withIndexCopy(target.top, async env => {
    const since = Date.now();
    const marked = await addMarked(target, env);
    const status = await folderStatus(target, env);
    const spared = await addChanges(target.top, env, status);
    return work({ env, marked, ignored: status.ignored, reading: { since, changed: status.changed, spared } });
  });

/**
 * Runs `work` with a temporary index that holds every tracked and untracked file of the target, but no ignored one. If it fails,
 * it may run once more: by then git can have thrown away what an earlier snapshot read, unless a checkpoint refers to it.
 */
export async function withSnapshot<T>(target: Target, work: (index: SnapshotIndex) => Promise<T>): Promise<T> {
  try {
    return await snapshotIndex(target, work);
  } catch (error) {
    if (!forgetFilesOf(target.top)) throw error;
    return snapshotIndex(target, work);
  }
}

/** The index as a tree, once it holds what is really in the files. */
export async function snapshotOf(target: Target, { env, marked, ignored, reading }: SnapshotIndex): Promise<Snapshot> {
  const notes = { marked, ignored, ...(await takeNotes(target, env, reading)) };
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

/** Files of which only the line ends or the permissions have changed, and marked ones that are gone. The trees do not tell. */
async function hiddenChanges(top: string, from: FolderNotes, now: FolderNotes): Promise<TreeChange[]> {
  const [before, after] = [new Set(from.crlf), new Set(now.crlf)];
  const turned = [...before, ...after].filter(path => before.has(path) !== after.has(path));
  const present = new Set((await findOnDisk(top, from.marked)).files.map(({ path }) => path));
  const deleted = from.marked.filter(path => !present.has(path));
  const changed = new Set([...turned, ...changedPermissions(from, now)]);
  return [...[...changed].map(path => fileChange(path, 'M')), ...deleted.map(path => fileChange(path, 'D'))];
}

/** What has happened since a checkpoint. */
export async function changesSince({ top, pathspec }: Target, from: EarlierSnapshot, now: Snapshot): Promise<TreeChange[]> {
  const args = ['diff-tree', '-r', '--no-renames', '--raw', '-z', from.tree, now.tree, '--', pathspec];
  const changes = parseTreeChanges(await checkpointGit(top, args, { env: LITERAL_PATHSPECS }));
  if (!from.notes) return changes;
  const known = new Set(changes.map(({ path }) => path));
  return [...changes, ...(await hiddenChanges(top, from.notes, now.notes)).filter(({ path }) => !known.has(path))];
}
