// Describes the usage of plan limits in words.
import type { LoginUsage } from '#contract/usage.js';

const minutesIn = (ms: number) => Math.floor(ms / 60_000 + 0.5);

/** "1d 1h", "1h 1m", "12m" */
export function formatResetsIn(time: number): string {
  const minutes = Math.max(0, minutesIn(time - Date.now()));
  const days = Math.floor(minutes / 1440);
  const hours = Math.floor((minutes % 1440) / 60);
  if (days > 0) return `${days}d ${hours}h`;
  return hours > 0 ? `${hours}h ${minutes % 60}m` : `${minutes}m`;
}

/** "2h ago", to the nearest unit. */
export function formatRecordedAgo(time: number): string {
  const minutes = minutesIn(Date.now() - time);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  return minutes < 1440 ? `${Math.round(minutes / 60)}h ago` : `${Math.round(minutes / 1440)}d ago`;
}

/** The name of a login's account. The folder distinguishes two logins of one agent. */
export const usageAccountLine = ({ account, organization, home }: LoginUsage, withHome: boolean): string =>
  [account, organization, withHome && home].filter(Boolean).join(' - ');

export function usageSummary({ status, windows, account, plan }: LoginUsage): string {
  if (status === 'unsupported') return 'This login has no plan limits';
  if (status === 'error') return 'Could not ask Claude Code';
  if (status === 'none') return account && plan ? `${plan} plan, usage not recorded` : 'No recent session';
  const next = windows.find(window => window.resetsAt && !window.resetSinceUpdate);
  const state = next ? `Resets in ${formatResetsIn(next.resetsAt!)}` : 'Usage recorded';
  return plan ? `${state}, ${plan} plan` : state;
}
