import { useAutomationRunner } from '../features/automations/automation-runner.js';
import { useThemeMode } from '../stores/theme-mode.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';
import { useGoToShortcuts } from './use-go-to-shortcuts.js';

/** Starts the background work that runs for as long as the page is open. The order matters. */
export function useBackgroundWork(): void {
  useThemeMode();
  useGoToShortcuts();
  useAgentPreviewOpen();
  useAutomationRunner();
}
