import { useAutomationRunner } from '../features/automations/automation-runner.js';
import { useThemeMode } from '../stores/theme-mode.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';
import { useGoToShortcuts } from './use-go-to-shortcuts.js';

/** Everything that goes on for as long as the page is open, whatever is in sight. In this order. */
export function useBackgroundWork(): void {
  useThemeMode();
  useGoToShortcuts();
  useAgentPreviewOpen();
  useAutomationRunner();
}
