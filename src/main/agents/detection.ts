// Which of the known tools are installed on this machine, and where.
import { existsSync } from 'node:fs';
import { basename, delimiter, isAbsolute, join } from 'node:path';
import { AGENTS } from '../../contract/agent-tools.js';
import type { Tool, ToolCatalogue } from '../../contract/tools.js';
import { onPath } from '../../system/on-path.js';
import { realPath } from '../../system/real-path.js';
import { remembered } from '../../system/remembered.js';
import { run } from '../../system/run.js';
import { askInteractiveShell } from './interactive-shell.js';
import { knownShells, knownWorkspaces } from './known-tools.js';
import { claudeLogin } from './usage/claude.js';

const LOOKUP_TIMEOUT_MS = 4000;
const CACHE_TTL_MS = 60_000;

export type Detection = ReturnType<typeof createDetection>;

/** The paths of installed commands, by name. A command that was given as a path has that path as its name. */
type Found = Map<string, string>;

// The user's start files run first. They may end in the middle of a line, or make the shell exit at the first failure.
const LOOK_UP_EACH = 'set +e; echo; for name do command -v -- "$name"; done';
const PLAIN_NAME = /^[\w.+-]+$/;

/** Most Linux desktops have a screen reader whose name is that of a workspace tool. It may also be found as /bin/orca. */
const isScreenReader = (path: string) => realPath(path) === '/usr/bin/orca';

/** Skips other output, such as a greeting. An alias counts if it is only a path to a program. */
const pathsIn = (output: string) =>
  output
    .split('\n')
    .map(line => line.trim().replace(/^alias [^=]+='?([^']*)'?$/, '$1'))
    .filter(line => isAbsolute(line) && existsSync(line) && !isScreenReader(line));

function foundIn(output: string, names: string[]): Found {
  const paths = pathsIn(output);
  return new Map(names.flatMap(name => paths.filter(path => basename(path) === name).map(path => [name, path] as const)));
}

async function findOnWindows(command: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const paths = pathsIn((await run('where.exe', [command], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS })).stdout);
  // Beside its shim, npm creates a shell script without an extension, which Windows cannot start.
  return paths.find(path => /\.(exe|cmd|bat)$/i.test(path)) ?? paths[0];
}

/** Looks for all commands in one login shell, since the user's profile may take a second to run. */
async function findByLoginShell(names: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const { stdout } = await run('/bin/sh', ['-lc', LOOK_UP_EACH, 'sh', ...names], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS });
  return foundIn(stdout, names);
}

async function resolveCommands(commands: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const names = commands.filter(command => !isAbsolute(command));
  const existing = commands.filter(command => isAbsolute(command) && existsSync(command)).map(path => [path, path] as const);
  if (names.length === 0) return new Map(existing);
  if (process.platform !== 'win32') return new Map([...existing, ...(await findByLoginShell(names, env))]);
  const paths = await Promise.all(names.map(async name => [name, await findOnWindows(name, env)] as const));
  return new Map([...existing, ...paths.flatMap(([name, path]) => (path ? [[name, path] as const] : []))]);
}

/** The absolute path of a command as the user's login shell finds it; null when it is not installed. Never fails. */
export const resolveCommand = async (command: string, env = process.env): Promise<string | null> =>
  (await resolveCommands([command], env)).get(command) ?? null;

/** Also looks on the search path with which the app was started, since Debian's profile drops it. */
async function findInstalled(commands: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const found = await resolveCommands(commands, env);
  const missing = commands.filter(command => !isAbsolute(command) && !found.has(command));
  return new Map([...found, ...(await findOnPath(missing, env))]);
}

async function findOnPath(names: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const paths = await Promise.all(names.map(async name => [name, await onPath([name], env, isScreenReader)] as const));
  return new Map(paths.flatMap(([name, path]) => (path ? [[name, path] as const] : [])));
}

/**
 * With these, a shell takes itself to be inside of tmux, GNU Screen and Zellij. The socket of tmux must be a path that cannot
 * exist, since tmux deletes whatever file it finds there.
 */
const INSIDE_MULTIPLEXER = { TMUX: '/dev/null/none,0,0', STY: '0.none', ZELLIJ: '0' };
/** These variables describe the shell that was asked, not the user's setup. */
const NOT_ADOPTED = ['_', 'GPG_TTY', 'OLDPWD', 'PWD', 'SHLVL', 'TERM', ...Object.keys(INSIDE_MULTIPLEXER)];
/** Loads nvm if the start files leave that to the first use of `node`. A program of that name might download a Node.js. */
const LOAD_NVM = 'command -v node | grep -qx node && node -v';

const searchPathOf = ({ PATH = '' }: NodeJS.ProcessEnv): string[] => PATH.split(delimiter).filter(Boolean);
const searchPath = (...folders: string[]): string => [...new Set(folders)].join(delimiter);

/** Asks the shell of the app's own terminal which tools the user can start there by name, and which variables it exports. */
async function askTerminal(env: NodeJS.ProcessEnv, home: string): Promise<{ found: Found; exported: NodeJS.ProcessEnv }> {
  const [shell] = knownShells(env).flatMap(({ candidates, args }) =>
    candidates.filter(path => isAbsolute(path) && existsSync(path)).map(path => ({ path, args })),
  );
  if (!shell || process.platform === 'win32') return { found: new Map(), exported: {} };
  const names = commandsOf(env).filter(command => PLAIN_NAME.test(command));
  const lookUpAll = names.map(name => `command -v ${name}`);
  // This has to work in any shell. A value may have several lines.
  const script = ['set +e', LOAD_NVM, String.raw`printf '\0'`, 'env -0', 'echo', ...lookUpAll].join('; ');
  const ask = (more: NodeJS.ProcessEnv) => askInteractiveShell(shell, script, { cwd: home, env: { ...env, ...more } });
  let answer = await ask({});
  // The start files may have replaced the shell by tmux, which ends at once here. Not all are asked this way, as some add their
  // folders only outside of it.
  if (answer?.includes('\0') === false) answer = await ask(INSIDE_MULTIPLEXER);
  const [, ...parts] = answer?.split('\0') ?? [];
  const output = parts.pop() ?? '';
  const variables = parts.map(part => [part.slice(0, part.indexOf('=')), part.slice(part.indexOf('=') + 1)] as const);
  const exported = Object.fromEntries(variables.filter(([name]) => !NOT_ADOPTED.includes(name)));
  // In the chat, Claude Code would prefer this key to the user's login, and bill it without asking.
  if (await claudeLogin(exported['CLAUDE_CONFIG_DIR'] || join(home, '.claude'), home)) delete exported['ANTHROPIC_API_KEY'];
  return { found: new Map([...foundIn(output, names), ...(await findOnPath(names, { PATH: exported['PATH'] }))]), exported };
}

const commandsOf = (env: NodeJS.ProcessEnv) => [
  ...AGENTS.map(({ bin }) => bin),
  ...[...knownShells(env), ...knownWorkspaces(env)].flatMap(({ candidates }) => candidates),
];

function catalogueOf(found: Found, env: NodeJS.ProcessEnv): ToolCatalogue {
  function firstOf(candidates: string[]) {
    const path = candidates.map(candidate => found.get(candidate)).find(each => each && existsSync(each)) ?? null;
    return { installed: path !== null, path };
  }
  return {
    shells: knownShells(env).map(({ id, name, candidates }) => ({ id, name, ...firstOf(candidates) })),
    agents: AGENTS.map(({ id, name, vendor, bin }) => ({ id, name, vendor, bin, ...firstOf([bin]) })),
    workspaces: knownWorkspaces(env).map(({ id, name, vendor, mode, candidates }) => ({
      id,
      name,
      vendor,
      mode,
      ...firstOf(candidates),
    })),
  };
}

export interface DetectionOptions {
  /** The app's own variables. */
  env: NodeJS.ProcessEnv;
  /** The user's home folder. */
  home: string;
  now: () => number;
}

export function createDetection({ env: appEnv, home, now }: DetectionOptions) {
  /** The variables for shells, without those that only start files export: with them, a start file may skip its work. */
  const shellEnv = { ...appEnv };
  /** The variables for agent tools. */
  const env = { ...appEnv };

  /**
   * Adds what the terminal's shell exports. An app that was started from a desktop menu has read no .bashrc or .zshrc, where many
   * users keep their agents' keys and the folders in which git's hooks find Node.js. Agents get all of it. Git and gh get only
   * the folders, and so keep their logins. The variables with which the app was started do not change.
   */
  async function findInTerminal(): Promise<Found> {
    const { found, exported } = await askTerminal(shellEnv, home);
    // A relative folder would depend on the repository in which a program runs.
    const folders = searchPathOf(exported).filter(isAbsolute);
    if (folders.length > 0) {
      appEnv['PATH'] = searchPath(...searchPathOf(appEnv), ...folders);
      Object.assign(env, exported, shellEnv, { PATH: searchPath(...folders, ...searchPathOf(shellEnv)) });
    }
    return found;
  }

  /** The tools that can be found without the terminal's shell, which may take seconds to start. */
  const findAtOnce = remembered(CACHE_TTL_MS, () => findInstalled(commandsOf(env), env), now);
  /** Runs once, and again when the user looks for tools, or when something that it has found no longer exists. */
  const terminalFinds = remembered(Infinity, findInTerminal, now);

  /** `force` ignores what was found before. */
  async function detectTools(force = false): Promise<ToolCatalogue> {
    if (force) {
      findAtOnce.forget();
      terminalFinds.forget();
    }
    const finds = await Promise.all([terminalFinds(), findAtOnce()]);
    // An update of Node.js by nvm moves the agents that npm has installed.
    if (!force && [...finds[0].values()].some(path => !existsSync(path))) return detectTools(true);
    return catalogueOf(new Map(finds.flatMap(found => [...found])), env);
  }

  /**
   * Returns as soon as this tool is found. Other tools may then count as missing although they are installed. For an agent it
   * waits for the terminal's shell, since the agent may need a variable that only this shell exports, such as its key.
   */
  async function catalogueWith(toolId: string): Promise<ToolCatalogue> {
    const isThere = (catalogue: ToolCatalogue) =>
      Object.values(catalogue)
        .flat()
        .some(({ id, installed }: Tool) => id === toolId && installed);
    const isAgent = AGENTS.some(({ id }) => id === toolId);
    const atOnce = isAgent ? null : catalogueOf(await findAtOnce(), env);
    if (atOnce && isThere(atOnce)) return atOnce;
    const catalogue = await detectTools();
    return isThere(catalogue) ? catalogue : detectTools(true); // it may have been installed since
  }

  async function findAgent(id: string): Promise<Tool> {
    const known = (await catalogueWith(id)).agents.find(agent => agent.id === id);
    return known ?? { id, name: id, installed: false, path: null };
  }

  return { env, shellEnv, detectTools, catalogueWith, findAgent };
}
