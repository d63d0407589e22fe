import { useQaAutoStart } from '../features/agent-work/use-qa-auto-start.js';
import { useAutomationRunner } from '../features/automations/automation-runner.js';
import { useHandoffWatcher } from '../features/handoff/use-handoff-watcher.js';
import { useChatAnnouncements } from '../features/home/chat-announcements.js';
import { useInboxFeed } from '../features/inbox/use-inbox-feed.js';
import { useNotificationRouting } from '../features/inbox/use-notification-routing.js';
import { useLeftEdits } from '../shared/fields/use-left-edits.js';

/** The listeners and polls that run while the page is open. Their code loads after the first paint. */
export function BackgroundWork(): null {
  useLeftEdits();
  useQaAutoStart();
  useNotificationRouting();
  useInboxFeed();
  useChatAnnouncements();
  useHandoffWatcher();
  useAutomationRunner();
  return null;
}
