// OpenCode reads its MCP server and its model only from a file in the project. The app writes that file, and removes it when it
// quits, since the bridge ends too.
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
/** Marks the configuration in this folder as the app's. A user who deletes the marker keeps the configuration. */
const OPENCODE_MARKER = '.quorvel-managed';
const OPENCODE_ROOT_FILES = ['opencode.json', 'opencode.jsonc'];
const OPENCODE_TRACKED_MAX = 200;
const SCHEMA_URL = 'https://opencode.ai/config.json';
/** OpenCode replaces the variables, so the token is never stored in the user's repository. */
const HEADERS = { Authorization: 'Bearer {env:QUORVEL_API_TOKEN}', [TERMINAL_HEADER]: `{env:${TERMINAL_VARIABLE}}` };

/** Whether this file may name the bridge. OpenCode also reads files that the app does not, such as links to elsewhere. */
async function mayNameBridge(folder: string, name: string): Promise<boolean> {
  const file = await readRepositoryFile(folder, name);
  if (file.problem === undefined) return /"quorvel"\s*:/.test(file.bytes.toString());
  return file.problem !== 'missing' && file.problem !== 'broken link';
}

/** The user's own configuration file, if it would override ours. */
async function ownConfigIn(folder: string): Promise<string | undefined> {
  const inTheWay = await Promise.all(OPENCODE_ROOT_FILES.map(name => mayNameBridge(folder, name)));
  const rootFile = OPENCODE_ROOT_FILES.find((_, i) => inTheWay[i]);
  const has = (name: string) => existsSync(join(folder, OPENCODE_DIR, name));
  return rootFile ?? (has(OPENCODE_FILE) && !has(OPENCODE_MARKER) ? `${OPENCODE_DIR}/${OPENCODE_FILE}` : undefined);
}

/** Removes the app's configuration from an `.opencode` folder, but never the user's own. */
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
    /** Without a model and the bridge, removes the configuration of an earlier start. */
    async writeOpenCodeConfig(folder: string, { model, mcpUrl }: { model: string | undefined; mcpUrl: string | undefined }) {
      // In the home folder, this would change the configuration that the user has for all projects.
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
      // The marker is written first: a configuration without one would be taken for the user's.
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
