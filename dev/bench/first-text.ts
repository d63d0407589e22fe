// How much later the first text of a chat reaches the page than it comes out of the same agent tool without the app.
import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { TestApp, until } from '../test-app.js';
import { agentName } from '../../src/contract/agent-tools.js';
import type { Qv } from '../../src/contract/channels.js';
import { startModel } from '../agents/model/model.js';
import { prepareHome, TOOLS, type ToolId } from '../agents/tools.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { timeBareTurn } from './bare-turn.js';
import { processesOf } from './processes.js';
import { quantile, type BenchRow } from './row.js';

/**
 * Exists in the app's page, where the function given to `page.evaluate` runs; here it only lends
 * that function its type.
 */
declare const qv: Qv;

const TURNS = 7;
const PROMPT = 'Say hello';
const REPLY = 'Hello.';

/**
 * Counts from just before the request to the first text event, but resolves at the turn's `done`,
 * so the caller goes on after the turn has ended. A turn that ends without text rejects with the
 * event's error.
 */
function timeInApp(page: Page, cli: ToolId): Promise<number> {
  return page.evaluate(
    request =>
      new Promise<number>((resolve, reject) => {
        const started = performance.now();
        let taken: number | undefined;
        // Listening starts before sending, or an early event could be missed.
        const stopListening = qv.chat.onEvent(event => {
          // `??=` keeps the time of the first piece; later text events leave it as it is.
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

/** A tool keeps running for a moment after its turn, and would slow down the one without the app that starts next. */
async function toolsGone(app: TestApp, chatFolder: string): Promise<void> {
  // A process can end between being listed and being looked up. Its link is then gone, and the
  // catch keeps that from failing the wait.
  const folderOf = (pid: number) => readlink(`/proc/${pid}/cwd`).catch(() => '');
  await until('the end of the tool', async () => {
    const folders = await Promise.all((await processesOf(app.process.pid!)).map(folderOf));
    return !folders.includes(chatFolder);
  });
}

export async function benchFirstText(): Promise<BenchRow[]> {
  const [server, model] = await Promise.all([startStandIn({ kind: 'desktop' }), startModel()]);
  // Empty until `Object.assign` below, since the values need the app's folder and its PATH. The
  // bare turns get this same object, and so the same values.
  const env = {};
  const app = await TestApp.prepare({ env });
  try {
    Object.assign(env, await prepareHome(TOOLS, { home: app.folder, path: app.env['PATH']!, modelUrl: model.url }));
    model.on(PROMPT, { say: REPLY });
    await prepareSignedIn(app.dataDir, server.url);
    await app.restart();
    const page = await app.page('/index.html');
    await page
      .getByRole('button', { name: /^Alpha/ })
      .first()
      .waitFor();

    const cwd = join(app.dataDir, 'chat');
    const mcpConfig = join(app.dataDir, 'mcp/quorvel-chat.json');
    const bareTurn = { env, cwd, prompt: PROMPT, reply: REPLY, mcpConfig };
    const rows: BenchRow[] = [];
    for (const cli of TOOLS) {
      await timeInApp(page, cli); // the first start of a tool sets up its home folder
      await toolsGone(app, cwd);
      const [inApp, bare]: [number[], number[]] = [[], []];
      // The two sides take turns, so a slow spell of the machine falls on both rather than on one.
      for (let turn = 0; turn < TURNS; turn++) {
        inApp.push(await timeInApp(page, cli));
        await toolsGone(app, cwd);
        bare.push(await timeBareTurn(cli, bareTurn));
      }
      const name = `The first text of a turn of ${agentName(cli)}`;
      rows.push({ name, unit: 'ms', app: quantile(inApp), bare: quantile(bare), limit: { more: 300 } });
    }
    return rows;
  } finally {
    await app.stop();
    await Promise.all([server.close(), model.close()]);
  }
}
