import type { Handlers } from '../../contract/channels.js';
import type { Scheduler } from './scheduler.js';

export const automationHandlers = (scheduler: Scheduler): Handlers<'automations'> => ({
  'automations:list': scheduler.pageLoaded,
  'automations:save': scheduler.saveAutomation,
  'automations:delete': scheduler.deleteAutomation,
  'automations:set-enabled': scheduler.setAutomationEnabled,
  'automations:run-now': scheduler.runAutomationNow,
  'automations:report': scheduler.reportRun,
});
