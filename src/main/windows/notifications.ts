// Desktop notifications. They come from here and not from the page, for only here is known whether the user sees the workbench.
import type { NotificationTarget } from '../../contract/notify.js';
import { cut } from '../../contract/text.js';
import type { AppWindow, System } from '../../platform/platform.js';
import type { Settings } from '../settings.js';

const SETTING_KEY = 'notifications';
export const AGENT_POLL_MS = 5000;
const MAX_TITLE_CHARS = 120;
const MAX_BODY_CHARS = 240;

/** What is read of an agent's session. */
export interface TrackedSession {
  uuid: string;
  status: string;
  title?: string | null;
  taskRef?: string | null;
  cli?: string;
}
type Statuses = ReadonlyMap<string, string>;

/** What the user should hear of since the last look; nothing at the first one, when `before` is null. */
function agentNews(before: Statuses | null, sessions: readonly TrackedSession[]): { title: string; body: string }[] {
  return sessions.flatMap(({ uuid, status, title, taskRef, cli }) => {
    const was = before?.get(uuid);
    if (!before || was === status) return [];
    const body = title || taskRef || cli || 'Agent';
    if (status === 'needs_attention') return { title: 'Agent needs your attention', body };
    return status === 'done' && was === 'working' ? { title: 'Agent finished', body } : [];
  });
}

async function reveal(window: AppWindow, target: NotificationTarget): Promise<void> {
  if (window.closed) return;
  await window.focus();
  await window.push('notify:open', target);
}

export type Notifications = ReturnType<typeof createNotifications>;

export function createNotifications(options: {
  settings: Settings;
  notify: System['notify'];
  getWindow: () => AppWindow | null;
  listSessions: () => { sessions: readonly TrackedSession[] };
}) {
  const { settings, getWindow } = options;
  let seen: Statuses | null = null;
  let timer: NodeJS.Timeout | undefined;

  const isEnabled = () => settings.get(SETTING_KEY) !== false;

  /** Whether it was shown: not to somebody who is looking at the workbench. */
  function show({ title, body = '', target }: { title: string; body?: string; target?: unknown }): boolean {
    const window = getWindow();
    if (!window || window.closed || window.focused || !isEnabled()) return false;
    const to = typeof target === 'object' && target !== null ? (target as NotificationTarget) : { view: 'home' };
    options.notify({
      title: cut(title, MAX_TITLE_CHARS),
      body: cut(body, MAX_BODY_CHARS),
      onClick: () => void reveal(window, to).catch(e => console.warn('[notifications] could not bring the window forward', e)),
    });
    return true;
  }

  function pollAgents(): void {
    if (!getWindow()) return; // nobody to tell, and the next look has to find what has changed until then
    try {
      const { sessions } = options.listSessions();
      const news = agentNews(seen, sessions);
      seen = new Map(sessions.map(({ uuid, status }) => [uuid, status]));
      for (const notice of news) show({ ...notice, target: { view: 'agents' } });
    } catch (e) {
      console.warn('[notifications] agent poll failed', e);
    }
  }

  return {
    show,
    isEnabled,
    pollAgents,
    setEnabled(enabled: boolean): boolean {
      settings.set({ [SETTING_KEY]: enabled });
      return enabled;
    },
    start(): void {
      timer ??= setInterval(pollAgents, AGENT_POLL_MS).unref();
    },
    stop(): void {
      clearInterval(timer);
      timer = undefined;
      seen = null;
    },
  };
}
