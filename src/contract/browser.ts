import { count, flag, push, request, text } from './channel.js';

export const browserAgent = {
  register: request('browser:register', text, count, text).as<
    (tabId: string, contentsId: number, requestId?: string) => unknown
  >(),
  unregister: request('browser:unregister', text).as<(tabId: string) => unknown>(),
  setStopped: request('browser:set-stopped', text, flag).as<(tabId: string, stopped: boolean) => unknown>(),
  evalEnabled: request('browser:eval-enabled').as<() => unknown>(),
  setEvalEnabled: request('browser:set-eval', flag).as<(enabled: boolean) => unknown>(),
  /** An agent wants to see this address. */
  onOpen: push('browser:open').of<{ url: string; requestId: string }>(),
  onActivity: push('browser:activity').of<unknown>(),
};
