// One file of a task's branch for the preview, from the checkout or from the last commit.
import { PREVIEW_MAX_BYTES, TOO_LARGE_MESSAGE } from '../../../contract/data.js';
import type { TaskIdentity } from '../../../contract/task.js';
import type { RepoFilePreview } from '../../../contract/taskgit.js';
import { readRepositoryFile, type FileProblem } from '../repository-files.js';
import { run, runRaw } from '../run.js';
import { NO_TASK_BRANCH, refOf, taskCheckout } from './branch.js';

/**
 * Returns the path with forward slashes, as git's object names need it. Backslashes are replaced
 * before the check, so that "src\..\..\x" is split into segments and refused for its "..".
 */
function safeRelativePath(given: string): string {
  const path = given.replaceAll('\\', '/');
  // An empty segment stands for an empty path, a leading or final slash, or a double one. The
  // first test refuses drive letters, as in "C:x".
  const leadsElsewhere = /^[a-z]:/i.test(path) || path.split('/').some(segment => segment === '' || segment === '..');
  if (leadsElsewhere || path.includes('\0')) throw new Error('This file path cannot be previewed.');
  return path;
}

function assertSize(bytes: number): void {
  if (bytes > PREVIEW_MAX_BYTES) throw new Error(TOO_LARGE_MESSAGE);
}

/**
 * The Record type makes the compiler demand a message for each FileProblem.
 */
const REFUSALS: Record<FileProblem, string> = {
  missing: 'This file is not in the checkout (it may have been deleted).',
  'broken link': 'This file is a link to one that is not there.',
  elsewhere: 'This file is outside the repository.',
  'no regular file': 'Only files can be previewed.',
  'too large': TOO_LARGE_MESSAGE,
  unreadable: 'This file cannot be read.',
};

async function readCheckoutFile(checkout: string | null, path: string): Promise<Buffer> {
  if (!checkout) throw new Error('The task branch is not checked out anywhere.');
  // Problems come back as values, which the next line turns into messages for the user.
  const file = await readRepositoryFile(checkout, path, PREVIEW_MAX_BYTES);
  if (file.problem !== undefined) throw new Error(REFUSALS[file.problem]);
  return file.bytes;
}

/**
 * Asks for the size first, so that a file over the limit gets its own message and its content is
 * not requested.
 */
async function readRefFile(root: string, ref: string, path: string): Promise<Buffer> {
  const object = `${ref}:${path}`;
  const size = await run('git', root, ['cat-file', '-s', object]);
  // Any failure of the size query is reported as a missing file.
  if (!size.ok) throw new Error('This file is not on the task branch (it may have been deleted).');
  assertSize(Number(size.stdout));
  // Naming the type "blob" makes a folder fail here, although its size could be read. The bytes
  // stay raw, because decoding would damage binary files.
  const { ok, bytes } = await runRaw('git', root, ['cat-file', 'blob', object], { outputLimit: PREVIEW_MAX_BYTES });
  if (!ok) throw new Error('git could not read this file.');
  return bytes;
}

/** The mode "branch" reads the last commit. Every other mode reads the checkout, with its uncommitted changes. */
export async function taskFilePreview(
  folder: string,
  task: TaskIdentity,
  filePath: string,
  mode: string,
): Promise<RepoFilePreview> {
  // Checked before git or the disk is asked for anything.
  const path = safeRelativePath(filePath);
  const { repo, branch, checkout } = await taskCheckout(folder, task);
  if (!branch) throw new Error(NO_TASK_BRANCH);
  const bytes = await (mode === 'branch' ? readRefFile(repo.root, refOf(branch), path) : readCheckoutFile(checkout, path));
  // The size counts the file's bytes, not the base64 characters: 3 bytes become 4 characters.
  return { base64: bytes.toString('base64'), size: bytes.length };
}
