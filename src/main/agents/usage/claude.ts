// The usage of one Claude Code login, and whose login it is.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sentenceOf } from '../../../contract/channel.js';
import type { LoginUsage, UsageWindow } from '../../../contract/usage.js';
import { listOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { toolEnv } from '../child-env.js';
import { probeClaude } from './claude-probe.js';
import { MINUTES_5H, MINUTES_WEEK, usageWindow } from './windows.js';

const CLAUDE_PROBE_TTL_MS = 30_000;
const CLAUDE_ACCOUNT_FILE = '.claude.json';

type Login = Pick<LoginUsage, 'account' | 'organization' | 'plan'>;
type Usage = Pick<LoginUsage, 'windows' | 'updatedAt' | 'status' | 'error'>;

/** Null when the folder holds no login. Only the profile is taken from the file. */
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
  /** By folder. One that still runs is shared too; one that failed is dropped, so that a retry asks again. */
  const probes = new Map<string, { startedAt: number; answered: Promise<{ answer: Record<string, unknown>; at: number }> }>();

  function sharedProbe(path: string, folder: string, isDefault: boolean) {
    const kept = probes.get(folder);
    if (kept && now() - kept.startedAt < CLAUDE_PROBE_TTL_MS) return kept.answered;
    // Claude Code looks for the login elsewhere once the variable is set, even to its default folder.
    const account = isDefault ? {} : { CLAUDE_CONFIG_DIR: folder };
    const answered = probeClaude(path, { cwd: home, env: toolEnv(path, account, env) }).then(answer => ({ answer, at: now() }));
    probes.set(folder, { startedAt: now(), answered });
    answered.catch(() => probes.delete(folder));
    return answered;
  }

  /** `path` is Claude Code's, and null when it is not installed. */
  return async function claudeUsage(path: string | null, folder: string, isDefault: boolean): Promise<Usage> {
    if (!path) return { windows: [], updatedAt: null, status: 'none' };
    try {
      const { answer, at } = await sharedProbe(path, folder, isDefault);
      const windows = claudeWindows(answer, now());
      return { windows, updatedAt: at, status: windows.length > 0 ? 'ok' : 'unsupported' };
    } catch (error) {
      return { windows: [], updatedAt: null, status: 'error', error: sentenceOf(error) };
    }
  };
}
