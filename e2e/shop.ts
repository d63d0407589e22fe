// A small repository in the app's folder, in which agents work.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { PLAIN_GIT, checkoutAt } from '../dev/github/checkout.js';
import { openSettings } from '../src/main/settings.js';
import { app, beforeStart } from './signed-in.js';

export const shop = () => checkoutAt(join(app.folder, 'shop'));

/** Call it at the top of a test file: the repository is then the code folder of project Alpha, and sessions are tracked. */
export function withShop(): void {
  beforeStart(env => {
    Object.assign(env, PLAIN_GIT);
    const repo = shop();
    mkdirSync(repo.folder);
    repo.git('init', '--quiet', '--initial-branch=main');
    repo.commit('Start', { 'cart.txt': 'one\n' });
    openSettings(join(app.dataDir, 'settings.json')).set({ projectFolders: { 'p-alpha': repo.folder }, agentTracking: true });
  });
}
