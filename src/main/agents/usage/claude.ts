// The usage of one Claude Code login, and the account's name.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sentenceOf } from '../../../contract/channel.js';
import type { LoginUsage, UsageWindow } from '../../../contract/usage.js';
import { listOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { remembered } from '../../../system/remembered.js';
import { toolEnv } from '../child-env.js';
import { probeClaude } from './claude-probe.js';
import { MINUTES_5H, MINUTES_WEEK, usageWindow } from './windows.js';

const CLAUDE_PROBE_TTL_MS = 30_000;
const CLAUDE_ACCOUNT_FILE = '.claude.json';

type Login = Pick<LoginUsage, 'account' | 'organization' | 'plan'>;
type Usage = Pick<LoginUsage, 'windows' | 'updatedAt' | 'status' | 'error'>;

/** Null when the folder contains no login. Only the profile is read from the file. */
export async function claudeLogin(folder: string, home: string): Promise<Login | null> {
  const file = join(folder === join(home, '.claude') ? home : folder, CLAUDE_ACCOUNT_FILE);
  const stored = parseRecord(await readFile(file, 'utf8').catch(() => ''));
  const { emailAddress, organizationName, organizationType } = recordOf(stored?.['oauthAccount']);
  if (!textOf(emailAddress)) return null;
  const plan = textOf(organizationType)
    .replace(/^claude_/, '')
    .replaceAll('_', ' ')
    .replace(/^./, first => first.toUpperCase());
  return { account: textOf(emailAddress), organization: textOf(organizationName) || null, plan: plan || null };
}

function claudeWindows(answer: Record<string, unknown>, now: number): UsageWindow[] {
  if (!answer['rate_limits_available']) return [];
  const { five_hour: fiveHours, seven_day: week, limits } = recordOf(answer['rate_limits']);
  const ofModels = listOf(limits)
    .map(recordOf)
    .flatMap(({ kind, scope, percent, resets_at }) => {
      const model = textOf(recordOf(recordOf(scope)['model'])['display_name']);
      return kind === 'weekly_scoped' && model ? usageWindow(model, { used_percent: percent, resets_at }, MINUTES_WEEK, now) : [];
    });
  return [...usageWindow('5h', fiveHours, MINUTES_5H, now), ...usageWindow('wk', week, MINUTES_WEEK, now), ...ofModels];
}

export function createClaudeUsage({ env, home, now }: { env: NodeJS.ProcessEnv; home: string; now: () => number }) {
  async function askClaude(path: string, folder: string): Promise<Usage> {
    // Once the variable is set, Claude Code looks for the login elsewhere, even if the variable names the default folder.
    const account = folder ? { CLAUDE_CONFIG_DIR: folder } : {};
    const windows = claudeWindows(await probeClaude(path, { cwd: home, env: toolEnv(path, account, env) }), now());
    return { windows, updatedAt: now(), status: windows.length > 0 ? 'ok' : 'unsupported' };
  }
  const answerOf = remembered(CLAUDE_PROBE_TTL_MS, askClaude, now);

  /** `path` is the path of Claude Code; null when it is not installed. `folder` is empty for its default login. */
  return async function claudeUsage(path: string | null, folder: string): Promise<Usage> {
    if (!path) return { windows: [], updatedAt: null, status: 'none' };
    try {
      return await answerOf(path, folder);
    } catch (error) {
      return { windows: [], updatedAt: null, status: 'error', error: sentenceOf(error) };
    }
  };
}
