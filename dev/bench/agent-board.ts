// The Agent Board with 500 sessions: how soon each mode opens, and how much a poll without news renders again.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { writeTranscript } from '../agents/transcripts.js';
import { startStandIn, type StandIn } from '../server/stand-in.js';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';
import { withSignedInPage } from './signed-in-page.js';

const SESSIONS = 500;
const TIMES = 7;
/** For the answer of a poll, and for what is looked up after it. */
const POLL_SLACK_MS = 3000;

interface Mode {
  label: string;
  /** Matches an element that exists only once the mode shows its sessions. */
  selector: string;
  /** Missing where the mode does not poll; without a path it asks the main process. */
  poll?: { everyMs: number; path?: string };
}

const WORKSPACES: Mode = { label: 'Workspaces', selector: '[data-card]', poll: { everyMs: 5000 } };
const TASKS: Mode = { label: 'Tasks', selector: '[data-session-row]', poll: { path: '/agent-board/api/board', everyMs: 20_000 } };
const REPORTS: Mode = { label: 'Reports', selector: '[aria-label="Tokens per period"]' };

async function timeOfOpening(page: Page, { label, selector }: Mode): Promise<number> {
  await page.getByRole('radio', { name: label }).focus();
  return timeOfKey(page, 'Enter', selector, '');
}

/** How many changes the screen around `selector` undergoes in `ms` milliseconds, other than those of an age or a duration. */
const changesBesideTimes = (page: Page, selector: string, ms: number) =>
  page.evaluate(
    async ([inside, duration]) => {
      const withoutTimes = (text: string | null) =>
        text?.replace(/\b(\d+ ?(s|m|min|h|d)\b|ago|just|now|\d+:\d+:\d+|[AP]M)|\s/g, '');
      const isTime = ({ type, target, attributeName, oldValue }: MutationRecord) => {
        const value = target instanceof Element && attributeName ? target.getAttribute(attributeName) : target.textContent;
        return type !== 'childList' && withoutTimes(oldValue) === withoutTimes(value);
      };
      let changes = 0;
      const observer = new MutationObserver(records => (changes += records.filter(record => !isTime(record)).length));
      const screen = document.querySelector(inside)!.closest('[role="tabpanel"]')!;
      observer.observe(screen, { subtree: true, childList: true, attributeOldValue: true, characterDataOldValue: true });
      await new Promise(resolve => setTimeout(resolve, duration));
      observer.disconnect();
      return changes;
    },
    [selector, ms] as const,
  );

async function measure(page: Page, server: StandIn, modes: Mode[]): Promise<BenchRow[]> {
  const openings = new Map<Mode, number[]>(modes.map(mode => [mode, []]));
  for (let i = 0; i < TIMES; i++) {
    for (const [mode, times] of openings) times.push(await timeOfOpening(page, mode));
    // A mode can only be opened from another one.
    if (modes.length === 1) await timeOfOpening(page, REPORTS);
  }
  const rows: BenchRow[] = [];
  for (const [mode, times] of openings) {
    rows.push({
      name: `Opening ${mode.label} with ${SESSIONS} agent sessions`,
      unit: 'ms',
      app: quantile(times),
      limit: { most: 300 },
    });
    await timeOfOpening(page, mode);
    if (!mode.poll) continue;
    await page.waitForTimeout(POLL_SLACK_MS);
    const { path, everyMs } = mode.poll;
    server.clearLog();
    const changes = await changesBesideTimes(page, mode.selector, everyMs + POLL_SLACK_MS);
    if (path && !server.log().some(request => request.path === path)) throw new Error(`${mode.label} did not poll.`);
    rows.push({ name: 'What an idle poll of it redraws, beside the times', unit: 'changes', app: changes, limit: { most: 0 } });
  }
  return rows;
}

const openBoard = (page: Page) => page.getByRole('button', { name: 'Agent Board', exact: true }).click();

async function benchServerModes(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop', sample: true });
  // The sample's own sessions are spread over half a year. The added ones are all recent enough for the board.
  server.grow('sessions', server.world.agentSessions.size + SESSIONS);
  return withSignedInPage(server, async page => {
    await openBoard(page);
    return measure(page, server, [TASKS, REPORTS]);
  });
}

/** In a separate app, since the collector uploads these sessions. Each has its own branch, and so its own card. */
async function benchWorkspaces(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop' });
  const home = await mkdtemp(join(tmpdir(), 'quorvel-bench-home-'));
  for (let n = 0; n < SESSIONS; n++)
    writeTranscript(home, { cwd: home, branch: `work/${n}`, title: `Session ${n}`, minutesAgo: n });
  async function measureTracked(page: Page): Promise<BenchRow[]> {
    await openBoard(page);
    await page.getByRole('button', { name: 'Turn on' }).click();
    await page.getByText(`${SESSIONS} total`).waitFor();
    await timeOfOpening(page, REPORTS);
    return measure(page, server, [WORKSPACES]);
  }
  try {
    return await withSignedInPage(server, measureTracked, { HOME: home });
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}

export const benchAgentBoard = async (): Promise<BenchRow[]> => [...(await benchWorkspaces()), ...(await benchServerModes())];
