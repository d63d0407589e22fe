// The files of rules that agents are started with. They lie in a folder of the app's own, where no other user can change them.
import { existsSync, lstatSync, mkdtempSync, readdirSync, readFileSync, rmSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { writeWhole } from '../../../system/write-file.js';

const POLICY_DIR_PREFIX = 'quorvel-acp-';
const STALE_POLICY_DIR_MS = 24 * 60 * 60 * 1000;

function ignoringFailure(cleanUp: () => void): void {
  try {
    cleanUp();
  } catch {
    // What stays is tried again in a later run.
  }
}

/**
 * All users of the machine may write to the temporary folder. While a folder of theirs is being emptied, they could put a link to
 * this user's files in the place of a part of it; and rules that lie there would be theirs.
 */
function ownFolder(path: string): Stats | null {
  const found = lstatSync(path, { throwIfNoEntry: false });
  const isOwn = found?.isDirectory() === true && found.uid === (process.getuid?.() ?? found.uid);
  return isOwn ? found : null;
}

const holds = (file: string, content: string) => existsSync(file) && readFileSync(file, 'utf8') === content;

export function createPolicyFiles({ tmpDir, now }: { tmpDir: string; now: () => number }) {
  /** Private to this run of the app, and made for the first turn that needs it. */
  let folder: string | undefined;

  function removeIfStale(other: string): void {
    const found = ownFolder(other);
    if (found && now() - found.mtimeMs > STALE_POLICY_DIR_MS) rmSync(other, { recursive: true });
  }

  function sweepStaleFolders(): void {
    for (const name of readdirSync(tmpDir))
      if (name.startsWith(POLICY_DIR_PREFIX)) ignoringFailure(() => removeIfStale(join(tmpDir, name)));
  }

  return {
    /** Answers the file's path. An agent that is reading it never finds half a file. */
    policyFile(name: string, content: string): string {
      if (!folder || !ownFolder(folder)) {
        ignoringFailure(sweepStaleFolders);
        folder = mkdtempSync(join(tmpDir, POLICY_DIR_PREFIX));
      }
      const file = join(folder, name);
      if (!holds(file, content)) writeWhole(file, content);
      return file;
    },

    removePolicyFolder(): void {
      ignoringFailure(() => {
        if (folder && ownFolder(folder)) rmSync(folder, { recursive: true });
      });
    },
  };
}
