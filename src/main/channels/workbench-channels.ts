// Joins the subjects' handlers behind the workbench's guard. A channel without a handler does not compile.
import { NOT_YET } from '../../contract/channel.js';
import { qv, type AllHandlers } from '../../contract/channels.js';
import type { AppWindow, Channels } from '../../platform/platform.js';
import { answerRequests } from './guard.js';

const UNBUILT_CHANNELS = [
  // Agent tools
  'tools:icons',
  'usage:providers',
] as const;
type Unbuilt = (typeof UNBUILT_CHANNELS)[number];

function notYet(): never {
  throw new Error(NOT_YET);
}

export function registerIpc(
  channels: Channels,
  getWorkbench: () => AppWindow | null,
  handlers: Omit<AllHandlers, Unbuilt>,
): void {
  const unbuilt = Object.fromEntries(UNBUILT_CHANNELS.map(channel => [channel, notYet])) as Record<Unbuilt, () => never>;
  answerRequests(channels, qv, from => from === getWorkbench(), { ...unbuilt, ...handlers });
}
