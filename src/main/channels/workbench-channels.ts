// Connects the subjects' handlers with the workbench's channels. A channel without a handler does not compile.
import { qv, type AllHandlers } from '../../contract/channels.js';
import type { AppWindow, Channels } from '../../platform/platform.js';
import { answerRequests } from './guard.js';

export function registerIpc(channels: Channels, getWorkbench: () => AppWindow | null, handlers: AllHandlers): void {
  const isWorkbenchSender = (from: AppWindow) => from === getWorkbench();
  answerRequests(channels, qv, isWorkbenchSender, handlers);
}
