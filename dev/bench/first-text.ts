// How much later a chat's first text reaches the page than it comes out of the same agent tool started bare.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { TestApp } from '../../e2e/app.js';
import type { Qv } from '../../src/contract/channels.js';
import { runTurn, type TurnOptions } from '../agents/headless.js';
import { startModel } from '../agents/model/model.js';
import { prepareHome, type ToolId } from '../agents/tools.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { quantile, type BenchRow } from './row.js';

declare const qv: Qv;

/** The other three take seconds to start, and vary by more than the limit from one start to the next. */
const TOOLS = { claude: 'Claude Code', codex: 'Codex' };
const TURNS = 7;
const PROMPT = 'Say hello';

function timeInApp(page: Page, cli: ToolId): Promise<number> {
  return page.evaluate(
    request =>
      new Promise<number>((resolve, reject) => {
        const started = performance.now();
        let taken: number | undefined;
        const stopListening = qv.chat.onEvent(event => {
          if (event.type === 'text') taken ??= performance.now() - started;
          if (event.type !== 'done') return;
          stopListening();
          if (taken === undefined) reject(new Error(event.error ?? 'The turn had no text.'));
          else resolve(taken);
        });
        qv.chat.send(request).catch(reject);
      }),
    { chatId: 'bench', cli, text: PROMPT, access: 'full' as const },
  );
}

async function timeBare(cli: ToolId, options: TurnOptions): Promise<number> {
  const { firstTextAfter, error } = await runTurn(cli, options);
  if (firstTextAfter === undefined) throw new Error(error ?? 'The turn had no text.');
  return firstTextAfter;
}

/** The bare tool connects to the app's bridge as well, so that both have the same tools to load. */
async function bridgeOf(app: TestApp): Promise<TurnOptions['bridge']> {
  const config = JSON.parse(await readFile(join(app.dataDir, 'mcp/quorvel-chat.json'), 'utf8')) as {
    mcpServers: { quorvel: { url: string; headers: { Authorization: string } } };
  };
  const { url, headers } = config.mcpServers.quorvel;
  return { url, token: headers.Authorization.replace('Bearer ', '') };
}

export async function benchFirstText(): Promise<BenchRow[]> {
  const [server, model] = await Promise.all([startStandIn({ kind: 'desktop' }), startModel()]);
  const env = {};
  const app = await TestApp.prepare({ env });
  try {
    const tools = Object.keys(TOOLS) as (keyof typeof TOOLS)[];
    Object.assign(env, await prepareHome(tools, { home: app.folder, path: app.env['PATH']!, modelUrl: model.url }));
    model.on(PROMPT, { say: 'Hello.' });
    await prepareSignedIn(app.dataDir, server.url);
    await app.restart();
    const page = await app.page('/index.html');
    await page
      .getByRole('button', { name: /^Alpha/ })
      .first()
      .waitFor();

    const rows: BenchRow[] = [];
    for (const cli of tools) {
      await timeInApp(page, cli); // a tool's first start in a home sets that up
      const { url, token } = await bridgeOf(app);
      const bridge = { url: cli === 'codex' ? `${url}?tools=lean` : url, token };
      const [inApp, bare]: [number[], number[]] = [[], []];
      for (let turn = 0; turn < TURNS; turn++) {
        inApp.push(await timeInApp(page, cli));
        bare.push(await timeBare(cli, { env, cwd: join(app.dataDir, 'chat'), prompt: PROMPT, bridge }));
      }
      const name = `The first text of a turn of ${TOOLS[cli]}`;
      rows.push({ name, unit: 'ms', app: quantile(inApp), bare: quantile(bare), limit: { more: 300 } });
    }
    return rows;
  } finally {
    await app.stop();
    await Promise.all([server.close(), model.close()]);
  }
}
