// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LoginUsage, ProviderUsage, UsageWindow } from '#contract/usage.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { UsagePanel } from './UsagePanel.js';
import { formatRecordedAgo, formatResetsIn, usageSummary } from './usage-text.js';
import { readStored } from '../../stores/stored-values.js';

const MINUTE = 60_000;
/**
 * A fixed moment, so that the reset times and ages in the expectations stay the same on every run.
 */
const NOW = Date.UTC(2026, 4, 10, 12);

/**
 * By default the limit resets in 61 minutes, which reads "1h 1m". The fields in more are spread
 * last and so win.
 */
const limit = (label: string, usedPercent: number, more: Partial<UsageWindow> = {}): UsageWindow => ({
  ...{ label, usedPercent, windowMinutes: 300, resetsAt: NOW + 61 * MINUTE, resetSinceUpdate: false },
  ...more,
});
const login = (more: Partial<LoginUsage> = {}): LoginUsage => ({
  ...{ id: 'claude', name: 'Claude', windows: [], updatedAt: null, status: 'ok', home: '~/.claude' },
  ...more,
});

beforeEach(() => {
  // The clock is set before anything renders, since the panel compares times with it and refreshes
  // by its timers.
  vi.useFakeTimers({ now: NOW });
  // Empties the stored values, so the density chosen in one test does not reach the next.
  globalThis.qvStored = {};
});
// Unmounts first, while the fake clock that started the panel's timers is still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('times are rounded to the nearest unit', () => {
  // 1500 minutes are 25 hours, hence a day and an hour. 0.4 rounds down to 0, and a reset that has
  // already passed stays at "0m" and does not go negative.
  expect([1500, 61, 0.4, -5].map(minutes => formatResetsIn(NOW + minutes * MINUTE))).toEqual(['1d 1h', '1h 1m', '0m', '0m']);
  // A third of a minute rounds to 0 and reads "just now", while half a minute rounds up to 1. 90
  // minutes are 1.5 hours and 36 hours are 1.5 days, so both round up to 2.
  const ages = [1 / 3, 0.5, 59, 90, 36 * 60].map(minutes => formatRecordedAgo(NOW - minutes * MINUTE));
  expect(ages).toEqual(['just now', '1m ago', '59m ago', '2h ago', '2d ago']);
});

// A limit that has been reset since the update names no time: the second login has no other limit
// and reads "Usage recorded". Without recorded usage, the plan is mentioned only if the account is
// known too.
test.each([
  [{ windows: [limit('5h', 10, { resetSinceUpdate: true }), limit('wk', 5)], plan: 'Max' }, 'Resets in 1h 1m, Max plan'],
  [{ windows: [limit('5h', 0, { resetSinceUpdate: true })] }, 'Usage recorded'],
  [{ status: 'unsupported' }, 'This login has no plan limits'],
  [{ status: 'error' }, 'Could not ask Claude Code'],
  [{ status: 'none', account: 'a@b.test', plan: 'Pro' }, 'Pro plan, usage not recorded'],
  [{ status: 'none', plan: 'Pro' }, 'No recent session'],
] as [Partial<LoginUsage>, string][])('%j reads "%s"', (of, text) => {
  expect(usageSummary(login(of))).toBe(text);
});

test('shows each login with its limits, keeps them when a later request fails, and remembers the density', async () => {
  // One answer for each request, in order. They are functions so that the rejection arises when it
  // is asked for, and not earlier with nobody to handle it.
  const answers: (() => Promise<ProviderUsage>)[] = [];
  fakeQv({
    'usage:providers': () => answers.shift()!(),
    'tools:icons': () => Promise.resolve({}),
    'tools:list': () =>
      Promise.resolve({
        shells: [],
        workspaces: [],
        agents: [
          { id: 'claude', name: 'Claude Code', installed: true },
          { id: 'gemini', name: 'Gemini CLI', installed: true },
          { id: 'amp', name: 'Amp', installed: false },
        ].map(agent => ({ ...agent, path: null, bin: agent.id, vendor: '' })),
      }),
  });
  // Two logins of Claude with different folders and one of Codex, so just the first two need their
  // folder shown.
  const providers = [
    login({ windows: [limit('5h', 20), limit('wk', 70)], updatedAt: NOW - 2 * MINUTE }),
    login({ home: '~/.work', status: 'error', error: 'Too slow.' }),
    login({ id: 'codex', name: 'Codex', home: '~/.codex', status: 'none' }),
  ];
  // The first answer is for the opening of the panel, the second for the refresh a minute later.
  answers.push(
    () => Promise.resolve({ providers, checkedAt: NOW }),
    () => Promise.reject(new Error('No.')),
  );
  const onOpenReport = vi.fn();
  await act(async () => render(<UsagePanel onOpenReport={onOpenReport} />, { wrapper: KitProvider }));
  // The pattern leaves out the other buttons of the panel, such as the one in the footer.
  const rows = () => screen.getAllByRole('button', { name: /Claude|Codex/ }).map(row => row.textContent);
  // Only logins of the same agent are distinguished by their folders.
  const detailed = [
    'ClaudeResets in 1h 1m~/.claude5h20%wk70%Recorded 2m ago',
    'ClaudeCould not ask Claude Code~/.work',
    'CodexNo recent session',
  ];
  expect(rows()).toEqual(detailed);
  expect(screen.getByText('Gemini CLI').parentElement!.textContent).toBe('Gemini CLIUsage unavailable');
  // Amp is not installed, and Claude Code is represented by its logins, so neither gets a line of
  // its own without figures.
  expect(screen.queryByText(/Claude Code$|Amp/, { selector: '.font-medium' })).toBeNull();

  // One refresh interval. The request fails, and the message joins the three rows instead of
  // replacing them.
  await act(() => vi.advanceTimersByTimeAsync(MINUTE));
  screen.getByText('Could not read usage.');
  expect(rows()).toHaveLength(3);

  fireEvent.click(screen.getByRole('radio', { name: 'Compact' }));
  // Compact keeps the fullest limit, 70% over 20%, and drops the age. A minute has passed since
  // the start, so 61 minutes have become "1h 0m".
  expect(rows()[0]).toBe('ClaudeResets in 1h 0m~/.claudewk70%');
  expect(readStored('qv.usage.density')).toBe('compact');
  fireEvent.click(screen.getByRole('button', { name: /Codex/ }));
  expect(onOpenReport).toHaveBeenCalledOnce();
});
