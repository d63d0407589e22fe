// Desktop notifications. They come from here and not from the page, for only here is known whether the user sees the workbench.
import { sessionName, type SessionStatus, type SessionSummary } from '../../contract/agents.js';
import type { NotificationTarget } from '../../contract/notify.js';
import { cut } from '../../contract/text.js';
import type { AppWindow, System } from '../../platform/platform.js';
import type { Settings } from '../settings.js';

const SETTING_KEY = 'notifications';
export const AGENT_POLL_MS = 5000;
const MAX_TITLE_CHARS = 120;
const MAX_BODY_CHARS = 240;

/** What is read of an agent's session. */
export type TrackedSession = Pick<SessionSummary, 'uuid' | 'status' | 'title' | 'taskRef' | 'branch' | 'startCwd' | 'cli'>;

/** Undefined for a change of status that nobody has to hear of. */
function titleOf(status: SessionStatus, before: SessionStatus | undefined): string | undefined {
  if (status === before) return undefined;
  if (status === 'needs_attention') return 'Agent needs your attention';
  return status === 'done' && before === 'working' ? 'Agent finished' : undefined;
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
  /** The sessions as the last look found them; null before the first one, at which nothing is news. */
  let seen: ReadonlyMap<string, SessionStatus> | null = null;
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
      const before = seen;
      seen = new Map(sessions.map(({ uuid, status }) => [uuid, status]));
      if (!before) return;
      for (const session of sessions) {
        const title = titleOf(session.status, before.get(session.uuid));
        if (title) show({ title, body: sessionName(session) || session.cli || 'Agent', target: { view: 'agents' } });
      }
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
