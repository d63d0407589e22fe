// The browser's debugging protocol over two file descriptors: JSON messages, each ended by a zero byte.
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Off } from '../platform.js';
import { Signal } from '../../system/signal.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
interface Waiting {
  method: string;
  sessionId: string | undefined;
  resolve(v: unknown): void;
  reject(e: Error): void;
}
interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; data?: string };
}

/** One attached target (a page, an embedded view), or the browser itself. */
export class PageConnection {
  #events = new Map<string, Signal<[unknown]>>();

  constructor(private readonly ask: (method: string, params: unknown) => Promise<unknown>) {}

  send<M extends keyof Commands>(method: M, ...[params]: Commands[M]['paramsType']): Promise<Commands[M]['returnType']> {
    return this.ask(method, params) as Promise<Commands[M]['returnType']>;
  }

  /** The value of an expression in the page, or that of its promise. Fails with the first line of an error. */
  async evaluate(expression: string, userGesture: boolean): Promise<unknown> {
    const options = { awaitPromise: true, returnByValue: true, userGesture };
    const { result, exceptionDetails: failure } = await this.send('Runtime.evaluate', { expression, ...options });
    if (!failure) return result.value;
    const { description, value } = failure.exception ?? {};
    throw new Error(String(description ?? value ?? failure.text).split('\n', 1)[0]);
  }

  /** Sends a command whose failure would only mean that the target is gone. */
  sendAndForget<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  on<E extends keyof Events>(name: E, listener: (event: Events[E][0]) => void): Off {
    let signal = this.#events.get(name);
    if (!signal) this.#events.set(name, (signal = new Signal()));
    return signal.on(listener as (event: unknown) => void);
  }

  deliver(event: string, params: unknown): void {
    this.#events.get(event)?.emit(params);
  }
}

export class Pipe extends PageConnection {
  #lastId = 0;
  #waiting = new Map<number, Waiting>();
  #connections = new Map<string, PageConnection>();
  #rest: Buffer[] = [];

  constructor(
    private readonly out: Writable,
    input: Readable,
  ) {
    super((method, params) => this.#request(method, params));
    out.on('error', () => {});
    input.on('error', () => {});
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('close', () => {
      this.#giveUp(() => true);
    });
  }

  async attach(targetId: string): Promise<PageConnection> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    const connection = new PageConnection((method, params) => this.#request(method, params, sessionId));
    this.#connections.set(sessionId, connection);
    return connection;
  }

  /** Without a session id, the command goes to the browser itself. */
  #request(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, sessionId, resolve, reject });
      this.out.write(JSON.stringify({ id, method, params, sessionId }) + '\0');
    });
  }

  /** Fails the commands for a target that has gone, since the browser never responds to them. */
  #giveUp(which: (call: Waiting) => boolean): void {
    for (const [id, call] of this.#waiting) {
      if (!which(call)) continue;
      this.#waiting.delete(id);
      call.reject(new Error(`${call.method}: the page has gone`));
    }
  }

  #read(chunk: Buffer): void {
    let from = 0;
    for (let end; (end = chunk.indexOf(0, from)) !== -1; from = end + 1) {
      this.#rest.push(chunk.subarray(from, end));
      const text = Buffer.concat(this.#rest).toString();
      this.#rest = [];
      try {
        this.#handleBrowserMessage(JSON.parse(text) as Message);
      } catch (e) {
        setImmediate(() => {
          throw e; // the error of one listener must not stop the messages that follow
        });
      }
    }
    if (from < chunk.length) this.#rest.push(chunk.subarray(from));
  }

  #handleBrowserMessage(message: Message): void {
    if (message.id === undefined) {
      const target = message.sessionId ? this.#connections.get(message.sessionId) : this;
      target?.deliver(message.method!, message.params);
      if (message.method === 'Target.detachedFromTarget') {
        const gone = (message.params as { sessionId: string }).sessionId;
        this.#connections.delete(gone);
        this.#giveUp(call => call.sessionId === gone);
      }
      return;
    }
    const call = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error)
      call?.reject(new Error(`${call.method}: ${message.error.message}${message.error.data ? ` ${message.error.data}` : ''}`));
    else call?.resolve(message.result);
  }
}
