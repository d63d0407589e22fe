// Undo points for the folder of a terminal tab. They never change the user's index, stash, branches or HEAD.
import type { Handlers } from '../../../contract/channels.js';
import { textOf } from '../../../contract/values.js';
import { isFolder } from '../../../system/is-folder.js';
import { createKeyedQueue } from '../../../contract/keyed-queue.js';
import { checkpointDiff } from './changes.js';
import { readCheckpoint, deleteCheckpoints, createCheckpoint, scopeRefs } from './refs.js';
import { revertCheckpoint } from './revert.js';
import { takeSnapshot } from './snapshot.js';
import { allowedFolder, checkpointTarget } from './target.js';

/** The scope becomes a part of a ref's name. */
const SCOPE_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;
const MAX_NUMBER = 1_000_000_000;

function assertScope(scope: unknown): void {
  if (!SCOPE_PATTERN.test(textOf(scope))) throw new Error('Invalid checkpoint scope.');
}

function validNumber(given: unknown): number {
  const n = Number(given);
  if (!Number.isInteger(n) || n < 1 || n > MAX_NUMBER) throw new Error('Invalid checkpoint.');
  return n;
}

async function clearScope(folder: string, scope: string): Promise<number> {
  const checkpoints = await scopeRefs(folder, scope);
  await deleteCheckpoints(folder, scope, checkpoints);
  return checkpoints.length;
}

export function checkpointHandlers(linkedFolders: () => string[]): Handlers<'checkpoints'> {
  /** Two checkpoints of a scope never get the same number, and none is created in the middle of a revert. */
  const withScopeLock = createKeyedQueue();
  /** The app can close a hundred tabs as it starts. If all their git processes ran at once, they would slow it down. */
  const clearInTurn = createKeyedQueue();
  const targetOf = async (cwd: string) => checkpointTarget(await allowedFolder(cwd, linkedFolders()));

  return {
    async 'checkpoints:create'(scope, cwd, label) {
      assertScope(scope);
      return withScopeLock(scope, async () => {
        const target = await targetOf(cwd);
        return createCheckpoint(target.top, scope, await takeSnapshot(target), textOf(label));
      });
    },

    async 'checkpoints:list'(scope, cwd) {
      assertScope(scope);
      const target = await checkpointTarget(await allowedFolder(cwd, linkedFolders())).catch(() => null);
      return target ? (await scopeRefs(target.top, scope)).toReversed() : [];
    },

    async 'checkpoints:diff'(scope, cwd, given) {
      assertScope(scope);
      const n = validNumber(given);
      const target = await targetOf(cwd);
      return checkpointDiff(target, await readCheckpoint(target.top, scope, n));
    },

    async 'checkpoints:revert'(scope, cwd, given) {
      assertScope(scope);
      const n = validNumber(given);
      return withScopeLock(scope, async () => revertCheckpoint(await targetOf(cwd), scope, n));
    },

    async 'checkpoints:clear'(scope, cwd) {
      assertScope(scope);
      return clearInTurn('', () =>
        withScopeLock(scope, async () => {
          if (isFolder(cwd)) return clearScope((await targetOf(cwd)).top, scope);
          // If a worktree was removed, its checkpoints are still in its repository, which is one of these.
          let cleared = 0;
          for (const folder of linkedFolders()) cleared += await clearScope(folder, scope).catch(() => 0);
          return cleared;
        }),
      );
    },
  };
}
