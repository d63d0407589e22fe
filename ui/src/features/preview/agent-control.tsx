// Shows what agents do in the preview, and lets the user stop them. The main process stores the stop.
import { useEffect, useState } from 'react';
import { Bot, BotOff } from 'lucide-react';
import { BROWSER_LIMITS, type BrowserActivity } from '#contract/browser.js';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';

const ACTIVITY_BANNER_MS = 8000;
const WHAT_AGENTS_CAN_DO = `Agents can open localhost pages here, read them, click, and type up to ${BROWSER_LIMITS.typeChars} characters per call.`;

export function useAgentControl(tabId: string, agentRequestId: string | undefined) {
  const [stopped, setStopped] = useState(false);
  /** The last action of an agent, as long as the banner shows it. */
  const [activity, setActivity] = useState<BrowserActivity | null>(null);

  useEffect(() => {
    const { onActivity, unregister } = window.qv.browserAgent;
    const off = onActivity(latest => {
      if (latest.tabId !== tabId) return;
      setStopped(latest.stopped);
      setActivity(latest.stopped ? null : latest);
    });
    return () => {
      off();
      unregister(tabId).catch(() => {});
    };
  }, [tabId]);

  useEffect(() => {
    if (!activity) return;
    const timer = setTimeout(setActivity, ACTIVITY_BANNER_MS, null);
    return () => clearTimeout(timer);
  }, [activity]);

  /** Makes this the preview in which agents act. If that fails, only the user can use it. */
  function register(viewId: number): void {
    window.qv.browserAgent.register(tabId, viewId, agentRequestId).then(
      control => setStopped(control.stopped),
      () => {},
    );
  }

  const stop = (on: boolean) =>
    saveWithToast(async () => {
      setStopped((await window.qv.browserAgent.setStopped(tabId, on)).stopped);
      setActivity(null);
    });

  return { stopped, summary: activity?.summary, register, stop };
}

export function AgentBanner({ stopped, summary, stop }: ReturnType<typeof useAgentControl>) {
  const action = (
    <Button size="sm" onClick={() => void stop(!stopped)}>
      {stopped ? 'Allow agent' : 'Stop'}
    </Button>
  );
  if (stopped)
    return (
      <Callout strip icon={<BotOff />} action={action}>
        Agent control is stopped for this preview.
      </Callout>
    );
  if (!summary) return null;
  return (
    <Callout strip tone="info" icon={<Bot />} action={action} title={WHAT_AGENTS_CAN_DO}>
      <p className="truncate">Agent is using the preview: {summary}</p>
    </Callout>
  );
}
