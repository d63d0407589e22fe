// OpenCode takes its MCP server and its model only from a file in the project. The app writes one, and removes it
// when it quits: the bridge that the file names is gone then.
import { existsSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { listOf, textOf } from '../../contract/values.js';
import { isFolder } from '../../system/is-folder.js';
import { writeWhole } from '../../system/write-file.js';
import { TERMINAL_HEADER, TERMINAL_VARIABLE } from '../bridge/info.js';
import { hideFromGit } from '../git/hide-from-git.js';
import { isOwnFolder, ownFolder, readRepositoryFile } from '../git/repository-files.js';
import type { Settings } from '../settings.js';

const SETTING = 'openCodeConfigs';
const OPENCODE_DIR = '.opencode';
const OPENCODE_FILE = 'opencode.json';
/** Says that the configuration beside it is the app's. Whoever deletes it takes the configuration over. */
const OPENCODE_MARKER = '.quorvel-managed';
const OPENCODE_ROOT_FILES = ['opencode.json', 'opencode.jsonc'];
const OPENCODE_TRACKED_MAX = 200;
const SCHEMA_URL = 'https://opencode.ai/config.json';
/** OpenCode fills the variables in, so that the token never lies in the user's repository. */
const HEADERS = { Authorization: 'Bearer {env:QUORVEL_API_TOKEN}', [TERMINAL_HEADER]: `{env:${TERMINAL_VARIABLE}}` };

/** OpenCode also reads a file that the app does not, such as one behind a link to the user's home folder. That one may name it. */
async function mayNameBridge(folder: string, name: string): Promise<boolean> {
  const file = await readRepositoryFile(folder, name);
  if (file.problem === undefined) return /"quorvel"\s*:/.test(file.bytes.toString());
  return file.problem !== 'missing' && file.problem !== 'broken link';
}

/** The user's own configuration, when it would get in the way of ours. */
async function ownConfigIn(folder: string): Promise<string | undefined> {
  const inTheWay = await Promise.all(OPENCODE_ROOT_FILES.map(name => mayNameBridge(folder, name)));
  const rootFile = OPENCODE_ROOT_FILES.find((_, i) => inTheWay[i]);
  const has = (name: string) => existsSync(join(folder, OPENCODE_DIR, name));
  return rootFile ?? (has(OPENCODE_FILE) && !has(OPENCODE_MARKER) ? `${OPENCODE_DIR}/${OPENCODE_FILE}` : undefined);
}

/** Removes the app's configuration from an `.opencode` folder, and leaves the user's own as it is. */
function removeConfig(dir: string): void {
  if (!isOwnFolder(dirname(dir), OPENCODE_DIR) || !existsSync(join(dir, OPENCODE_MARKER))) return;
  try {
    for (const name of [OPENCODE_FILE, OPENCODE_MARKER]) rmSync(join(dir, name), { force: true });
    rmdirSync(dir);
  } catch {
    // The folder holds other files, or one of ours is locked.
  }
}

export type OpenCodeConfigs = ReturnType<typeof createOpenCodeConfigs>;

export function createOpenCodeConfigs({ settings, home }: { settings: Settings; home: string }) {
  const recorded = () => listOf(settings.get(SETTING)).map(textOf).filter(Boolean);

  return {
    /** With neither a model nor the bridge, what an earlier start has left in the folder goes. */
    async writeOpenCodeConfig(folder: string, { model, mcpUrl }: { model: string | undefined; mcpUrl: string | undefined }) {
      // In the home folder, a plain OpenCode keeps the user's own set-up.
      if (!isFolder(folder) || resolve(folder).toLowerCase() === resolve(home).toLowerCase()) return;
      if (!model && !mcpUrl) return removeConfig(join(folder, OPENCODE_DIR));
      const usersFile = await ownConfigIn(folder);
      if (usersFile)
        throw new Error(
          `This folder keeps its own OpenCode config (${usersFile}), so OpenCode would not report to this Quorvel. Start another agent here, or move that file aside.`,
        );
      const quorvel = { type: 'remote', url: mcpUrl, enabled: true, headers: HEADERS };
      const config = { $schema: SCHEMA_URL, model, mcp: mcpUrl ? { quorvel } : undefined };
      const dir = ownFolder(folder, OPENCODE_DIR);
      // The marker comes first: a configuration without one would pass for the user's.
      writeWhole(join(dir, OPENCODE_MARKER), 'Written by the Quorvel desktop app for agents it starts here.\n');
      writeWhole(join(dir, OPENCODE_FILE), JSON.stringify(config, null, 2));
      settings.set({ [SETTING]: [...recorded().filter(other => other !== dir), dir].slice(-OPENCODE_TRACKED_MAX) });
      await hideFromGit(folder, [`${OPENCODE_DIR}/${OPENCODE_FILE}`, `${OPENCODE_DIR}/${OPENCODE_MARKER}`]);
    },

    cleanupOpenCodeConfigs(): void {
      const dirs = recorded();
      for (const dir of dirs) removeConfig(dir);
      if (dirs.length > 0) settings.set({ [SETTING]: [] });
    },
  };
}
