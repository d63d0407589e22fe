/*
 * Connects the page's update calls to the updater and the quit guard.
 */
import type { Handlers } from '../../contract/channels.js';
import type { QuitGuard } from '../lifecycle/quit-guard.js';
import type { Updater } from './updater.js';

export const updateHandlers = (updater: Updater, quitGuard: QuitGuard): Handlers<'update'> => ({
  'update:state': updater.updateState,
  'update:check': updater.checkNow,
  async 'update:install'() {
    // Installing ends the app, so without the guard's consent nothing is installed.
    if (await quitGuard.mayLeavePages()) await updater.installNow();
  },
  'update:running': quitGuard.runningCounts,
});
