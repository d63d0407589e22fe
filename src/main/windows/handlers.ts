import type { Handlers } from '../../contract/channels.js';
import type { WorkbenchInfo } from '../../contract/shell.js';
import type { Notifications } from './notifications.js';
import type { Workbench } from './workbench.js';

export const windowHandlers = ({
  workbench,
  notifications,
  info,
  openExternalSafely,
}: {
  workbench: Workbench;
  notifications: Notifications;
  info: () => WorkbenchInfo;
  openExternalSafely: (url: string) => unknown;
}): Handlers<'wb:info' | 'wb:open-external' | 'wb:reload' | 'wb:set-theme' | 'notify' | 'settings:set-notifications'> => ({
  'wb:info': info,
  'wb:open-external': url => void openExternalSafely(url),
  'wb:reload': () => workbench.reloadUi(),
  'wb:set-theme': workbench.applyTheme,
  'notify:show': notifications.show,
  'settings:set-notifications': notifications.setEnabled,
});
