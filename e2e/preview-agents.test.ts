// Several real agents work in the app's terminals, each with its own preview.
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { until } from '../dev/test-app.js';
import { app, beforeStart, model, openTabs, page, startAnew, withAgents } from './signed-in.js';

declare const qv: Qv;

const TOOLS = ['claude', 'opencode', 'codex'] as const;
/** An agent tool takes a minute to start on a busy machine. */
const START_MS = 150_000;

withAgents(TOOLS, { trusted: ['work'] });
// The agents start in this folder and leave their marker files there, so it has to exist before
// any of them is created.
beforeStart(() => mkdir(join(app.folder, 'work')));

let server: Server;
let site: string;
/** The pages in which the button was clicked. */
const clicked: string[] = [];

beforeAll(async () => {
  // Any path gets a page titled with that path. Its button fetches '/clicked' plus the page's own
  // path, so a click in the page at /codex arrives as '/clicked/codex' and is kept as '/codex'.
  server = createServer((request, response) => {
    const path = request.url!;
    if (path.startsWith('/clicked')) clicked.push(path.slice('/clicked'.length));
    response.setHeader('Content-Type', 'text/html');
    response.end(`<title>${path}</title><button onclick="fetch('/clicked' + location.pathname)">Go</button>`);
  });
  // Port 0 lets the system pick a free port, so the address can be read only once the server is
  // listening.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

test("agents in terminals use the previews that they have opened, and not the user's own", async () => {
  // The user's preview is the active tab from the start. An agent that clicked there by mistake
  // would put '/mine' into `clicked`, and the final comparison would not match.
  const mine = { id: 'mine', kind: 'preview', title: 'Mine', params: { url: `${site}/mine` } };
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs: [mine], activeTabId: 'mine' }, version: 0 }) });
  await app.page(`${site}/mine`);
  // The test creates the terminals itself through qv, so it also has to report the length of each
  // chunk of output as parsed.
  await page.evaluate(() => qv.terminal.onData(({ id, data }) => qv.terminal.parsed(id, data.length)));
  const cwd = join(app.folder, 'work');
  for (const toolId of TOOLS) {
    // Only Claude Code lists the preview's tools. The first two agents wait for the last one before they click.
    const use = (name: string, args = {}) =>
      toolId === 'claude' ? { call: `quorvel/${name}`, with: args } : { call: 'quorvel/run_tool', with: { name, args } };
    const isLast = toolId === TOOLS.at(-1);
    // The shell step is a barrier. claude and opencode each touch a file with their own name and
    // then loop until `all` exists. codex, started last, touches `all` and releases them. So no
    // agent clicks before three previews are open and read, and ref 1 must then mean the agent's
    // own page.
    model.on(
      `Try ${toolId}`,
      use('browser_open', { url: `${site}/${toolId}` }),
      use('browser_snapshot'),
      { shell: isLast ? 'touch all' : `touch ${toolId}; until [ -e all ]; do sleep 0.2; done` },
      use('browser_click', { ref: 1 }),
      { say: 'Done.' },
    );
    await page.evaluate(
      ([toolId, cwd]) => qv.terminal.create({ toolId, cwd, prompt: `Try ${toolId}`, autoApprove: true, cols: 100, rows: 30 }),
      [toolId, cwd] as const,
    );
    // The marker file appears only after this agent's snapshot, so the next agent starts while
    // this one already has its preview.
    await until(`${toolId} to read its page`, () => existsSync(join(cwd, isLast ? 'all' : toolId)), START_MS);
  }
  // After the barrier the agents click in no fixed order, so both sides are sorted.
  await expect.poll(() => clicked.toSorted()).toEqual(TOOLS.map(tool => `/${tool}`).toSorted());
  expect(await openTabs()).toEqual(['Mine', ...TOOLS.map(() => 'Agent preview')]);
});
