// A revert rewrites files, so a folder that the page names is accepted only inside a linked project folder.
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, relative, sep } from 'node:path';
import { isInside } from '../../../system/inside.js';
import { repository, repositoryProblem } from '../repository.js';
import { worktreesFolder } from '../worktrees.js';
import { checkpointGit } from './run.js';

export interface AllowedFolder {
  /** With every link resolved. */
  folder: string;
  /** The linked folder, or the folder of worktrees, that contains it. */
  root: string;
}

export interface Target {
  /** The real path of the repository's top folder. */
  top: string;
  /** The part of the repository that checkpoints save: ".", or the linked folder if it is a subfolder. */
  pathspec: string;
}

const realFolder = (path: string): Promise<string | null> =>
  realpath(path).then(
    async real => ((await stat(real)).isDirectory() ? real : null),
    () => null,
  );

export async function allowedFolder(cwd: unknown, linkedFolders: string[]): Promise<AllowedFolder> {
  const folder = typeof cwd === 'string' && isAbsolute(cwd) ? await realFolder(cwd) : null;
  if (!folder) throw new Error('Checkpoints need a linked project folder.');
  const linked = (await Promise.all(linkedFolders.map(realFolder))).filter(real => real !== null);
  const root = linked.flatMap(real => [real, worktreesFolder(real)]).find(candidate => isInside(folder, candidate));
  if (root) return { folder, root };

  // If a project is linked to a subfolder or a worktree, its task worktrees are beside the main checkout.
  for (const real of linked) {
    const repo = await repository(real);
    if (repo && isInside(folder, worktreesFolder(repo.mainRoot))) return { folder, root: worktreesFolder(repo.mainRoot) };
  }
  throw new Error('Checkpoints only work inside a linked project folder.');
}

export async function checkpointTarget({ folder, root }: AllowedFolder): Promise<Target> {
  const printed = await checkpointGit(folder, ['rev-parse', '--show-toplevel']).catch(() => null);
  if (printed === null) throw new Error((await repositoryProblem(folder)) ?? 'This folder is not a git repository.');
  const top = (await realFolder(printed.replace(/\n$/, ''))) ?? folder;
  // The path is stored in one line of the checkpoint's commit message.
  if (/[\r\n]/.test(top)) throw new Error('Checkpoints cannot be used in a folder whose path contains a line break.');
  const prefix = isInside(root, top) ? relative(top, root).replaceAll(sep, '/') : '';
  return { top, pathspec: prefix || '.' };
}
