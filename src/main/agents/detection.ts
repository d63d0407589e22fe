// Which of the known tools are installed on this machine, and where.
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { Tool, ToolCatalogue } from '../../contract/tools.js';
import { run } from '../../system/run.js';
import { AGENTS, knownShells, knownWorkspaces } from './known-tools.js';

const LOOKUP_TIMEOUT_MS = 4000;
const CACHE_TTL_MS = 60_000;

/** With `force`, what was found in the last minute does not count. */
export type DetectTools = (force?: boolean) => Promise<ToolCatalogue>;

/** The absolute path of a command as the user's login shell finds it; null when it is not installed. Never fails. */
export async function resolveCommand(command: string, env = process.env): Promise<string | null> {
  if (isAbsolute(command)) return existsSync(command) ? command : null;
  const options = { wholeEnv: env, timeLimit: LOOKUP_TIMEOUT_MS };
  const isWindows = process.platform === 'win32';
  const { ok, out } = await (isWindows
    ? run('where.exe', [command], options)
    : run('/bin/sh', ['-lc', 'command -v -- "$1"', 'sh', command], options));
  if (!ok) return null;
  // A login profile may print a greeting, and an alias is no path.
  const paths = out
    .split('\n')
    .map(line => line.trim())
    .filter(line => isAbsolute(line) && existsSync(line));
  // Beside its shim, npm leaves a shell script without an extension, which Windows cannot start.
  return paths.find(path => isWindows && /\.(exe|cmd|bat)$/i.test(path)) ?? paths[0] ?? null;
}

async function detect(env: NodeJS.ProcessEnv): Promise<ToolCatalogue> {
  async function firstOf(candidates: string[]) {
    for (const candidate of candidates) {
      const path = await resolveCommand(candidate, env);
      if (path) return { installed: true, path };
    }
    return { installed: false, path: null };
  }
  // One group after the other, since each look-up runs the user's login profile.
  const shells = await Promise.all(
    knownShells(env).map(async ({ id, name, candidates }) => ({ id, name, ...(await firstOf(candidates)) })),
  );
  const agents = await Promise.all(
    AGENTS.map(async ({ id, name, vendor, bin }) => ({ id, name, vendor, bin, ...(await firstOf([bin])) })),
  );
  const workspaces = await Promise.all(
    knownWorkspaces(env).map(async ({ id, name, vendor, mode, candidates }) => ({
      id,
      name,
      vendor,
      mode,
      ...(await firstOf(candidates)),
    })),
  );
  return { shells, agents, workspaces };
}

export function createDetection({ env, now }: { env: NodeJS.ProcessEnv; now: () => number }) {
  let last: { at: number; catalogue: Promise<ToolCatalogue> } | undefined;
  const recent = () => (last && now() - last.at < CACHE_TTL_MS ? last.catalogue : undefined);

  const detectTools: DetectTools = (force = false) => {
    if (force || !recent()) last = { at: now(), catalogue: detect(env) };
    return last!.catalogue;
  };

  /** Without a recent catalogue it looks for this one alone: a login shell for every known tool would hold a chat's answer up. */
  async function findAgent(id: string): Promise<Tool> {
    const known = (await recent())?.agents.find(agent => agent.id === id);
    if (known) return known;
    const { name = id, bin } = AGENTS.find(agent => agent.id === id) ?? {};
    const path = bin ? await resolveCommand(bin, env) : null;
    return { id, name, installed: path !== null, path };
  }

  return { detectTools, findAgent };
}
