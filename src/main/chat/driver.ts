import type { Environment } from '../agents/child-env.js';
import type { Bridge } from '../bridge/bridge.js';
import type { BridgeInfo } from '../bridge/info.js';
import type { Cards } from './cards.js';
import type { SavedImages } from './images.js';
import type { TurnRequest } from './request.js';
import type { ChatTurn } from './turn.js';

export type BridgeTools = Pick<Bridge, 'toolCatalog' | 'unwrapToolCall'>;

/** All that is known about a turn before its tool starts. */
export interface TurnPlan {
  request: TurnRequest;
  instructions: string;
  /** For a session that has got its instructions earlier. */
  changes: string;
  images: SavedImages | null;
  /** The chat folder, in which the tool runs. */
  cwd: string;
  /** The code folder of the chat's project. */
  codeFolder: string | null;
  bridge: BridgeInfo;
  tools: BridgeTools;
  cards: Cards;
}

/** One protocol's way through a turn: how the tool is started, and the conversation once it runs. */
export interface Driver {
  args: string[];
  env?: Environment;
  drive(turn: ChatTurn): void;
}
