// Creates the subjects of the main process, and gives each what it needs. Functions may use a subject that is created further down.
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { sourceOf } from '../contract/data.js';
import { qvSignIn } from '../contract/signin.js';
import { NEW_SIGN_IN_KEY } from '../contract/storage.js';
import type { Platform } from '../platform/platform.js';
import { createFileSaver } from '../system/file-saver.js';
import { launch } from '../system/run.js';
import { removeLeftFolders } from '../system/temporary-folder.js';
import { unfinishedWork } from '../system/unfinished-work.js';
import { createAgents } from './agents/agents.js';
import { agentToolHandlers } from './agents/handlers.js';
import { retireClaudeRelay } from './agents/usage/retire-relay.js';
import { createQaRunner, qaHandlers } from './automations/qa-runner.js';
import { automationHandlers } from './automations/automation-handlers.js';
import { createScheduler } from './automations/scheduler.js';
import { createBridge } from './bridge/bridge.js';
import { bridgeHandlers } from './bridge/handlers.js';
import { answerRequests } from './channels/guard.js';
import { settingsHandlers } from './channels/settings-handlers.js';
import { registerIpc } from './channels/workbench-channels.js';
import { createChat, type Chat } from './chat/chat.js';
import { chatHandlers, endChatsOnExit } from './chat/handlers.js';
import { createCollector } from './collector/collector.js';
import { NO_KEYRING } from './collector/device-token.js';
import { collectorHandlers } from './collector/handlers.js';
import { gitHandlers } from './git/handlers.js';
import { createStartLinks, isLaunchLink } from './launcher/start-link.js';
import { installQuitGuard } from './lifecycle/quit-guard.js';
import { previewSession } from './preview/preview-session.js';
import { createPreview } from './preview/preview.js';
import { createProjectFolders, folderHandlers } from './project-folders.js';
import { createApiBridge } from './servers/api-bridge.js';
import { configureSession } from './servers/cookie-stores.js';
import { PROFILE_PATH, createConnectionOwner } from './servers/connection-owner.js';
import { createDataSource } from './servers/data-source.js';
import { serverHandlers } from './servers/handlers.js';
import { createTaskFiles } from './servers/task-files.js';
import { DEFAULT_SERVER_URL, LIVE_SERVER_URL, isSafeExternalUrl, normalizeServerUrl } from './servers/urls.js';
import { openSettings, type Settings } from './settings.js';
import { PROTOCOL, createAuth, findDeepLink } from './sign-in/auth.js';
import { signInHandlers } from './sign-in/handlers.js';
import { createSessionController } from './sign-in/session-controller.js';
import { storageHandlers } from './storage/handlers.js';
import { openPageValues } from './storage/page-values.js';
import { createStorage } from './storage/storage.js';
import { terminalHandlers } from './terminals/handlers.js';
import { createTerminals } from './terminals/terminals.js';
import { updateHandlers } from './updates/handlers.js';
import { findUpdateSource } from './updates/source.js';
import { createUpdater } from './updates/updater.js';
import { voiceHandlers } from './voice/handlers.js';
import { createVoice } from './voice/voice.js';
import { attachContextMenu } from './windows/context-menu.js';
import { windowHandlers } from './windows/handlers.js';
import { installMenu } from './windows/menu.js';
import { createNotifications } from './windows/notifications.js';
import { signInBridge, webGlobals, workbenchBridge } from './windows/page-bridges.js';
import { SIGN_IN_PAGE, createWindows } from './windows/windows.js';
import { WORKBENCH_PAGE, createWorkbench } from './windows/workbench.js';

/**
 * Only a stored `true` counts. A missing or odd value means signed out.
 */
const isSignedIn = (settings: Settings) => settings.get('signedIn') === true;

/** Opens the app's settings, and so finds out which page it will show first. */
export function openMemory(dataDir: string) {
  // One saver serves both the settings and the page values, so a single pair of listeners further
  // down can report the trouble of either.
  const saver = createFileSaver();
  // Listeners of `exit` can only do synchronous work, so this is the last chance to write what is
  // still waiting. It is registered before any other part of the app is created, and listeners run
  // in that order; the relaunch relies on this.
  process.once('exit', saver.finish);
  const settings = openSettings(join(dataDir, 'settings.json'), saver);
  return { saver, settings, firstPage: isSignedIn(settings) ? WORKBENCH_PAGE : SIGN_IN_PAGE };
}

/** How this run of the app was started. */
interface Launch {
  platform: Platform;
  /**
   * The result of openMemory, which has to run first: its saver and settings are used here, not
   * opened again.
   */
  memory: ReturnType<typeof openMemory>;
  /**
   * Searched for a link and for `--no-keyring`, and passed on when the app starts itself again.
   */
  argv: string[];
  /** The folder with the app's own files. */
  root: string;
  version: string;
  /** The file of a packaged build. */
  appImage: string | undefined;
  /** The command that starts the app for a link. Undefined if the desktop's entries and links are to stay as they are. */
  command: string[] | undefined;
  icon: string;
}

/** Runs while the browser creates the first window. */
export function createSubjects({ platform, memory, argv, root, version, appImage, command, icon }: Launch) {
  const { app, channels, cookieStores, system } = platform;
  // With `||`, a variable that is set but empty also falls back to the built-in address.
  const defaultServer = normalizeServerUrl(process.env['QV_DEFAULT_SERVER_URL'] || DEFAULT_SERVER_URL);
  const liveServer = normalizeServerUrl(process.env['QV_LIVE_SERVER_URL'] || LIVE_SERVER_URL);

  // Settings
  const { saver, settings } = memory;
  // A damaged file is replaced by a new one, but any other error while opening it is thrown, and
  // then createSubjects ends here.
  const pageValues = openPageValues(join(app.dataDir, 'page-values.db'), saver);
  /** Read again at each use, so that a change of the server counts at once. */
  function serverOrigin(): string {
    // Never fails: an address that cannot be normalized gives the default server, so callers need
    // no error handling of their own.
    try {
      return normalizeServerUrl(String(settings.get('serverUrl') ?? ''));
    } catch {
      return defaultServer;
    }
  }
  /** False if the address must not be opened by the system's programs, or if none of them opens it. */
  const openExternalSafely = async (url: string) => isSafeExternalUrl(url) && system.openExternal(url);

  // Covers the app's windows as well as the views embedded in them.
  for (const pages of [platform.windows, platform.views])
    pages.onOpening(page => attachContextMenu(page, { system, openExternalSafely }));

  // The servers, the windows and the sign-in
  const { apiRequest, exchangeCode } = createApiBridge(cookieStores);
  // The owner and the data source need each other. The data source takes the finished owner, while
  // the owner reaches `data` and `collector` only inside functions. Those must not be called
  // before the lines that create the two have run, or the access throws a ReferenceError.
  const owner = createConnectionOwner({
    settings,
    serverOrigin,
    askProfile: () => apiRequest(serverOrigin(), { path: PROFILE_PATH }, () => {}),
    forget() {
      collector.forgetToken();
      return data.signOutLive();
    },
  });
  const data = createDataSource({ apiRequest, cookieStores, settings, liveServer, owner });
  /** Links open the app that has called this last. */
  function takeLinks(): void {
    // Without a command nothing is registered, so the calls of takeLinks need no check of their
    // own.
    if (command) void system.registerScheme(PROTOCOL, command, icon);
  }
  const auth = createAuth(url => {
    takeLinks(); // another app, with its own data folder, may have been started since
    return openExternalSafely(url);
  });
  // The workbench and the quit guard also need each other. The workbench comes first, so it may
  // name the guard only within functions, whereas the guard can take getWorkbench directly.
  const workbench = createWorkbench({
    platform,
    settings,
    bridge: workbenchBridge,
    webGlobals,
    openExternalSafely,
    previewSession: url => previewSession(url, openExternalSafely),
    // Passing `quitGuard.mayClose` itself would read the guard at once, before it exists, and
    // throw. The same holds for the other short functions around subjects that are created later.
    mayClose: window => quitGuard.mayClose(window),
    mayReload: (window, message) => quitGuard.mayReload(window, message),
    isSessionEnding: () => quitGuard.isAskingToSignIn(),
    stopWork: () => quitGuard.stopWork(),
  });
  const { getWorkbench, push } = workbench;
  const quitGuard = installQuitGuard({
    app,
    dialogs: platform.dialogs,
    getWindow: getWorkbench,
    views: platform.views,
    runningChatCount: () => chat.runningChatCount(),
    busyTerminals: () => terminals.busyTerminals(),
    unfinishedWork,
    stopAllChats: () => chat.stopAllChats(),
    // The promise is dropped, so the guard does not wait for the terminals. The quit handler
    // further down does, before it stops the collector.
    killAllTerminals: () => void terminals.killAllTerminals(),
  });
  // Handed over as a function, since each call builds the script from the values of that moment. A
  // text made here would give a reloaded page the values of the start.
  app.serveScript('/page-values', pageValues.script);
  const windows = createWindows({
    windows: platform.windows,
    settings,
    signInBridge,
    webGlobals,
    openExternalSafely,
    data,
    liveServer,
  });
  const session = createSessionController({
    settings,
    cookieStores,
    auth,
    exchangeCode,
    data,
    windows,
    workbench,
    // The collector is created further down, so its method is looked up only when tracking has to
    // stop.
    stopTracking: () => collector.stop(),
    owner,
    onSignedIn() {
      // The mark is stored with the page's values, so the page gets it with its next values
      // script, even if the app is restarted in between.
      pageValues.save({ [NEW_SIGN_IN_KEY]: '1' });
      bridge.forgetActivity();
    },
    maySignOut: quitGuard.mayLeavePages,
    maySignInAgain: quitGuard.maySignInAgain,
    isAsking: quitGuard.isAsking,
    defaultServer,
    serverOrigin,
    version,
  });

  // Files and folders
  const taskFiles = createTaskFiles({ data, serverOrigin, onSignedOut: session.handleSessionExpired });
  const folders = createProjectFolders({ settings, dialogs: platform.dialogs, getWindow: getWorkbench, dataDir: app.dataDir });
  // `resolve` turns a relative root into an absolute path, so a later change of the working
  // directory cannot shift the folder that is measured.
  const storage = createStorage({ settings, dataDir: app.dataDir, logDir: app.logDir, installDir: resolve(root) });
  app.serve('/photo', query => taskFiles.userPhoto(query.get('file') ?? '', sourceOf({ source: query.get('source') })));

  // The agent tools on this machine
  const agents = createAgents({
    settings,
    dialogs: platform.dialogs,
    getWindow: getWorkbench,
    env: process.env,
    home: homedir(),
  });

  // The agents' sessions, whether the app or the user has started them
  const collector = createCollector({
    dataDir: app.dataDir,
    machine: { env: agents.env, home: homedir(), platform: process.platform },
    now: Date.now,
    secrets: argv.includes('--no-keyring') ? NO_KEYRING : platform.secrets,
    apiRequest,
    confirmOwner: owner.confirm,
    projectFolders: folders.projectFolders,
    listAccounts: agents.listAccounts,
    chatFolder: () => chat.chatFolder(),
    waitsForUser: pid => terminals.waitsForUser(pid),
  });
  // Brings the collector in line with the settings; it needs both the user's choice and a sign-in.
  // It runs each time the page asks for its info, so starting must be harmless while the collector
  // already runs.
  function applyTracking(): void {
    if (settings.get('agentTracking') === true && isSignedIn(settings)) collector.start(serverOrigin());
    else collector.stop();
  }
  function setAgentTracking(enabled: boolean): void {
    // Stored first, because applyTracking takes the choice from the settings and not from an
    // argument.
    settings.set({ agentTracking: enabled });
    applyTracking();
    void push('settings:tracking', enabled);
  }

  // The bridge, through which agents reach the servers and the preview
  const preview = createPreview({
    views: platform.views,
    settings,
    getWorkbench,
    push,
    isTerminalOpen: bridgeId => terminals.isTerminalOpen(bridgeId),
  });
  // Takes methods of the preview, the task files and the session directly, so it has to be created
  // after these three.
  const bridge = createBridge({
    dataRequest: data.dataRequest,
    v4Connection: data.v4Connection,
    settings,
    userData: app.dataDir,
    version,
    serverOrigin,
    uploadTaskFile: taskFiles.uploadTaskFile,
    browser: preview.browser,
    onSignedOut: session.handleSessionExpired,
  });

  // The Home chat
  const chat: Chat = createChat({
    agents,
    bridge,
    settings,
    projectFolder: folders.projectFolder,
    send: event => push('chat:event', event),
    // The notifications are created after the chat, hence the function around them.
    notify: notice => notifications.show(notice),
    dataDir: app.dataDir,
    home: homedir(),
    tmpDir: tmpdir(),
  });
  // The chat, the terminals and the scheduler each register here or further down for the end of
  // the page.
  workbench.onPageEnded(chat.abandonChats);
  endChatsOnExit(chat);

  // Terminals
  const terminals = createTerminals({
    agents,
    settings,
    push,
    // Asked at each use, because the bridge starts to listen only near the end of createSubjects
    // and has no address before.
    bridgeInfo: () => bridge.bridgeInfo(),
    claudeSettings: () => collector.status().claudeSettings,
    hintLaunch: collector.hintLaunch,
    startOf: collector.startOf,
  });
  workbench.onPageEnded(() => void terminals.killAllTerminals());
  app.onWillQuit(async () => {
    await terminals.killAllTerminals(); // this includes terminals whose programs ignore the hang-up
    collector.stop(); // only after the agents there have reported their end
  });

  // The QA runner
  const qaRunner = createQaRunner({
    settings,
    // The server is read for each request, so the runner follows a change of the server without a
    // restart.
    request: request => data.dataRequest(serverOrigin(), request, session.handleSessionExpired),
    projectFolder: folders.projectFolder,
    person: owner.person,
    hasWindow: () => getWorkbench() !== null,
    push,
    now: Date.now,
  });

  // Agents that start by a schedule or a link
  const scheduler = createScheduler({
    settings,
    push,
    now: Date.now,
    projectFolders: folders.projectFolders,
    resolveProjectFolder: folders.resolveProjectFolder,
    listModels: () => chat.chatModels(),
    person: owner.person,
    hasWindow: () => getWorkbench() !== null,
    env: process.env,
    agentEnv: agents.env,
    home: homedir(),
  });
  workbench.onPageEnded(scheduler.pageEnded);
  const startLinks = createStartLinks({ agents, collector, settings, dialogs: platform.dialogs });
  async function handleDeepLink(link: string): Promise<void> {
    // Links of the sign-in and links that launch an agent share one scheme; this test tells them
    // apart.
    if (!isLaunchLink(link)) return session.handleDeepLink(link);
    await windows.focusExisting(); // the workbench does not come to the front, since a user who follows a link is in the browser
    applyTracking(); // the app may just have been started by this link, which needs tracking
    // Not awaited, so that carryOn, which waits for this function, is not held up by the launch.
    void startLinks.handleLaunchLink(link);
  }

  app.startAgain = () => {
    // A packaged build is started by its own file. Otherwise Node's or Electron's program needs
    // its options and the script again, in this order: program, options, script, arguments. If
    // `argv` also held the program and the script, the new process would get them twice.
    const program = appImage ? [appImage] : [process.execPath, ...process.execArgv, process.argv[1]!];
    const rest = argv.filter(a => a !== findDeepLink(argv)); // the link has been handled already
    void launch(program[0]!, [...program.slice(1), ...rest]);
  };

  // Notifications and updates
  const notifications = createNotifications({
    settings,
    // The icon comes last in the object, so it replaces one that a notice might bring along.
    notify: notice => system.notify({ ...notice, icon }),
    getWindow: getWorkbench,
    listSessions: collector.listSessions,
  });
  const updater = createUpdater({
    app,
    dialogs: platform.dialogs,
    version,
    source: findUpdateSource({ resources: root, appImage, folder: join(app.dataDir, 'update'), version }),
    // The result tells the updater whether a workbench was there to show the state. The message is
    // pushed in either case.
    present(state) {
      void push('update:state', state);
      return getWorkbench() !== null;
    },
    // Registered instead of called, so the new process starts only as this one exits. The saver's
    // listener was registered earlier and runs first, so waiting changes are written before the
    // new run opens the same files.
    relaunch: () => process.once('exit', app.startAgain),
  });

  // After a normal start, this is what sets tracking in motion. The other ways are a launch link
  // and a change of the setting.
  function info() {
    // The page needs this result before it can draw. Reading thousands of sessions starts only afterwards.
    setImmediate(applyTracking);
    return { platform: process.platform, version, serverOrigin: serverOrigin(), liveOrigin: liveServer };
  }

  // All subjects exist. Now they are connected and started
  takeLinks();
  configureSession({
    cookieStores,
    version,
    serverOrigin,
    liveServer,
    // The workbench has precedence; while there is none, the main window is used.
    progressWindow: () => getWorkbench() ?? windows.getMainWindow(),
  });
  // The sign-in page has its own group of requests, with a check of the sender. The requests of
  // the workbench are registered separately below.
  answerRequests(channels, qvSignIn, windows.isSignInSender, session.requests);
  retireClaudeRelay({ settings, dataDir: app.dataDir, env: process.env, home: homedir() });
  // All handlers end up in one object. If two groups used the same channel name, the later one
  // would silently replace the earlier, so each name must occur once.
  registerIpc(channels, getWorkbench, {
    ...serverHandlers({ data, taskFiles, serverOrigin, onSignedOut: session.handleSessionExpired }),
    ...signInHandlers({ data, owner, windows, workbench, serverOrigin, signOut: session.signOut }),
    ...windowHandlers({ workbench, notifications, info, openExternalSafely }),
    ...settingsHandlers({ settings, notifications, serverOrigin, version, setAgentTracking }),
    ...updateHandlers(updater, quitGuard),
    ...storageHandlers(storage, pageValues),
    ...voiceHandlers(createVoice({ env: process.env, home: homedir(), temp: tmpdir(), now: Date.now }), agents),
    ...folderHandlers(folders),
    ...gitHandlers(folders, settings),
    ...agentToolHandlers(agents),
    ...chatHandlers(chat),
    ...terminalHandlers(terminals),
    ...collectorHandlers(collector),
    ...automationHandlers(scheduler),
    ...bridgeHandlers(bridge, settings),
    ...preview.handlers,
    ...qaHandlers(qaRunner),
  });
  bridge.onActivity(entry => void push('bridge:activity-added', entry));
  // The two listeners form a pair on one channel: a reason says that changes are not on the disk,
  // and null takes that back once the saver has caught up.
  saver.onFailed(reason => void push('storage:unsaved', reason));
  saver.onCaughtUp(() => void push('storage:unsaved', null));
  app.onWillQuit(workbench.takeLastChanges);
  data.onLiveSignedOut(() => void push('live:signed-out', undefined));
  system.onDarkChanged(dark => void push('wb:theme-changed', { dark }));

  // Done at the start as well as at the end, since a run that was killed has not reached its quit
  // handler.
  agents.cleanupOpenCodeConfigs();
  app.onWillQuit(agents.cleanupOpenCodeConfigs);
  chat.sweepChatImages();

  installMenu({
    platform,
    openExternalSafely,
    version,
    setAgentTracking,
    signOut: session.signOut,
    // A change of the server goes through the same sign-out as the entry for signing out; only the
    // option differs.
    changeServer: () => session.signOut({ focusServer: true }),
    agentTracking: () => settings.get('agentTracking') === true,
    isWorkbench: w => w === getWorkbench(),
    reloadWorkbench: workbench.reloadUi,
    checkForUpdatesInteractive: updater.checkForUpdatesInteractive,
  });

  // A failure is logged and nothing more: the rest of the app starts without the bridge. Its
  // address and settings file are read only in the success branch, where they must exist.
  bridge.startBridge().then(
    () => console.log(`[bridge] listening on ${bridge.bridgeInfo()!.mcpUrl}, see ${bridge.bridgeInfo()!.claudeConfig}`),
    (e: Error) => console.warn('[bridge] could not start the local MCP/API bridge', e.message),
  );

  app.onWindowsClosed(() => {
    // On macOS an app stays open without windows, which is why the second-instance handler below
    // must be able to open one.
    if (process.platform !== 'darwin') void app.quit();
  });

  scheduler.startAutomations();
  app.onWillQuit(scheduler.stopAutomations);

  // Checks the sign-in at each call, because it also serves later starts, when the user may have
  // signed out. If settings were lost, the sign-in page shows the reason as its error.
  const openFirstWindow = () =>
    isSignedIn(settings) ? session.showMain() : session.showSignIn(settings.loss ? { error: settings.loss } : {});

  /** Starts everything that can wait until the first window is open. */
  async function carryOn(): Promise<void> {
    const link = findDeepLink(argv);
    // Awaited before the listener below is registered, so the link that started this run is dealt
    // with ahead of those from later starts.
    if (link) await handleDeepLink(link);
    app.onSecondInstance(async args => {
      if (platform.windows.all().length === 0) await openFirstWindow(); // on macOS, the app continues without windows
      const sent = findDeepLink(args);
      // A second start without a link is just a wish to see the app, so a window gets the focus.
      await (sent ? handleDeepLink(sent) : session.focusAny());
    });

    qaRunner.startQaRunner();
    notifications.start();
    app.onWillQuit(notifications.stop);
    updater.startAutoUpdates();
    removeLeftFolders(tmpdir(), Date.now());
  }

  // The caller has to open the first window before it calls carryOn, which goes on to handle links
  // that expect a window to be there.
  return { getWorkbench, openFirstWindow, carryOn };
}
