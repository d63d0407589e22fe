// The chat under plain Node, in a home folder of its own, with the scripted tool as its one agent.
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { ChatCli, ChatEvent } from '../src/contract/chat.js';
import type { NotificationInput } from '../src/contract/notify.js';
import { createAgents } from '../src/main/agents/agents.js';
import { createBridge, type BridgeOptions } from '../src/main/bridge/bridge.js';
import { infoOf } from '../src/main/bridge/info.js';
import { createChat } from '../src/main/chat/chat.js';
import { openSettings } from '../src/main/settings.js';
import { forcePendingKills } from '../src/system/process-tree.js';
import { scriptedTool, type ToolStep } from './agents/scripted-tool.js';
import { newFolder } from './test-folder.js';

export const PNG = { type: 'image/png', data: Buffer.from('89504e470d0a1a0a', 'hex').toString('base64') };

/** Only for its catalogue: the scripted tool calls no bridge. */
export const bridgeTools = createBridge({} as BridgeOptions);

/** The project "p-alpha" has `codeFolder`. */
export function scriptedChat(cli: ChatCli, ...script: ToolStep[]) {
  const home = newFolder();
  const [dataDir, codeFolder] = [join(home, 'data'), join(home, 'code')];
  mkdirSync(codeFolder);
  const tool = scriptedTool(home, cli, ...script);
  const env = { HOME: home, PATH: '/usr/bin:/bin', CLAUDECODE: '1' };
  const settings = openSettings(join(dataDir, 'settings.json'));
  const events: ChatEvent[] = [];
  const notices: NotificationInput[] = [];
  const chat = createChat({
    agents: createAgents({ settings, dialogs: { openFolder: async () => null }, getWindow: () => null, env, home }),
    bridge: { ...bridgeTools, bridgeInfo: () => infoOf({ port: 4300, token: 'the-token', userData: dataDir }) },
    settings,
    projectFolder: key => (key === 'p-alpha' ? codeFolder : null),
    send: event => void events.push(event),
    notify: notice => notices.push(notice),
    dataDir,
    home,
    tmpDir: home,
  });
  onTestFinished(() => {
    chat.stopAllChats();
    forcePendingKills();
  });

  const all = <T extends ChatEvent['type']>(type: T) =>
    events.filter((event): event is ChatEvent & { type: T } => event.type === type);
  const imagesFolder = join(dataDir, 'chat/images');
  return {
    chat,
    tool,
    home,
    codeFolder,
    events,
    notices,
    all,
    send: (request: object = {}) => chat.startChat({ chatId: 'c1', cli, text: 'Hello', access: 'full', ...request }),
    imageFolders: () => (existsSync(imagesFolder) ? readdirSync(imagesFolder) : []),
    /** Waits for the event of that type with that index. */
    async nth<T extends ChatEvent['type']>(type: T, index = 0) {
      await expect.poll(() => all(type).length).toBeGreaterThan(index);
      return all(type)[index]!;
    },
    /** Waits until the tool's process has closed, and returns every `done` so far. */
    async closed() {
      await expect.poll(chat.runningChatCount).toBe(0);
      return all('done');
    },
  };
}
