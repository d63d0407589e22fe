import { useQaAutoStart } from '../features/agent-work/use-qa-auto-start.js';
import { useAutomationRunner } from '../features/automations/automation-runner.js';
import { useHandoffWatcher } from '../features/handoff/use-handoff-watcher.js';
import { useInboxFeed } from '../features/inbox/use-inbox-feed.js';
import { useNotificationRouting } from '../features/inbox/use-notification-routing.js';
import { useThemeMode } from '../stores/theme-mode.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';
import { useGoToShortcuts } from './use-go-to-shortcuts.js';

/** Starts the background work that runs for as long as the page is open. The order matters. */
export function useBackgroundWork(): void {
  useThemeMode();
  useQaAutoStart();
  useGoToShortcuts();
  useNotificationRouting();
  useInboxFeed();
  useHandoffWatcher();
  useAutomationRunner();
  useAgentPreviewOpen();
}
