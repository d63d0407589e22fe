import { count, flag, push, request, text } from './channel.js';

/** The limits of what agents may ask of the preview, and get from it. Texts are measured in characters. */
export const BROWSER_LIMITS = Object.freeze({
  urlChars: 2048,
  /** Elements of a page that get a number. */
  maxRefs: 300,
  snapshotChars: 20_000,
  typeChars: 2000,
  /** The number of console messages in an answer, unless the agent asks for another. */
  consoleDefault: 50,
  /** Console messages that are kept for each preview. */
  consoleMax: 200,
  consoleTextChars: 2000,
  evalChars: 4000,
  evalResultChars: 20_000,
  /** In pixels. A screenshot that is too large is made narrower, down to the minimum width. */
  screenshotWidth: 1280,
  screenshotMinWidth: 320,
  /** Of the PNG. */
  screenshotBytes: 1024 * 1024,
  bugTitleChars: 200,
  bugDescriptionChars: 8000,
  bugConsoleErrors: 5,
});

/** The cookie store of dev-server previews. It lives in memory, apart from the signed-in ones. */
export const PREVIEW_PARTITION = 'qv-preview';

const PREVIEW_PROTOCOLS = ['http:', 'https:'];
const LOCAL_PREVIEW_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The preview shows what runs on this machine, on any port, and nothing else. */
export function isLocalPreviewUrl(value: string): boolean {
  if (!URL.canParse(value)) return false;
  const { protocol, hostname, username, password } = new URL(value);
  return PREVIEW_PROTOCOLS.includes(protocol) && LOCAL_PREVIEW_HOSTS.includes(hostname) && !username && !password;
}

/** An agent wants to open this address. The tab that opens for it registers with the request's id. */
export interface PreviewOpenRequest {
  url: string;
  requestId: string;
  /** The tabs with previews of agents that have ended. One that is out of sight is used instead of a new tab. */
  leftBehind: string[];
}

/** Whether the user has taken a preview away from the agents. */
export interface AgentControl {
  stopped: boolean;
}

/** What an agent is doing in a preview. */
export interface BrowserActivity extends AgentControl {
  tabId: string;
  /** Never holds what was typed, which may be a password. */
  summary: string;
  /** In milliseconds since 1970. */
  at: number;
}

export const browserAgent = {
  /** Makes this preview the one that agents act on. */
  register: request('browser:register', text, count, text).as<
    (tabId: string, contentsId: number, requestId?: string) => AgentControl
  >(),
  unregister: request('browser:unregister', text).as<(tabId: string) => void>(),
  setStopped: request('browser:set-stopped', text, flag).as<(tabId: string, stopped: boolean) => AgentControl>(),
  /** Whether agents may run their own scripts in the preview. */
  evalEnabled: request('browser:eval-enabled').as<() => boolean>(),
  setEvalEnabled: request('browser:set-eval', flag).as<(enabled: boolean) => boolean>(),
  onOpen: push('browser:open').of<PreviewOpenRequest>(),
  onActivity: push('browser:activity').of<BrowserActivity>(),
};
