// How much of each plan's limits is used, with one row for each login of Claude Code and Codex.
import { join, resolve } from 'node:path';
import type { AgentAccount } from '../../../contract/accounts.js';
import { agentOf } from '../../../contract/agent-tools.js';
import type { LoginUsage, ProviderUsage } from '../../../contract/usage.js';
import { isInside } from '../../../system/inside.js';
import type { Detection } from '../detection.js';
import { claudeLogin, createClaudeUsage } from './claude.js';
import { codexUsage } from './codex.js';

interface UsageOptions extends Pick<Detection, 'detectTools'> {
  listAccounts: () => AgentAccount[];
  env: NodeJS.ProcessEnv;
  home: string;
  now: () => number;
}

export function createProviderUsage({ detectTools, listAccounts, env, home: givenHome, now }: UsageOptions) {
  const home = resolve(givenHome);
  const claudeUsage = createClaudeUsage({ env, home, now });
  const shown = (folder: string) => (isInside(folder, home) ? `~${folder.slice(home.length)}` : folder);

  /** The tool's default folder comes first. */
  function foldersOf(kind: AgentAccount['kind']): string[] {
    const standard = join(home, `.${kind}`);
    const saved = listAccounts().filter(account => account.kind === kind);
    return [
      ...new Set(
        [env[agentOf(kind).accountVariable] || standard, standard, ...saved.map(({ dir }) => dir)].map(folder => resolve(folder)),
      ),
    ];
  }

  async function claudeRows(): Promise<LoginUsage[]> {
    const path = (await detectTools()).agents.find(({ id }) => id === 'claude')?.path ?? null;
    const rows = foldersOf('claude').map(async (folder, index): Promise<LoginUsage[]> => {
      const isDefault = index === 0;
      const login = await claudeLogin(folder, home);
      if (!login && !isDefault) return [];
      const usage = await claudeUsage(path, isDefault ? '' : folder);
      return [{ id: 'claude', name: 'Claude', ...usage, home: shown(folder), ...login }];
    });
    return (await Promise.all(rows)).flat();
  }

  async function codexRows(): Promise<LoginUsage[]> {
    const rows = await Promise.all(
      foldersOf('codex').map(async (folder): Promise<LoginUsage> => {
        // Codex stores the account's name together with its tokens, in a file that the app does not open.
        return { id: 'codex', name: 'Codex', ...(await codexUsage(folder, now())), account: null, home: shown(folder) };
      }),
    );
    const recorded = rows.filter(({ status }) => status === 'ok');
    return recorded.length > 0 ? recorded : rows.slice(0, 1);
  }

  const readers: Record<LoginUsage['id'], () => Promise<LoginUsage[]>> = { claude: claudeRows, codex: codexRows };

  return async function providerUsage(): Promise<ProviderUsage> {
    const rows = await Promise.all(Object.values(readers).map(read => read()));
    return { providers: rows.flat(), checkedAt: now() };
  };
}
