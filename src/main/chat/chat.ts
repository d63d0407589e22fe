// The turns of the Home chat. Each message starts an agent tool in a folder of the app, with the bridge as its MCP server.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { sentenceOf } from '../../contract/channel.js';
import { isAcpCli, STOPPED, type ChatEvent, type ChatModelLists, type TurnEvent } from '../../contract/chat.js';
import type { NotificationInput } from '../../contract/notify.js';
import { isFolder } from '../../system/is-folder.js';
import { spawnTree } from '../../system/process-tree.js';
import type { Agents } from '../agents/agents.js';
import { toolEnv } from '../agents/child-env.js';
import { installedPath } from '../agents/launch.js';
import type { Bridge } from '../bridge/bridge.js';
import type { BridgeInfo } from '../bridge/info.js';
import type { Settings } from '../settings.js';
import { acpDriver } from './acp/driver.js';
import { createPolicyFiles } from './acp/policy-files.js';
import { createCards } from './cards.js';
import { claudeDriver } from './claude.js';
import { codexDriver } from './codex.js';
import type { BridgeTools, Driver, TurnPlan } from './driver.js';
import { removeImages, saveChatImages, type SavedImages } from './images.js';
import { changedRules, chatInstructions } from './instructions.js';
import { acpModels, codexModels } from './models.js';
import { createFileSearch } from './project-files.js';
import { readRequest, type TurnRequest } from './request.js';
import { ChatTurn } from './turn.js';

export interface ChatOptions {
  agents: Pick<Agents, 'findAgent' | 'accountEnv' | 'env'>;
  bridge: BridgeTools & Pick<Bridge, 'bridgeInfo'>;
  settings: Settings;
  /** The code folder that is linked to a project, if it exists. */
  projectFolder: (projectKey: string) => string | null;
  /** If this returns a promise, it resolves when the page has handled the event. */
  send: (event: ChatEvent) => unknown;
  notify: (notice: NotificationInput) => unknown;
  dataDir: string;
  /** The user's home and temporary folders. */
  home: string;
  tmpDir: string;
  now?: () => number;
}

export type Chat = ReturnType<typeof createChat>;

export function createChat(options: ChatOptions) {
  const { agents, bridge, settings, projectFolder, send, notify, dataDir, home, tmpDir, now = Date.now } = options;
  const { env } = agents;
  const cards = createCards({ notify, now });
  const { policyFile, removePolicyFolder } = createPolicyFiles({ tmpDir, now });
  const searchProjectFiles = createFileSearch(now);
  const workFolder = join(dataDir, 'chat');
  const imagesFolder = join(workFolder, 'images');

  /** The chats whose tool is being looked for. Stopping such a chat removes it here, and the start then fails. */
  const starting = new Map<string, TurnRequest>();
  /** Each chat's latest turn, until its process closes. */
  const runs = new Map<string, ChatTurn>();
  /** Every turn whose process has not closed, including one that is done and has a successor in `runs`. */
  const alive = new Set<ChatTurn>();
  /** Counts the loads of the page: a turn sends its events only to the page that started it. */
  let currentPage = 0;

  function chatFolder(): string {
    mkdirSync(workFolder, { recursive: true });
    return workFolder;
  }

  /** The folder comes from the settings, never from the request, so that a page cannot send an agent into any other folder. */
  function projectFolderOf({ project }: TurnRequest): string | null {
    const folder = project.uniqId && projectFolder(project.uniqId);
    return folder && isFolder(folder) ? folder : null;
  }

  /** Fails if the account is not one of Codex's. */
  function codexHomeOf(account: string): string {
    const { CODEX_HOME } = { ...env, ...agents.accountEnv('codex', account) };
    return CODEX_HOME || join(home, '.codex');
  }

  function driverOf(plan: TurnPlan, program: string): Driver {
    const { cli, account } = plan.request;
    if (isAcpCli(cli)) return acpDriver(cli, plan, { settings, policyFile, appEnv: env });
    const drivers = {
      claude: () => claudeDriver(plan),
      codex: () => codexDriver(plan, { program, codexHome: codexHomeOf(account) }),
    };
    return drivers[cli]();
  }

  function track(turn: ChatTurn): void {
    const { chatId } = turn.request;
    runs.set(chatId, turn);
    alive.add(turn);
    turn.stopping.on(() => cards.closePrompts(turn));
    turn.closing.on(() => {
      if (runs.get(chatId) === turn) runs.delete(chatId);
      alive.delete(turn);
      cards.closePrompts(turn);
    });
  }

  /** Resolves once the tool runs. If the start fails, nothing is left of it. */
  async function begin(request: TurnRequest, info: BridgeInfo, images: SavedImages | null): Promise<void> {
    const { chatId } = request;
    starting.set(chatId, request);
    try {
      await startTurn(request, info, images);
    } catch (error) {
      if (images) removeImages(images.folder);
      throw error;
    } finally {
      if (starting.get(chatId) === request) starting.delete(chatId);
    }
  }

  async function startTurn(request: TurnRequest, info: BridgeInfo, images: SavedImages | null): Promise<void> {
    const { chatId, cli } = request;
    const agent = await agents.findAgent(cli);
    if (starting.get(chatId) !== request) throw new Error(STOPPED);
    const path = installedPath(agent);
    const account = isAcpCli(cli) ? {} : agents.accountEnv(cli, request.account);

    const [cwd, codeFolder] = [chatFolder(), projectFolderOf(request)];
    const today = new Date(now());
    const [instructions, changes] = [chatInstructions(request, codeFolder, today), changedRules(request, today)];
    const plan = { request, instructions, changes, images, cwd, codeFolder, bridge: info, tools: bridge, cards };
    const driver = driverOf(plan, path);
    const wiring = { QUORVEL_API_URL: info.apiUrl, QUORVEL_MCP_URL: info.mcpUrl, QUORVEL_API_TOKEN: info.token };
    const child = spawnTree(path, driver.args, { cwd, env: toolEnv(path, { ...wiring, ...account, ...driver.env }, env) });

    const page = currentPage;
    const sendEvent = (event: TurnEvent) => page === currentPage && send({ chatId, ...event });
    const turn = new ChatTurn(request, agent.name, child, sendEvent);
    track(turn);
    let ownImages = images;
    turn.sessionLost.on(() => {
      if (page !== currentPage) return;
      ownImages = null; // the next turn has them now
      const anew = { ...request, resume: '', fork: false };
      begin(anew, info, images).catch((error: unknown) => sendEvent({ type: 'done', ok: false, error: sentenceOf(error) }));
    });
    turn.closed.on(() => {
      if (ownImages) removeImages(ownImages.folder);
    });
    driver.drive(turn);
  }

  /** Returns at once. After that, no chat counts as running. */
  function stopAllChats(): void {
    for (const turn of alive) turn.stop();
    for (const table of [starting, runs, alive]) table.clear();
  }

  return {
    chatFolder,
    stopAllChats,
    answerPrompt: cards.answerPrompt,
    pendingPrompts: cards.pendingPrompts,
    forgetChat: cards.forgetChat,
    runningChatCount: () => runs.size,
    searchFiles: (projectKey: string, query: string) => searchProjectFiles(projectFolder(projectKey), query),
    /** Call this when the app starts. No turn outlives the app, so all images in the folder were left by an earlier run. */
    sweepChatImages: () => removeImages(imagesFolder),
    removePolicyFolder,

    /** Resolves once the tool runs. If the start fails, no event is sent and nothing is left of it. */
    async startChat(sent: unknown): Promise<{ ok: true }> {
      const request = readRequest(sent);
      const { chatId } = request;
      // A turn that is done may take a while to close. The next message does not wait for that.
      if (starting.has(chatId) || runs.get(chatId)?.isDone === false)
        throw new Error('This chat is still answering. Stop it or wait.');
      const info = bridge.bridgeInfo();
      if (!info) throw new Error('The Quorvel bridge is not running yet. Try again in a moment.');
      const images = saveChatImages(request.images, imagesFolder, chatId);
      await begin(request, info, images);
      return { ok: true };
    },

    stopChat(chatId: string): boolean {
      const turn = runs.get(chatId);
      turn?.stop();
      return starting.delete(chatId) || turn !== undefined;
    },

    /** Stops all turns, as the page has reloaded or crashed: the next page could neither show nor stop them. */
    abandonChats(): void {
      currentPage++;
      stopAllChats();
    },

    chatModels(codexAccount = ''): ChatModelLists {
      const acp = acpModels(settings);
      try {
        return { codex: codexModels(codexHomeOf(codexAccount)), acp };
      } catch {
        return { codex: [], acp };
      }
    },
  };
}
