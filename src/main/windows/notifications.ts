// Shows desktop notifications. Only the main process knows whether the user is looking at the workbench.
import { sessionName, type SessionStatus, type SessionSummary } from '../../contract/agents.js';
import type { NotificationTarget } from '../../contract/notify.js';
import { cut } from '../../contract/text.js';
import type { AppWindow, System } from '../../platform/platform.js';
import type { Settings } from '../settings.js';

const SETTING_KEY = 'notifications';
export const AGENT_POLL_MS = 5000;
const MAX_TITLE_CHARS = 120;
const MAX_BODY_CHARS = 240;

/** The fields of an agent's session that are needed here. */
export type TrackedSession = Pick<SessionSummary, 'uuid' | 'status' | 'title' | 'taskRef' | 'branch' | 'startCwd' | 'cli'>;

/** Undefined if the user need not know of the change. */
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
  /** The sessions at the last check; null before the first one, which reports nothing. */
  let seen: ReadonlyMap<string, SessionStatus> | null = null;
  let timer: NodeJS.Timeout | undefined;

  const isEnabled = () => settings.get(SETTING_KEY) !== false;

  /** Returns whether it was shown: it is not while the user is looking at the workbench. */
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
    if (!getWindow()) return; // there is no window for a click to open, and the next check must still find these changes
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
