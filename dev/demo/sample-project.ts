// The code of the project Alpha: the folder "portal" as a repository, with its origin on the GitHub stand-in.
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openSettings } from '../../src/main/settings.js';
import { freePort } from '../free-port.js';
import { PLAIN_GIT, checkoutAt } from '../github/checkout.js';
import { startGitHub } from '../github/stand-in.js';

// The build copies only TypeScript, so the compiled module looks among the sources.
const PORTAL = fileURLToPath(new URL('portal', import.meta.url.replace('/build/dev/demo/', '/dev/demo/')));
export const SAMPLE_FOLDER = 'portal';

export type SampleProject = Awaited<ReturnType<typeof createSampleProject>>;

/** Creates the repository in `home`, and links it in the app's settings. The app needs `env`. Nothing listens on `url` yet. */
export async function createSampleProject({ home, dataDir, port }: { home: string; dataDir: string; port?: number }) {
  const hub = await startGitHub(join(home, '.github'));
  const origin = await hub.addRepository('acme/portal');
  const env = { ...PLAIN_GIT, ...hub.env, PORT: String(await freePort(port)) };

  checkoutAt(home, env).git('clone', '--quiet', origin.url, SAMPLE_FOLDER);
  const checkout = checkoutAt(join(home, SAMPLE_FOLDER), env);
  await cp(PORTAL, checkout.folder, { recursive: true });
  checkout.commit('Show an invoice and the news');
  checkout.git('push', '--quiet');

  openSettings(join(dataDir, 'settings.json')).set({ projectFolders: { 'p-alpha': checkout.folder }, agentTracking: true });
  return { hub, origin, checkout, env, url: `http://localhost:${env.PORT}/` };
}
