// A working copy that a test or the demo changes as a person would.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { devNull } from 'node:os';
import { dirname, join } from 'node:path';

/** Git as on a new computer whose user has a name. This computer's own configuration is ignored. */
export const PLAIN_GIT = {
  GIT_CONFIG_GLOBAL: devNull,
  GIT_CONFIG_NOSYSTEM: '1',
  LANGUAGE: 'en',
  GIT_AUTHOR_NAME: 'Ann Lee',
  GIT_AUTHOR_EMAIL: 'ann@quorvel.test',
  GIT_COMMITTER_NAME: 'Ann Lee',
  GIT_COMMITTER_EMAIL: 'ann@quorvel.test',
};

export type Checkout = ReturnType<typeof checkoutAt>;

/** If the checkout has its origin on the GitHub stand-in, `env` is that of the stand-in. */
export function checkoutAt(folder: string, env: Record<string, string> = {}) {
  const environment = { PATH: process.env['PATH'], ...PLAIN_GIT, ...env };
  const git = (...args: string[]): string =>
    execFileSync('git', args, { cwd: folder, env: environment, encoding: 'utf8', stdio: 'pipe', maxBuffer: Infinity }).trimEnd();

  function write(files: Record<string, string | Uint8Array>): void {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), content);
    }
  }

  return {
    folder,
    git,
    write,
    read: (path: string): string => readFileSync(join(folder, path), 'utf8'),
    /** Writes the files, commits all changes, and returns the commit's hash. */
    commit(message: string, files: Record<string, string | Uint8Array> = {}): string {
      write(files);
      git('add', '-A');
      git('commit', '--quiet', '--allow-empty', '-m', message);
      return git('rev-parse', 'HEAD');
    },
  };
}
