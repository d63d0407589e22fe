// Further logins of Claude Code and Codex, each with a configuration folder of its own.
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { ACCOUNT_ID_PATTERN, type AccountLimits, type AgentAccount } from '../../contract/accounts.js';
import { agentHas, agentName, agentOf, agentsWith, type AgentWith } from '../../contract/agent-tools.js';
import { cut } from '../../contract/text.js';
import { listOf, recordOf, textOf } from '../../contract/values.js';
import type { AppWindow, Dialogs } from '../../platform/platform.js';
import { isFolder } from '../../system/is-folder.js';
import type { Settings } from '../settings.js';
import type { Environment } from './child-env.js';

const SETTING = 'agentAccounts';
const MAX_ACCOUNTS = 10;
const MAX_LABEL_CHARS = 40;

export const ACCOUNT_LIMITS: AccountLimits = { maxAccounts: MAX_ACCOUNTS, maxLabel: MAX_LABEL_CHARS };

type Kind = AgentWith<'accountVariable'>;

/** For messages, such as "Claude Code or Codex". */
const KIND_NAMES = new Intl.ListFormat('en-GB', { type: 'disjunction' }).format(agentsWith('accountVariable').map(agentName));

/** A folder can be an account of the tool if it contains any of the markers. */
const ACCOUNT_FOLDERS: Record<Kind, { markers: string[]; pickerTitle: string; misfit: string }> = {
  claude: {
    markers: ['.claude.json', 'settings.json', 'projects', 'statsig'],
    pickerTitle: 'Choose a Claude Code config folder',
    misfit:
      'That folder is not a Claude Code config folder (no .claude.json, settings.json or projects inside). Sign in once with CLAUDE_CONFIG_DIR set to it.',
  },
  codex: {
    markers: ['config.toml', 'sessions', 'auth.json', 'history.jsonl'],
    pickerTitle: 'Choose a Codex home folder',
    misfit: 'That folder is not a Codex home (no config.toml or sessions inside). Sign in once with CODEX_HOME set to it.',
  },
};

function folderProblem(kind: Kind, dir: string): string | null {
  if (!existsSync(dir)) return 'That folder does not exist.';
  if (!isFolder(dir)) return 'Choose a folder.';
  const { markers, misfit } = ACCOUNT_FOLDERS[kind];
  return markers.some(name => existsSync(join(dir, name))) ? null : misfit;
}

function accountOf(stored: unknown): AgentAccount[] {
  const { id, kind, label, dir } = recordOf(stored);
  if (!ACCOUNT_ID_PATTERN.test(textOf(id)) || !agentHas(kind, 'accountVariable') || !isAbsolute(textOf(dir))) return [];
  return [{ id: textOf(id), kind, label: cut(String(label ?? ''), MAX_LABEL_CHARS), dir: textOf(dir) }];
}

export interface AccountOptions {
  settings: Settings;
  dialogs: Pick<Dialogs, 'openFolder'>;
  getWindow: () => AppWindow | null;
}

export function createAccounts({ settings, dialogs, getWindow }: AccountOptions) {
  const listAccounts = (): AgentAccount[] => listOf(settings.get(SETTING)).flatMap(accountOf).slice(0, MAX_ACCOUNTS);

  function refuseWhenFull(): void {
    if (listAccounts().length >= MAX_ACCOUNTS) throw new Error(`You can add at most ${MAX_ACCOUNTS} accounts.`);
  }

  return {
    listAccounts,

    /** Null when the user cancels the folder picker. */
    async addAccount(kind: string, typedLabel: string): Promise<AgentAccount | null> {
      const label = typedLabel.trim();
      if (!agentHas(kind, 'accountVariable')) throw new Error(`Choose ${KIND_NAMES}.`);
      if (!label || label.length > MAX_LABEL_CHARS)
        throw new Error(`Give the account a label of at most ${MAX_LABEL_CHARS} characters.`);
      refuseWhenFull();
      const parent = getWindow();
      const chosen = await dialogs.openFolder({
        title: ACCOUNT_FOLDERS[kind].pickerTitle,
        showHidden: true,
        ...(parent && { parent }),
      });
      if (!chosen) return null;

      const dir = resolve(chosen);
      const problem = folderProblem(kind, dir);
      if (problem) throw new Error(problem);
      refuseWhenFull(); // another account may have been added while the picker was open
      const accounts = listAccounts();
      if (accounts.some(other => other.kind === kind && resolve(other.dir) === dir))
        throw new Error('That folder is already an account.');
      const account = { id: `acct-${randomBytes(6).toString('hex')}`, kind, label, dir };
      settings.set({ [SETTING]: [...accounts, account] });
      return account;
    },

    removeAccount(id: string): boolean {
      const accounts = listAccounts();
      const kept = accounts.filter(account => account.id !== id);
      settings.set({ [SETTING]: kept });
      return kept.length < accounts.length;
    },

    /** The environment variable by which a child process uses an account. `cli` is null for a shell, which takes any account. */
    accountEnv(cli: string | null, accountId: string | undefined): Environment {
      if (!accountId) return {};
      const account = listAccounts().find(({ id }) => id === accountId);
      if (!account || (cli !== null && cli !== account.kind)) throw new Error('That account is not available for this agent.');
      const problem = folderProblem(account.kind, account.dir);
      if (problem) throw new Error(`Account "${account.label}": ${problem}`);
      return { [agentOf(account.kind).accountVariable]: account.dir };
    },
  };
}
