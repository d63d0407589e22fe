// npm run demo: the whole app without an account. Stand-ins play the two project servers, GitHub and the language model.
// npm run dev: the same, with its pages from their sources, so that changes show at once.
import { spawn } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { startModel } from './agents/model/model.js';
import { isInstalled } from './agents/tools.js';
import { prepareDemoHome } from './demo/demo-home.js';
import { createSampleProject } from './demo/sample-project.js';
import { teachTaskScripts } from './demo/task-scripts.js';
import { AppPages, portFile } from './pages.js';
import { startStandIn } from './server/stand-in.js';
import { prepareSignedIn } from './sessions.js';
import { hasDisplay, launchApp, startApp } from './start-app.js';
import { isInside } from '../src/system/inside.js';
import { realPath } from '../src/system/real-path.js';

/** Where the app's preview looks first. */
const PREVIEW_PORT = 5173;

const { values: asked } = parseArgs({
  options: {
    shot: { type: 'string' },
    'user-data-dir': { type: 'string' },
    'own-agents': { type: 'boolean' },
    sources: { type: 'boolean' },
  },
});
if (!hasDisplay && !asked.shot) {
  console.error('There is no display to show the app on. For a picture of it: npm run demo -- --shot quorvel.png');
  process.exit(1);
}

// The stand-ins forget everything when they end, so the repository and the agents' sessions go with them.
const home = realpathSync(mkdtempSync(join(tmpdir(), 'quorvel-demo-')));
process.once('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
let stop: () => void = () => process.exit(1);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop());

const root = fileURLToPath(new URL('../..', import.meta.url));
const dataDir = resolve(asked['user-data-dir'] ?? (asked.sources ? join(root, 'build/demo-data') : join(home, '.quorvel-data')));
await mkdir(dataDir, { recursive: true });
const [desktop, v4] = await Promise.all([
  startStandIn({ kind: 'desktop', sample: true }),
  startStandIn({ kind: 'v4', sample: true }),
]);
await prepareSignedIn(dataDir, desktop.url, v4.url);

async function serveSources(): Promise<string> {
  const { createServer } = await import('vite');
  const server = await (await createServer({ root, server: { port: PREVIEW_PORT + 1 } })).listen();
  return server.resolvedUrls!.local[0]!;
}

const sample = await createSampleProject({ home, dataDir, port: PREVIEW_PORT });
const devServer = spawn(process.execPath, ['server.js'], { cwd: sample.checkout.folder, env: sample.env, stdio: 'ignore' });
process.once('exit', () => devServer.kill());

async function withScriptedAgent(): Promise<NodeJS.ProcessEnv> {
  const model = await startModel();
  teachTaskScripts(model, sample.url);
  return prepareDemoHome({ home, modelUrl: model.url, trusted: [home, sample.checkout.folder] });
}

const env = {
  ...(asked['own-agents'] ? process.env : await withScriptedAgent()),
  ...sample.env,
  QV_DEFAULT_SERVER_URL: desktop.url,
  QV_LIVE_SERVER_URL: v4.url,
  ...(asked.sources && { QV_DESKTOP_UI_DEV_URL: await serveSources() }),
};
await rm(portFile(dataDir), { force: true });
const app = (asked.shot ? startApp : launchApp)(dataDir, env, ['ignore', asked.sources ? 'inherit' : 'ignore', 'inherit']);
const ended = new Promise<number>(r => app.once('exit', code => r(code ?? 1)));
stop = () => app.kill(); // the app decides how it ends

const TOUR = `${asked['own-agents'] ? 'The agents are your own, on your accounts.' : 'The agent is the real Claude Code, with a script for its model.'}

  1. On Home, ask the chat: Add a task to greet our customers, due tomorrow
  2. Open that task, or the bug "Totals are off by a cent", and choose Start agent. Answer its questions in the terminal.
  3. See its change in the preview (${sample.url}), and its comment on the task.
  4. Under Git on the task: Changes, Commit, Create pull request.
  5. Hand the task off to Ann Lee as Ready for QA, and start the QA agent from the inbox.
  6. Merge under Git. Git Sync shows the merge, and the Agent Board each session's tokens.`;
const WITHOUT_AGENT = 'Look at the Board, the Inbox and the Agent Board. The next start tries the install again.';

const GREETING = `
Quorvel is starting, signed in as Ann Lee. ${asked['own-agents'] || (await isInstalled('claude')) ? TOUR : WITHOUT_AGENT}

The servers, GitHub and the repository are samples on this machine. They go when you close the window.
`;

async function takePicture(file: string): Promise<void> {
  const pages = await AppPages.connect(dataDir, app);
  const page = await pages.page('/index.html');
  await page.getByRole('tab').first().waitFor();
  await page.waitForFunction('qv.info().then(() => true, () => false)'); // this resolves once the window has its size
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]') && document.fonts.status === 'loaded');
  await writeFile(file, await page.screenshot());
  await pages.close();
}

let code = 0;
if (asked.shot) {
  await takePicture(asked.shot).catch((e: Error) => {
    console.error(e.message);
    code = 1;
  });
  app.kill();
} else console.log(GREETING);
const appCode = await ended;
if (isInside(dataDir, home)) rmSync(realPath(join(dataDir, 'browser')), { recursive: true, force: true }); // a snap keeps it elsewhere
process.exit(code || appCode);
