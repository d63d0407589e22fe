// Connects handlers with a channel table, for the right window only. Requests arrive with converted arguments, messages as sent.
import { linesOf, type HandlersOf, type Table } from '../../contract/channel.js';
import type { AppWindow, Channels } from '../../platform/platform.js';

export function answerRequests<T extends Table>(
  channels: Channels,
  table: T,
  isSender: (from: AppWindow) => boolean,
  handlers: HandlersOf<T>,
): void {
  for (const line of linesOf(table)) {
    const handler = handlers[line.channel as keyof HandlersOf<T>] as (...args: unknown[]) => unknown;
    // The page does not wait for a result of a message, so one from another window is simply dropped.
    if (line.kind === 'send') channels.on(line.channel, (from, ...sent) => isSender(from) && handler(...sent));
    if (line.kind !== 'invoke') continue;
    channels.handle(line.channel, (from, ...sent) => {
      if (!isSender(from)) throw new Error('Forbidden');
      return handler(...line.args.map((argument, i) => argument.main(sent[i])));
    });
  }
}
