// What the app costs in the states in which people leave it for hours, compared to an app that has just been started.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { TestApp } from '../test-app.js';
import { scriptedTool } from '../agents/scripted-tool.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { reloadWith } from '../stored-values.js';
import { shareOfCore } from './processes.js';
import type { BenchRow } from './row.js';

/** After this time, whatever moves only for a while has stopped. */
const SETTLE_MS = 30_000;
const MEASURE_MS = 30_000;
const LONGER_THAN_THE_BENCH_MS = 600_000;

/**
 * Redraws its last line ten times a second, as an agent tool does while it works. It waits with `read`, since starting `sleep` so
 * often would cost more than what is measured.
 */
const WORK =
  'exec 3<> <(:)\nwhile :; do for step in "|" "/" "-" "+"; do printf "\\r%s Working" "$step"; read -rt 0.1 -u 3; done; done\n';

const openTab = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Views' }).getByRole('button', { name }).click();

async function startOnTasks(page: Page): Promise<void> {
  await openTab(page, 'Tasks');
  await reloadWith(page, {});
  await page.getByRole('tab', { name: 'Tasks', selected: true }).waitFor();
}

async function askAgent(page: Page): Promise<void> {
  await page.locator('[data-chat-composer]').fill('Which tasks are late?');
  await page.keyboard.press('Enter');
  await page.getByText('npm test').waitFor();
}

async function openTerminal(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'New terminal' }).click();
  await page.locator('.xterm-rows.xterm-focus', { hasText: 'ready>' }).waitFor();
}

async function workInTerminal(page: Page): Promise<void> {
  await openTerminal(page);
  await page.keyboard.type('bash work\n');
  await page.locator('.xterm-rows', { hasText: 'Working' }).waitFor();
}

const STATES = {
  home: async () => {},
  startedOnTasks: startOnTasks,
  chat: askAgent,
  async chatBehind(page) {
    await askAgent(page);
    await openTab(page, 'Tasks');
  },
  terminal: openTerminal,
  work: workInTerminal,
  async workBehind(page) {
    await workInTerminal(page);
    await openTab(page, 'Home');
  },
} satisfies Record<string, (page: Page) => Promise<void>>;
type State = keyof typeof STATES;

async function startIn(state: State, server: string, app: TestApp): Promise<void> {
  await writeFile(join(app.folder, '.profile'), "PS1='ready> '\n");
  await writeFile(join(app.folder, 'work'), WORK);
  const call = { type: 'tool_use', id: 'c1', name: 'Bash', input: { command: 'npm test' } };
  const print = { type: 'assistant', message: { content: [call] } };
  scriptedTool(app.folder, 'claude', { print }, { pause: LONGER_THAN_THE_BENCH_MS });
  await prepareSignedIn(app.dataDir, server);
  await app.restart();
  const page = await app.page('/index.html');
  await page.getByRole('button', { name: /^Alpha/ }).waitFor();
  await STATES[state](page);
  await app.forgetPages(); // a connection to the browser keeps it busy
}

/** For each state the share of a core, in percent, that the app takes in it while nobody touches it. */
async function measureStates(server: string): Promise<Record<State, number>> {
  const apps = new Map<State, TestApp>();
  try {
    for (const state of Object.keys(STATES) as State[]) {
      const app = await TestApp.prepare();
      apps.set(state, app);
      await startIn(state, server, app);
    }
    await sleep(SETTLE_MS);
    const shares = await Promise.all(
      [...apps].map(async ([state, app]) => [state, await shareOfCore(app.process.pid!, MEASURE_MS)] as const),
    );
    return Object.fromEntries(shares) as Record<State, number>;
  } finally {
    for (const app of apps.values()) await app.stop();
  }
}

export async function benchRest(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop', sample: true });
  try {
    const shares = await measureStates(server.url);
    const atRest = (name: string, state: State): BenchRow => ({
      name,
      unit: '% of core',
      app: shares[state],
      bare: shares.home,
      limit: { more: 3 },
    });
    return [
      atRest('Started on another tab than Home', 'startedOnTasks'),
      atRest('A chat that waits for its agent', 'chat'),
      atRest('The same behind another tab', 'chatBehind'),
      atRest('An idle terminal with the focus', 'terminal'),
      {
        name: 'A terminal at work behind Home (bare: in front)',
        unit: '% of core',
        app: shares.workBehind,
        bare: shares.work,
        limit: { mostTimes: 0.5 },
      },
    ];
  } finally {
    await server.close();
  }
}
