import type { Environment } from '../agents/child-env.js';
import type { Bridge } from '../bridge/bridge.js';
import type { BridgeInfo } from '../bridge/info.js';
import type { Cards } from './cards.js';
import type { SavedImages } from './images.js';
import type { TurnRequest } from './request.js';
import type { ChatTurn } from './turn.js';

export type BridgeTools = Pick<Bridge, 'toolCatalog' | 'unwrapToolCall'>;

/** Everything that is known about a turn before its tool starts. */
export interface TurnPlan {
  request: TurnRequest;
  instructions: string;
  /** What has changed since the session got its instructions. */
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

/** How to run a turn in one protocol: the tool's arguments, and the conversation with it. */
export interface Driver {
  args: string[];
  env?: Environment;
  drive(turn: ChatTurn): void;
}
