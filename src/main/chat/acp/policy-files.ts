// Files with rules for agents, in a private folder where no other user can change them.
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ownFolder, removeOldFolders, removeOwnFolder } from '../../../system/temporary-folder.js';
import { writeWhole } from '../../../system/write-file.js';

const POLICY_DIR_PREFIX = 'quorvel-acp-';
const STALE_POLICY_DIR_MS = 24 * 60 * 60 * 1000;

const holds = (file: string, content: string) => existsSync(file) && readFileSync(file, 'utf8') === content;

export function createPolicyFiles({ tmpDir, now }: { tmpDir: string; now: () => number }) {
  /** Created for the first turn that needs it, and used only by this run of the app. */
  let folder: string | undefined;

  return {
    /** Returns the path of the file. An agent that is reading it never finds an incomplete file. */
    policyFile(name: string, content: string): string {
      if (!folder || !ownFolder(folder)) {
        removeOldFolders(tmpDir, POLICY_DIR_PREFIX, now() - STALE_POLICY_DIR_MS);
        folder = mkdtempSync(join(tmpDir, POLICY_DIR_PREFIX));
      }
      const file = join(folder, name);
      if (!holds(file, content)) writeWhole(file, content);
      return file;
    },

    removePolicyFolder(): void {
      if (folder) removeOwnFolder(folder);
    },
  };
}
