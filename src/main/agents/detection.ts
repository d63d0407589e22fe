// Which of the known tools are installed on this machine, and where.
import { existsSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import { AGENTS } from '../../contract/agent-tools.js';
import type { Tool, ToolCatalogue } from '../../contract/tools.js';
import { onPath } from '../../system/on-path.js';
import { run } from '../../system/run.js';
import { knownShells, knownWorkspaces } from './known-tools.js';

const LOOKUP_TIMEOUT_MS = 4000;
const CACHE_TTL_MS = 60_000;

/** With `force`, what was found in the last minute does not count. */
export type DetectTools = (force?: boolean) => Promise<ToolCatalogue>;

const LOOK_UP_EACH = 'for name do command -v -- "$name"; done';

/** A login profile may print a greeting, and an alias is no path. */
const pathsIn = (output: string) =>
  output
    .split('\n')
    .map(line => line.trim())
    .filter(line => isAbsolute(line) && existsSync(line));

async function findOnWindows(command: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const paths = pathsIn((await run('where.exe', [command], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS })).out);
  // Beside its shim, npm leaves a shell script without an extension, which Windows cannot start.
  return paths.find(path => /\.(exe|cmd|bat)$/i.test(path)) ?? paths[0];
}

/** One login shell looks for all of them, since the user's profile may take a second to run. */
async function findByLoginShell(names: string[], env: NodeJS.ProcessEnv): Promise<(string | undefined)[]> {
  const { out } = await run('/bin/sh', ['-lc', LOOK_UP_EACH, 'sh', ...names], { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS });
  const paths = pathsIn(out);
  return names.map(name => paths.findLast(path => basename(path) === name));
}

/** The absolute path of each command that is installed. */
async function resolveCommands(commands: string[], env: NodeJS.ProcessEnv): Promise<Map<string, string | undefined>> {
  const found = new Map<string, string | undefined>(
    commands.filter(command => isAbsolute(command) && existsSync(command)).map(path => [path, path]),
  );
  const names = commands.filter(command => !isAbsolute(command));
  if (names.length === 0) return found;
  const isWindows = process.platform === 'win32';
  const paths = await (isWindows ? Promise.all(names.map(name => findOnWindows(name, env))) : findByLoginShell(names, env));
  names.forEach((name, index) => found.set(name, paths[index]));
  return found;
}

/** The absolute path of a command as the user's login shell finds it; null when it is not installed. Never fails. */
export const resolveCommand = async (command: string, env = process.env): Promise<string | null> =>
  (await resolveCommands([command], env)).get(command) ?? null;

/**
 * A login shell misses what only an interactive one adds, such as nvm's folder, and Debian's profile also drops the search path
 * that the app was started with. So what it does not find is looked for there.
 */
async function findInstalled(commands: string[], env: NodeJS.ProcessEnv): Promise<Map<string, string | undefined>> {
  const found = await resolveCommands(commands, env);
  const missing = commands.filter(command => !isAbsolute(command) && !found.get(command));
  await Promise.all(missing.map(async name => found.set(name, (await onPath([name], env)) ?? undefined)));
  return found;
}

async function detect(env: NodeJS.ProcessEnv): Promise<ToolCatalogue> {
  const [shells, workspaces] = [knownShells(env), knownWorkspaces(env)];
  const commands = [...AGENTS.map(({ bin }) => bin), ...[...shells, ...workspaces].flatMap(({ candidates }) => candidates)];
  const found = await findInstalled(commands, env);
  function firstOf(candidates: string[]) {
    const path = candidates.map(candidate => found.get(candidate)).find(Boolean) ?? null;
    return { installed: path !== null, path };
  }
  return {
    shells: shells.map(({ id, name, candidates }) => ({ id, name, ...firstOf(candidates) })),
    agents: AGENTS.map(({ id, name, vendor, bin }) => ({ id, name, vendor, bin, ...firstOf([bin]) })),
    workspaces: workspaces.map(({ id, name, vendor, mode, candidates }) => ({ id, name, vendor, mode, ...firstOf(candidates) })),
  };
}

export function createDetection({ env, now }: { env: NodeJS.ProcessEnv; now: () => number }) {
  let last: { at: number; catalogue: Promise<ToolCatalogue> } | undefined;
  const recent = () => (last && now() - last.at < CACHE_TTL_MS ? last.catalogue : undefined);

  const detectTools: DetectTools = (force = false) => {
    if (force || !recent()) last = { at: now(), catalogue: detect(env) };
    return last!.catalogue;
  };

  /** A catalogue that is not recent is not made anew for this: on Windows that takes a program for every known tool. */
  async function findAgent(id: string): Promise<Tool> {
    const known = (await recent())?.agents.find(agent => agent.id === id);
    if (known) return known;
    const { name = id, bin } = AGENTS.find(agent => agent.id === id) ?? {};
    const path = (bin && (await findInstalled([bin], env)).get(bin)) || null;
    return { id, name, installed: path !== null, path };
  }

  return { detectTools, findAgent };
}
