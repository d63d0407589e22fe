// JSON-RPC 2.0 over the standard input and output of a turn's agent.
import { recordOf, textOf } from '../../../contract/values.js';
import type { ChatTurn, OutputRecord } from '../turn.js';

export const METHOD_NOT_FOUND = -32601;
export const INVALID_PARAMS = -32602;

export type RequestId = string | number;

export interface Connection {
  /** Fails with the agent's error, or if its process ends first. */
  call(method: string, params: object): Promise<OutputRecord>;
  notify(method: string, params: object): void;
  answer(id: RequestId, result: object): void;
  refuse(id: RequestId, code: number, message: string): void;
}

export interface Listeners {
  onRequest(id: RequestId, method: string, params: OutputRecord): void;
  onNotification(method: string, params: OutputRecord): void;
}

/** Qwen Code's message is always "Internal error". The cause is in the details. */
function failureOf({ message, data }: OutputRecord): Error {
  // The message "Internal error" with the details "quota exceeded" becomes "Internal error: quota
  // exceeded". An empty part is dropped, so no colon is left over.
  const said = [textOf(message), textOf(recordOf(data)['details'])].filter(Boolean);
  return new Error(said.join(': ') || 'The agent returned an error.');
}

/**
 * Both sides send requests over the same stream, so each record is sorted by its fields: with a
 * method it comes from the agent's own initiative, without one it settles an earlier call.
 */
export function connect(turn: ChatTurn, { onRequest, onNotification }: Listeners): Connection {
  const waiting = new Map<unknown, { resolve: (result: OutputRecord) => void; reject: (error: Error) => void }>();
  let lastId = 0;
  const write = (message: object) => turn.writeRecord({ jsonrpc: '2.0', ...message });

  turn.readRecords(({ id, method, params, result, error }) => {
    if (typeof method === 'string') {
      // The type is tested, not the truth of the value, since 0 and an empty string are valid ids
      // that need an answer.
      const isRequest = typeof id === 'string' || typeof id === 'number';
      return isRequest ? onRequest(id, method, recordOf(params)) : onNotification(method, recordOf(params));
    }
    // A reply whose id is unknown or already settled finds no entry and is ignored.
    const call = waiting.get(id);
    waiting.delete(id);
    if (error) call?.reject(failureOf(recordOf(error)));
    else call?.resolve(recordOf(result));
  });
  turn.closed.on(() => {
    for (const { reject } of waiting.values()) reject(new Error(`${turn.name} stopped.`));
  });

  return {
    call: (method, params) =>
      new Promise((resolve, reject) => {
        // The waiting calls are rejected once, when the turn closes. A call added after that would
        // never settle.
        if (turn.isDone) return reject(new Error(`${turn.name} stopped.`));
        // The first call gets the id 1. It is entered before the request is written, so that its
        // reply finds it.
        waiting.set(++lastId, { resolve, reject });
        write({ id: lastId, method, params });
      }),
    notify: (method, params) => write({ method, params }),
    answer: (id, result) => write({ id, result }),
    refuse: (id, code, message) => write({ id, error: { code, message } }),
  };
}
