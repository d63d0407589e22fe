import { push, request } from './channel.js';

/** Work that a restart would stop. */
export interface RunningCounts {
  /** Home chat turns that are still answering. */
  chats: number;
  /** Terminals with a running process. */
  terminals: number;
}

export const update = {
  state: request('update:state').as<() => unknown>(),
  install: request('update:install').as<() => unknown>(),
  check: request('update:check').as<() => unknown>(),
  running: request('update:running').as<() => RunningCounts>(),
  onState: push('update:state').of<unknown>(),
};
