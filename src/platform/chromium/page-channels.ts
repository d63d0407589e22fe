// Messages between one window's page and the main process.
import type { AppWindow, BridgeMember, BridgeMembers, Channels, Off, PageBridge } from '../platform.js';
import type { ToNode, ToPage } from './page-messages.js';
import { pageScriptText } from './page-script.js';
import type { PageConnection } from './pipe.js';
import { Signal, next } from '../../system/signal.js';

type Handler = (from: AppWindow, ...args: unknown[]) => unknown;

export class ChannelTable implements Channels {
  #handlers = new Map<string, Handler>();

  handle = (channel: string, handler: Handler): Off => {
    if (this.#handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`);
    this.#handlers.set(channel, handler);
    return () => void this.#handlers.delete(channel);
  };

  on = this.handle;

  async call(channel: string, from: AppWindow, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(from, ...args);
  }
}

/** The channels on which the page may send. */
function channelsOf(members: BridgeMembers): string[] {
  return Object.values(members).flatMap(member => {
    if (!isMember(member)) return channelsOf(member);
    return member.kind === 'subscribe' ? [] : [member.channel];
  });
}

const isMember = (member: BridgeMember | BridgeMembers): member is BridgeMember => typeof member.kind === 'string';

const messageOf = (e: unknown) => (e instanceof Error ? `${e.name}: ${e.message}` : String(e));

export class PageChannels {
  #context: number | null = null;
  readonly #allowed: Set<string>;
  #reached = new Signal();
  /** Resolves when the page can be reached for the first time. */
  readonly reached = next(this.#reached);

  constructor(
    private readonly page: PageConnection,
    private readonly mainFrame: string,
    private readonly origin: string,
    private readonly bridge: PageBridge | null,
    private readonly call: (channel: string, args: unknown[], own: boolean) => Promise<unknown>,
  ) {
    this.#allowed = new Set(bridge ? channelsOf(bridge.members) : []);
  }

  /** Sends its commands without waiting for results, so that they take effect before the page's first script. */
  install(): void {
    this.page.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
      if (frameId !== this.mainFrame || !isDefault || context.origin !== this.origin) return;
      this.#context = context.id;
      this.#reached.emit();
    });
    this.page.on('Runtime.executionContextDestroyed', event => {
      if (event.executionContextId === this.#context) this.#context = null;
    });
    this.page.on('Runtime.bindingCalled', call => {
      if (call.name === 'qvPost' && call.executionContextId === this.#context)
        void this.#handlePageMessage(JSON.parse(call.payload) as ToNode, call.executionContextId);
    });
    this.page.sendAndForget('Runtime.enable');
    this.page.sendAndForget('Runtime.addBinding', { name: 'qvPost' });
    const source = pageScriptText({ origin: this.origin, bridge: this.bridge });
    this.page.sendAndForget('Page.addScriptToEvaluateOnNewDocument', { source });
  }

  /** Resolves when the page has handled the message. Messages arrive in order. */
  async send(message: ToPage, contextId = this.#context): Promise<void> {
    if (contextId === null) return; // no page, nobody listens
    // JSON is also valid script, and this is twice as fast as Runtime.callFunctionOn. The only difference is a key named
    // __proto__: in a script it would set the object's prototype.
    const json = JSON.stringify(message);
    const expression = `qvReceive(${json.includes('"__proto__"') ? `JSON.parse(${JSON.stringify(json)})` : json})`;
    await this.page.send('Runtime.evaluate', { expression, contextId }).catch(() => {}); // the page has gone
  }

  async #handlePageMessage(message: ToNode, context: number): Promise<void> {
    try {
      if (!message.own && !this.#allowed.has(message.channel)) throw new Error('Forbidden');
      const value = await this.call(message.channel, message.args, message.own === true);
      if (message.n) await this.send({ answer: message.n, value }, context);
    } catch (e) {
      if (message.n)
        await this.send(
          { answer: message.n, error: `Error invoking remote method '${message.channel}': ${messageOf(e)}` },
          context,
        );
      else console.error(`[page-bridge] ${message.channel}`, e);
    }
  }
}
