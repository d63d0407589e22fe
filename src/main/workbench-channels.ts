// What the workbench page can ask for. Each area's module does the work; here it only gets its line.
import { qv } from '../contract/channels.js';
import type { ApiRequest } from '../contract/data.js';
import {
  AGENT_TOOLSETS,
  WIKI_PAGE_LIMIT_DEFAULT,
  WIKI_PAGE_LIMIT_MAX,
  WIKI_PAGE_LIMIT_MIN,
  type AgentToolset,
} from '../contract/settings.js';
import type { Platform } from '../platform/platform.js';
import { answerRequests } from './channels.js';
import type { DataSource } from './data-source.js';
import type { Settings } from './settings.js';
import type { AppWindows } from './windows.js';
import type { Workbench } from './workbench.js';

const isWikiPageLimit = (limit: number) =>
  Number.isInteger(limit) && limit >= WIKI_PAGE_LIMIT_MIN && limit <= WIKI_PAGE_LIMIT_MAX;
const isToolset = (value: unknown): value is AgentToolset => AGENT_TOOLSETS.includes(value as AgentToolset);

export function registerIpc(o: {
  platform: Platform;
  settings: Settings;
  data: DataSource;
  windows: AppWindows;
  workbench: Workbench;
  liveServer: string;
  version: string;
  openExternalSafely: (url: string) => void;
  serverOrigin: () => string;
  onSignedOut: () => void;
  signOut: () => Promise<void>;
  setAgentTracking: (enabled: boolean) => void;
}): void {
  const { platform, settings, data, workbench, liveServer, version, serverOrigin } = o;
  const pushToWorkbench = (channel: string, payload?: unknown) => void workbench.getWorkbench()?.push(channel, payload);

  answerRequests(platform.channels, qv, from => from === workbench.getWorkbench(), {
    'wb:info': () => ({ platform: process.platform, version, serverOrigin: serverOrigin(), liveOrigin: liveServer }),
    'wb:open-external': o.openExternalSafely,
    'wb:sign-out': o.signOut,
    'wb:set-theme': workbench.applyTheme,

    'api:request'(request) {
      const { file: _, ...call } = request as ApiRequest & { file?: unknown }; // files go up by a channel that tests them
      return data.dataRequest(serverOrigin(), call, o.onSignedOut);
    },

    'live:status': () => data.liveStatus(serverOrigin()),
    async 'live:sign-in'() {
      const connected = await o.windows.signInLive(data, liveServer, workbench.getWorkbench(), serverOrigin());
      if (connected) await workbench.reloadUi(); // every screen asks both servers anew
      return connected;
    },
    async 'live:sign-out'() {
      await data.signOutLive();
      await workbench.reloadUi();
    },

    'settings:get'() {
      const limit = Number(settings.get('agentWikiPageLimit'));
      const toolset = settings.get('agentQuorvelTools');
      return {
        agentTracking: Boolean(settings.get('agentTracking')),
        serverUrl: serverOrigin(),
        version,
        notifications: settings.get('notifications') !== false,
        agentWikiPageLimit: isWikiPageLimit(limit) ? limit : WIKI_PAGE_LIMIT_DEFAULT,
        agentQuorvelTools: isToolset(toolset) ? toolset : 'on_demand',
      };
    },
    'settings:set-tracking': o.setAgentTracking,
    'settings:set-wiki-page-limit'(value) {
      const limit = Number(value);
      if (!isWikiPageLimit(limit))
        throw new Error(
          `The agent wiki page limit must be a whole number from ${WIKI_PAGE_LIMIT_MIN} to ${WIKI_PAGE_LIMIT_MAX} characters.`,
        );
      settings.set({ agentWikiPageLimit: limit });
      return limit;
    },
    'settings:set-agent-tools'(toolset) {
      if (!isToolset(toolset)) throw new Error(`Quorvel tools for agents must be one of: ${AGENT_TOOLSETS.join(', ')}.`);
      settings.set({ agentQuorvelTools: toolset });
      return toolset;
    },
  });

  data.onLiveSignedOut(() => pushToWorkbench('live:signed-out'));
  platform.system.onDarkChanged(dark => pushToWorkbench('wb:theme-changed', { dark }));
}
