// The app's entry. It contains only what starts the browser. Everything else is loaded while the browser starts.
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { sentenceOf } from '../contract/channel.js';
import { createApp } from '../platform/chromium/index.js';
import { installCrashHandlers } from './lifecycle/crashes.js';
import { openMainLog } from './lifecycle/main-log.js';
import { tryParse } from './servers/urls.js';
import type { createSubjects, openMemory } from './subjects.js';
import { FEED_CONFIG_FILE } from './updates/feed.js';

const root = fileURLToPath(new URL('../../..', import.meta.url));
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string };
const argv = process.argv.slice(2);
const userDataDir = argv.find(a => a.startsWith('--user-data-dir='))?.slice('--user-data-dir='.length);
/** APPIMAGE counts only in a packaged build, since a terminal may have inherited it from another program. */
const appImage = process.platform === 'linux' && existsSync(join(root, FEED_CONFIG_FILE)) ? process.env['APPIMAGE'] : undefined;
const icon = join(root, 'ui/out/icon.png');

const uiServer = process.env['QV_DESKTOP_UI_DEV_URL'];
if (uiServer && tryParse(uiServer)?.protocol !== 'http:') {
  console.error(`QV_DESKTOP_UI_DEV_URL is not an http address: ${uiServer}`);
  process.exit(1);
}

const launcher = {
  command: appImage
    ? [appImage]
    : [
        process.execPath,
        fileURLToPath(import.meta.url),
        ...(userDataDir ? [`--user-data-dir=${resolve(userDataDir)}`] : []), // otherwise a link would reach an instance with another profile
      ],
  icon: appImage ? 'quorvel' : icon, // a packaged build's icon file may no longer exist once the process has ended
};
/** False for the demo, for example, which must not change the desktop's entries and links. */
const joinsDesktop = !argv.includes('--no-desktop-entry');
const app = createApp({
  ...(joinsDesktop && { launcher }),
  name: 'Quorvel',
  ui: uiServer ? new URL(uiServer) : join(root, 'ui/out'),
  headless: argv.includes('--headless'),
  ...(userDataDir && { dataDir: userDataDir }),
});
const writeMainLog = openMainLog(app.logDir);
let subjects: ReturnType<typeof createSubjects> | undefined;
let isUp = false;
installCrashHandlers({ app, writeMainLog, isUp: () => isUp, getWorkbench: () => subjects?.getWorkbench() ?? null });

const loadSubjects = () => import('./subjects.js');
let memory: ReturnType<typeof openMemory> | undefined;
let network: Promise<void> | undefined;
async function meanwhile(): Promise<string> {
  network = import('../system/network.js')
    .then(({ followSystemNetwork }) => followSystemNetwork(process.env))
    .catch((e: Error) => console.warn('[main] the proxy settings cannot be used', e.message));
  memory = (await loadSubjects()).openMemory(app.dataDir);
  return memory.firstPage;
}
const platform = await app.start(meanwhile).catch(async (e: unknown) => {
  await app.sayWhyNotStarted(sentenceOf(e));
  return process.exit(1);
});
if (!platform) process.exit(0);
await network;

const command = joinsDesktop ? launcher.command : undefined;
try {
  subjects = (await loadSubjects()).createSubjects({ platform, memory: memory!, argv, root, version, appImage, command, icon });
  await subjects.openFirstWindow();
} catch (e) {
  await app.sayWhyNotStarted(sentenceOf(e));
  await app.quit({ force: true, failed: true });
}
isUp = true;
await subjects?.carryOn();

/** By then the first window has its data. */
const LOAD_MCP_AFTER_MS = 5000;
// The bridge needs this for the first agent. After a new build, the file would no longer match the running modules.
setTimeout(() => void import('./bridge/mcp.js').catch(() => {}), LOAD_MCP_AFTER_MS).unref();
