// `window.qv` for the page's unit tests, made from the channel table, so that a test cannot handle a channel that does not exist.
import { isLine, type Table } from '../src/contract/channel.js';
import { qv, type AllHandlers, type Pushes, type Qv } from '../src/contract/channels.js';
import { Signal } from '../src/system/signal.js';

/** Installs the object. A request without a handler fails, and a message without one is dropped. */
export function fakeQv(handlers: Partial<AllHandlers> = {}) {
  const signals = new Map<string, Signal<[unknown]>>();
  const signalOf = (channel: string) => signals.get(channel) ?? signals.set(channel, new Signal()).get(channel)!;
  const handlerOf = (channel: string) => handlers[channel as keyof AllHandlers] as ((...args: unknown[]) => unknown) | undefined;

  function pageSide(member: Table[string]): unknown {
    if (!isLine(member)) return Object.fromEntries(Object.entries(member).map(([name, inner]) => [name, pageSide(inner)]));
    const { kind, channel } = member;
    if (kind === 'subscribe') return signalOf(channel).on;
    if (kind === 'send') return (...args: unknown[]) => void handlerOf(channel)?.(...args);
    return async (...args: unknown[]) => {
      const handler = handlerOf(channel);
      if (!handler) throw new Error(`This test does not answer ${channel}.`);
      return handler(...args);
    };
  }

  const scope = globalThis as { window?: object };
  Object.assign((scope.window ??= new EventTarget()), { qv: pageSide(qv) as Qv });
  return {
    /** Sends what the main process would send to the page. */
    push: <C extends keyof Pushes>(channel: C, payload: Pushes[C]): void => void signalOf(channel).emit(payload),
  };
}
