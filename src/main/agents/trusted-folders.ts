// Agent tools ask whether to trust a folder before they first start in it. This reads the answers that the tools have saved.
import { existsSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { parse } from 'smol-toml';
import { recordOf } from '../../contract/values.js';
import { isInside } from '../../system/inside.js';
import { realPath } from '../../system/real-path.js';
import { repository } from '../git/repository.js';

export interface Machine {
  env: NodeJS.ProcessEnv;
  home: string;
}

export const CLAUDE_TRUST_KEY = 'hasTrustDialogAccepted';
export const CODEX_TRUSTED = 'trusted';

export function claudeConfigFile({ env, home }: Machine): string {
  const legacy = join(env['CLAUDE_CONFIG_DIR'] || join(home, '.claude'), '.config.json');
  const name = env['CLAUDE_CODE_CUSTOM_OAUTH_URL'] ? '.claude-custom-oauth.json' : '.claude.json';
  return existsSync(legacy) ? legacy : join(env['CLAUDE_CONFIG_DIR'] || home, name);
}

export const codexConfigFile = ({ env, home }: Machine): string => join(env['CODEX_HOME'] || join(home, '.codex'), 'config.toml');

function trustedFolders(toolId: string, machine: Machine): string[] | null {
  const foldersWith = (config: unknown, key: string, answer: unknown) =>
    Object.entries(recordOf(recordOf(config)['projects'])).flatMap(([path, entry]) =>
      recordOf(entry)[key] === answer ? path : [],
    );
  try {
    if (toolId === 'claude')
      return foldersWith(JSON.parse(readFileSync(claudeConfigFile(machine), 'utf8')), CLAUDE_TRUST_KEY, true);
    if (toolId === 'codex')
      return foldersWith(parse(readFileSync(codexConfigFile(machine), 'utf8')), 'trust_level', CODEX_TRUSTED);
    return null;
  } catch {
    return []; // the tool has never been started, or cannot read its file either and so will ask again
  }
}

/**
 * If the tool starts in `folder`, it may ask whether the user trusts a folder. Returns the folder that it would ask about; null
 * if it would not ask, or if the app cannot tell. Trust in a folder covers everything in it except repositories. Trust in a
 * repository's main checkout covers its worktrees.
 */
export async function folderToTrust(toolId: string, folder: string, machine: Machine): Promise<string | null> {
  const trusted = trustedFolders(toolId, machine)?.map(realPath);
  if (!trusted) return null;
  const real = realPath(folder);
  const repo = await repository(real);
  const covers = (path: string) => isInside(real, path) && (!repo || isInside(path, repo.root));
  const isTrusted = trusted.some(path => covers(path) || (repo && relative(path, repo.mainRoot) === ''));
  return isTrusted ? null : (repo?.mainRoot ?? real);
}
