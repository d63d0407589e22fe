// What the workbench page can ask for. Each area's module does the work; here it only gets its line.
import type { CreateHandoffResult } from '../contract/bridge.js';
import { qv } from '../contract/channels.js';
import type { ApiRequest } from '../contract/data.js';
import { AGENT_TOOLSETS, WIKI_PAGE_LIMIT_MAX, WIKI_PAGE_LIMIT_MIN } from '../contract/settings.js';
import type { Platform } from '../platform/platform.js';
import { effectiveAgentToolset, effectiveWikiPageLimit, validAgentToolset, validWikiPageLimit } from './agent-settings.js';
import type { Bridge } from './bridge.js';
import { answerRequests } from './channels.js';
import type { DataSource } from './data-source.js';
import type { Notifications } from './notifications.js';
import type { ProjectFolders } from './project-folders.js';
import type { QuitGuard } from './quit-guard.js';
import type { Settings } from './settings.js';
import type { Storage } from './storage.js';
import type { TaskFiles } from './task-files.js';
import type { Updater } from './updater.js';
import type { AppWindows } from './windows.js';
import type { Workbench } from './workbench.js';

/**
 * Connects both directions: requests of the page go to the modules, and events of the modules are
 * pushed to the page. Many methods are handed over as plain function values, detached from their
 * objects, so they must not depend on `this`.
 */
export function registerIpc(o: {
  platform: Platform;
  settings: Settings;
  data: DataSource;
  windows: AppWindows;
  workbench: Workbench;
  taskFiles: TaskFiles;
  folders: ProjectFolders;
  storage: Storage;
  quitGuard: QuitGuard;
  notifications: Notifications;
  updater: Updater;
  bridge: Bridge;
  liveServer: string;
  version: string;
  openExternalSafely: (url: string) => void;
  /**
   * A function, so each request uses the server that is current at that moment and not the one at
   * registration.
   */
  serverOrigin: () => string;
  /**
   * Handed to each data request for the case that the session turns out to have ended, while
   * `signOut` is what the page itself asks for.
   */
  onSignedOut: () => void;
  signOut: () => Promise<void>;
  setAgentTracking: (enabled: boolean) => void;
}): void {
  const { taskFiles, folders, storage, notifications, updater } = o;
  const { platform, settings, data, workbench, bridge, liveServer, version, serverOrigin } = o;

  // The window is looked up anew for each sender, so a workbench that was closed and opened again
  // is recognised. While there is none, `getWorkbench` returns null and no sender matches.
  answerRequests(platform.channels, qv, from => from === workbench.getWorkbench(), {
    'wb:info': () => ({ platform: process.platform, version, serverOrigin: serverOrigin(), liveOrigin: liveServer }),
    'wb:open-external': url => void o.openExternalSafely(url),
    'wb:sign-out': o.signOut,
    'wb:set-theme': workbench.applyTheme,

    'api:request'(request) {
      // The cast is needed because `ApiRequest` has no `file` field, yet a page could still send
      // one. The rest pattern copies the other fields to a new object and leaves the request as it
      // came.
      const { file: _, ...call } = request as ApiRequest & { file?: unknown }; // files go up by a channel that tests them
      return data.dataRequest(serverOrigin(), call, o.onSignedOut);
    },

    'files:download': taskFiles.downloadTaskFile,
    'files:preview': taskFiles.previewTaskFile,
    'files:limits': taskFiles.attachmentLimits,
    'files:upload': taskFiles.uploadTaskFile,

    'folder:get': async projectKey => (await folders.resolveProjectFolder(projectKey)).folder,
    'folder:choose': folders.chooseProjectFolder,
    'folder:use': folders.useProjectRepository,
    'folder:list': folders.projectFolders,
    'folder:remove': folders.removeProjectFolder,
    'agents:task-folder': folders.taskFolder,

    'storage:usage': storage.storageUsage,
    'storage:cleanup-prompt': storage.cleanupPrompt,
    'storage:report': storage.readCleanupReport,
    'storage:get-template': storage.getTemplate,
    'storage:set-template': storage.setTemplate,

    'notify:show': notifications.show,
    'settings:set-notifications': notifications.setEnabled,

    'update:state': updater.updateState,
    'update:check': updater.checkNow,
    'update:install': updater.installNow,
    'update:running': o.quitGuard.runningCounts,

    'live:status': () => data.liveStatus(serverOrigin()),
    // The answer comes only when the user has connected or closed the window, which can take long.
    // The workbench becomes the parent of that window if it is open.
    async 'live:sign-in'() {
      const connected = await o.windows.signInLive(workbench.getWorkbench(), serverOrigin());
      // `reloadUi` asks first whether the page may reload. If the user declines, the connection
      // still stands and true is still returned.
      if (connected) await workbench.reloadUi(); // every screen asks both servers anew
      return connected;
    },
    async 'live:sign-out'() {
      // The sign-out must finish before the reload, or the new page could still find the old
      // session. If it fails, the page is not reloaded.
      await data.signOutLive();
      await workbench.reloadUi();
    },

    'settings:get': () => ({
      agentTracking: Boolean(settings.get('agentTracking')),
      serverUrl: serverOrigin(),
      version,
      notifications: notifications.isEnabled(),
      agentWikiPageLimit: effectiveWikiPageLimit(settings.get('agentWikiPageLimit')),
      agentQuorvelTools: effectiveAgentToolset(settings.get('agentQuorvelTools')),
    }),
    'settings:set-tracking': o.setAgentTracking,
    'settings:set-wiki-page-limit'(value) {
      // The check comes before the write, so a refused value leaves the stored limit as it was.
      // The page gets back the limit that was actually stored.
      const limit = validWikiPageLimit(value);
      if (!limit)
        throw new Error(
          `The agent wiki page limit must be a whole number from ${WIKI_PAGE_LIMIT_MIN} to ${WIKI_PAGE_LIMIT_MAX} characters.`,
        );
      settings.set({ agentWikiPageLimit: limit });
      return limit;
    },
    'settings:set-agent-tools'(value) {
      // Works like the page limit: an unknown name throws with the list of valid ones, and nothing
      // is stored.
      const toolset = validAgentToolset(value);
      if (!toolset) throw new Error(`Quorvel tools for agents must be one of: ${AGENT_TOOLSETS.join(', ')}.`);
      settings.set({ agentQuorvelTools: toolset });
      return toolset;
    },

    'bridge:activity': bridge.listActivity,
    'bridge:info'() {
      const info = bridge.bridgeInfo();
      // The two fields are picked by name, so a field added to the bridge's info later does not
      // reach the page by itself.
      return info ? { mcpUrl: info.mcpUrl, apiUrl: info.apiUrl } : null; // the token stays here
    },
    'handoff:create': async input => (await bridge.runAppTool('create_handoff', input)) as CreateHandoffResult,
  });

  // `push` does nothing while no workbench is open, and nothing is queued. Entries added in that
  // time are not sent later, so a new page has to ask for the list through 'bridge:activity'.
  bridge.onActivity(entry => workbench.push('bridge:activity-added', entry));
  data.onLiveSignedOut(() => workbench.push('live:signed-out', undefined));
  // Sends the same shape that 'wb:set-theme' answers with, so the page can treat a change by the
  // system and one by the user alike.
  platform.system.onDarkChanged(dark => workbench.push('wb:theme-changed', { dark }));
}
