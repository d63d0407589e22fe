import { useWorkbench } from '../../stores/workbench.js';
import type { SettingsSection } from './settings-sections.js';

/** An open settings tab changes to the section. */
export function openSettings(section: SettingsSection): void {
  const { openTab, updateTabParams } = useWorkbench.getState();
  updateTabParams(openTab({ kind: 'settings' }), { section });
}
