// The whole channel table of the workbench page, in the shape of the object that the page gets.
import { accounts } from './accounts.js';
import { agents } from './agents.js';
import { automations } from './automations.js';
import { bridge, handoff } from './bridge.js';
import { browserAgent } from './browser.js';
import type { HandlersOf, PageSide, PushesOf } from './channel.js';
import { chat } from './chat.js';
import { checkpoints } from './checkpoints.js';
import { data } from './data.js';
import { folders } from './folders.js';
import { live } from './live.js';
import { notify } from './notify.js';
import { qa } from './qa.js';
import { repoSync } from './reposync.js';
import { settings } from './settings.js';
import { shell } from './shell.js';
import { storage } from './storage.js';
import { taskGit } from './taskgit.js';
import { terminal } from './terminal.js';
import { tools } from './tools.js';
import { update } from './update.js';
import { usage } from './usage.js';
import { voice } from './voice.js';

/**
 * Joins the lines of all areas into one table, from which the types below derive what the page
 * calls, what the main process must handle and what it can push. Some areas stay nested, as `chat`
 * does, while others lend single lines to the top level. Where a line sits decides only its place
 * in the page's object: `agentActivity` is at the top, yet its channel is still "bridge:activity".
 * A line that is left out here is missing from all of these types.
 */
export const qv = {
  info: shell.info,
  api: data.api,
  tools: tools.tools,
  toolIcons: tools.toolIcons,
  launchExternal: tools.launchExternal,
  agentStartProblem: tools.agentStartProblem,
  whyAskFirst: tools.whyAskFirst,
  agentPromptLine: tools.agentPromptLine,
  openExternal: shell.openExternal,
  downloadTaskFile: data.downloadTaskFile,
  previewTaskFile: data.previewTaskFile,
  loadOutsidePicture: data.loadOutsidePicture,
  taskFileLimits: data.taskFileLimits,
  uploadTaskFile: data.uploadTaskFile,
  signOut: shell.signOut,
  reload: shell.reload,
  setTheme: shell.setTheme,
  onThemeChanged: shell.onThemeChanged,
  git: tools.git,
  agentActivity: bridge.agentActivity,
  onAgentActivity: bridge.onAgentActivity,
  bridgeInfo: bridge.bridgeInfo,
  chat,
  projectFolder: folders.projectFolder,
  chooseProjectFolder: folders.chooseProjectFolder,
  useProjectFolder: folders.useProjectFolder,
  projectFolders: folders.projectFolders,
  removeProjectFolder: folders.removeProjectFolder,
  agentSessions: agents.agentSessions,
  agentLastMessage: agents.agentLastMessage,
  agentTaskFolder: agents.agentTaskFolder,
  agentTaskSession: agents.agentTaskSession,
  createTaskWorktree: tools.createTaskWorktree,
  handoff,
  qa,
  repoSync,
  storage,
  taskGit,
  accounts,
  settings: settings.settings,
  setAgentTracking: settings.setAgentTracking,
  onAgentTracking: settings.onAgentTracking,
  setNotifications: settings.setNotifications,
  setAgentWikiPageLimit: settings.setAgentWikiPageLimit,
  setAgentQuorvelTools: settings.setAgentQuorvelTools,
  automations,
  notify,
  providerUsage: usage.providerUsage,
  liveStatus: live.liveStatus,
  liveSignIn: live.liveSignIn,
  liveSignOut: live.liveSignOut,
  onLiveSignedOut: live.onLiveSignedOut,
  update,
  checkpoints,
  voice,
  browserAgent,
  terminal,
};

/**
 * The same nesting as the table, with each line replaced by a function. A request returns a
 * promise, so `automations.list` gives `Promise<AutomationState>` here, and a push line such as
 * `automations.onFire` takes a listener and returns a function.
 */
export type Qv = PageSide<typeof qv>;
/** What the page gets on each channel, by the channel's name. */
export type Pushes = PushesOf<typeof qv>;
/** Sends something to the workbench page, if there is one. Resolves once the page has it. */
export type Push = <C extends keyof Pushes>(channel: C, payload: Pushes[C]) => Promise<void>;

/**
 * Flat, unlike the page's object: the keys are channel names, such as "automations:run-now", and
 * not member names. Push lines have no entry, since the page sends nothing on them. A handler may
 * return its result directly or as a promise. Because the names are matched by their text before
 * the colon, `Handlers<'bridge'>` finds "bridge:activity" and "bridge:info" although both lines
 * sit at the top level of `qv`.
 */
export type AllHandlers = HandlersOf<typeof qv>;
/** The handlers of one subject, by whole areas and single channels: `Handlers<'folder' | 'agents:task-folder'>`. */
export type Handlers<Names extends string> = Pick<AllHandlers, keyof AllHandlers & (Names | `${Names}:${string}`)>;
