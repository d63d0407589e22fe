import { count, flag, push, request, text } from './channel.js';

/** What agents may ask of the preview, and get from it. Texts are in characters. */
export const BROWSER_LIMITS = Object.freeze({
  urlChars: 2048,
  /** Elements of a page that get a number. */
  maxRefs: 300,
  snapshotChars: 20_000,
  typeChars: 2000,
  /** Console messages in an answer, unless the agent says how many. */
  consoleDefault: 50,
  /** Console messages that are kept for each preview. */
  consoleMax: 200,
  consoleTextChars: 2000,
  evalChars: 4000,
  evalResultChars: 20_000,
  /** In pixels; a screenshot that is too big gets narrower, down to the least width. */
  screenshotWidth: 1280,
  screenshotMinWidth: 320,
  /** Of the PNG. */
  screenshotBytes: 1024 * 1024,
  bugTitleChars: 200,
  bugDescriptionChars: 8000,
  bugConsoleErrors: 5,
});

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
