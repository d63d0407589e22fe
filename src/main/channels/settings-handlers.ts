/*
 * Answers two requests of the Settings screen: one gathers stored settings, the state of
 * notifications, the server's address and the app's version into a single object, the other hands
 * the new tracking value straight to setAgentTracking. No copy of the settings is kept here.
 */
import type { Handlers } from '../../contract/channels.js';
import { effectiveAgentToolset, effectiveWikiPageLimit } from '../bridge-tools/agent-settings.js';
import type { Settings } from '../settings.js';
import type { Notifications } from '../windows/notifications.js';

/** Lets the Settings screen read the settings of several subjects with one request. */
export const settingsHandlers = ({
  settings,
  notifications,
  serverOrigin,
  version,
  setAgentTracking,
}: {
  settings: Settings;
  notifications: Notifications;
  /**
   * A function, so that each request gets the current address, while version is fixed when the
   * handlers are made.
   */
  serverOrigin: () => string;
  version: string;
  setAgentTracking: (enabled: boolean) => void;
}): Handlers<'settings:get' | 'settings:set-tracking'> => ({
  'settings:get': () => ({
    agentTracking: settings.get('agentTracking') === true,
    serverUrl: serverOrigin(),
    version,
    notifications: notifications.isEnabled(),
    agentWikiPageLimit: effectiveWikiPageLimit(settings.get('agentWikiPageLimit')),
    agentQuorvelTools: effectiveAgentToolset(settings.get('agentQuorvelTools')),
  }),
  'settings:set-tracking': setAgentTracking,
});
