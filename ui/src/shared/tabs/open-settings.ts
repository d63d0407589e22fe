import { useWorkbench } from '../../stores/workbench.js';
import type { SettingsSection } from './settings-sections.js';

/** If a settings tab is open, it switches to the section. */
export function openSettings(section: SettingsSection): void {
  const { openTab, updateTabParams } = useWorkbench.getState();
  updateTabParams(openTab({ kind: 'settings' }), { section });
}
