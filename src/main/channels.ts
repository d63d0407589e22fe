// Puts handlers behind the lines of a channel table: the sender is checked and each argument converted, here and nowhere else.
import { NOT_YET, linesOf, type MessagesOf, type RequestsOf, type Table } from '../contract/channel.js';
import type { AppWindow, Channels } from '../platform/platform.js';

/** A function for each channel. It finds the window of the page that asks as `this`, where it needs to know. */
export type HandlersOf<T> = {
  [C in keyof Heard<T>]?: Heard<T>[C] extends (...args: infer A) => infer R
    ? (this: AppWindow, ...args: A) => R | Promise<Awaited<R>>
    : never;
};
type Heard<T> = RequestsOf<T> & MessagesOf<T>;

export function answerRequests<T extends Table>(
  channels: Channels,
  table: T,
  isSender: (from: AppWindow) => boolean,
  handlers: HandlersOf<T>,
): void {
  for (const line of linesOf(table)) {
    const handler = handlers[line.channel as keyof HandlersOf<T>] as ((...args: unknown[]) => unknown) | undefined;
    // Nobody waits for an answer, so what does not belong here is dropped.
    if (line.kind === 'send') channels.on(line.channel, (from, ...sent) => isSender(from) && handler?.apply(from, sent));
    if (line.kind !== 'invoke') continue;
    channels.handle(line.channel, (from, ...sent) => {
      if (!isSender(from)) throw new Error('Forbidden');
      if (!handler) throw new Error(NOT_YET);
      return handler.apply(
        from,
        line.args.map((a, i) => a.main(sent[i])),
      );
    });
  }
}
