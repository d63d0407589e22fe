// Which of the known tools are installed on this machine, and where.
import { existsSync } from 'node:fs';
import { basename, delimiter, isAbsolute, join } from 'node:path';
import { AGENTS } from '../../contract/agent-tools.js';
import type { Tool, ToolCatalogue } from '../../contract/tools.js';
import { onPath } from '../../system/on-path.js';
import { remembered } from '../../system/remembered.js';
import { run } from '../../system/run.js';
import { askInteractiveShell } from './interactive-shell.js';
import { knownShells, knownWorkspaces } from './known-tools.js';
import { claudeLogin } from './usage/claude.js';

const LOOKUP_TIMEOUT_MS = 4000;
const CACHE_TTL_MS = 60_000;

export type Detection = ReturnType<typeof createDetection>;

/** The paths of installed commands, by their names. A command that was given by its path stands under that path. */
type Found = Map<string, string>;

// The user's start files come first. They may end in the middle of a line, or leave the shell to exit at the first failure.
const LOOK_UP_EACH = 'set +e; echo; for name do command -v -- "$name"; done';
const PLAIN_NAME = /^[\w.+-]+$/;

/** A greeting is no path. An alias counts if it only leads to a program. */
const pathsIn = (output: string) =>
  output
    .split('\n')
    .map(line => line.trim().replace(/^alias [^=]+='?([^']*)'?$/, '$1'))
    .filter(line => isAbsolute(line) && existsSync(line));

function foundIn(output: string, names: string[]): Found {
  const paths = pathsIn(output);
  return new Map(names.flatMap(name => paths.filter(path => basename(path) === name).map(path => [name, path] as const)));
}

async function findOnWindows(command: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const paths = pathsIn((await run('where.exe', [command], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS })).out);
  // Beside its shim, npm leaves a shell script without an extension, which Windows cannot start.
  return paths.find(path => /\.(exe|cmd|bat)$/i.test(path)) ?? paths[0];
}

/** One login shell looks for all commands, since the user's profile may take a second to run. */
async function findByLoginShell(names: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const { out } = await run('/bin/sh', ['-lc', LOOK_UP_EACH, 'sh', ...names], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS });
  return foundIn(out, names);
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

/** Debian's profile drops the search path that the app was started with, so what the login shell misses is looked for there. */
async function findInstalled(commands: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const found = await resolveCommands(commands, env);
  const missing = commands.filter(command => !isAbsolute(command) && !found.has(command));
  return new Map([...found, ...(await findOnPath(missing, env))]);
}

async function findOnPath(names: string[], env: NodeJS.ProcessEnv): Promise<Found> {
  const paths = await Promise.all(names.map(async name => [name, await onPath([name], env)] as const));
  return new Map(paths.flatMap(([name, path]) => (path ? [[name, path] as const] : [])));
}

/** These variables describe the shell that was asked, not what its user has set up. */
const NOT_ADOPTED = ['_', 'GPG_TTY', 'OLDPWD', 'PWD', 'SHLVL', 'TERM'];

const searchPathOf = ({ PATH = '' }: NodeJS.ProcessEnv): string[] => PATH.split(delimiter).filter(Boolean);
const searchPath = (...folders: string[]): string => [...new Set(folders)].join(delimiter);

/**
 * What the user can start by name in the app's own terminal, because it lies on that shell's search path or an alias leads to it,
 * and the variables that this shell exports.
 */
async function askTerminal(env: NodeJS.ProcessEnv, home: string): Promise<{ found: Found; exported: NodeJS.ProcessEnv }> {
  const [shell] = knownShells(env).flatMap(({ candidates, args }) =>
    candidates.filter(path => isAbsolute(path) && existsSync(path)).map(path => ({ path, args })),
  );
  if (!shell || process.platform === 'win32') return { found: new Map(), exported: {} };
  const names = commandsOf(env).filter(command => PLAIN_NAME.test(command));
  // It may be any shell, so this uses nothing that only some of them know. A value may have several lines.
  const script = ['set +e', String.raw`printf '\0'`, 'env -0', 'echo', ...names.map(name => `command -v ${name}`)].join('; ');
  const [, ...parts] = (await askInteractiveShell(shell, script, { cwd: home, env })).split('\0');
  const output = parts.pop() ?? '';
  const variables = parts.map(part => [part.slice(0, part.indexOf('=')), part.slice(part.indexOf('=') + 1)] as const);
  const exported = Object.fromEntries(variables.filter(([name]) => !NOT_ADOPTED.includes(name)));
  // In the chat, Claude Code prefers this key to the user's login, and would bill it without a question.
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
  /** What shells get. Their start files leave out what a variable says is done, so it has none that only those export. */
  const shellEnv = { ...appEnv };
  /** What agent tools get. */
  const env = { ...appEnv };

  /**
   * An app that was started from a desktop menu has read no .bashrc or .zshrc, where many keep the keys of their agent tools, and
   * the folders in which git's hooks find Node.js. Agents get all that as in a terminal. Git and gh get the folders alone, and so
   * keep their logins. What the app has had from its start stays.
   */
  async function findInTerminal(): Promise<Found> {
    const { found, exported } = await askTerminal(shellEnv, home);
    // A relative folder would lead into whichever repository a program works in.
    const folders = searchPathOf(exported).filter(isAbsolute);
    if (folders.length > 0) {
      appEnv['PATH'] = searchPath(...searchPathOf(appEnv), ...folders);
      Object.assign(env, exported, shellEnv, { PATH: searchPath(...folders, ...searchPathOf(shellEnv)) });
    }
    return found;
  }

  /** Lacks what only the shell of the app's terminals finds. That shell may take seconds to start. */
  const findAtOnce = remembered(CACHE_TTL_MS, () => findInstalled(commandsOf(env), env), now);
  /** Asked once in each run of the app, whenever the user looks again, and when something that it has found is gone. */
  const terminalFinds = remembered(Infinity, findInTerminal, now);

  /** With `force`, what was found before does not count. */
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
   * Answers as soon as this tool can start. Other tools may then count as missing although they are installed. An agent may need
   * a variable that only the user's shell exports, such as its key, and so waits for that shell.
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
    return isThere(catalogue) ? catalogue : detectTools(true); // the user may have installed it since
  }

  async function findAgent(id: string): Promise<Tool> {
    const known = (await catalogueWith(id)).agents.find(agent => agent.id === id);
    return known ?? { id, name: id, installed: false, path: null };
  }

  return { env, shellEnv, detectTools, catalogueWith, findAgent };
}
