/*
 * Ties each storage channel to the method that answers it. The methods are handed over without
 * their object, so none of them may rely on `this`.
 */
import type { Handlers } from '../../contract/channels.js';
import type { PageValues } from './page-values.js';
import type { Storage } from './storage.js';

export const storageHandlers = (storage: Storage, pageValues: PageValues): Handlers<'storage'> => ({
  'storage:usage': storage.storageUsage,
  'storage:cleanup-prompt': storage.cleanupPrompt,
  'storage:report': storage.readCleanupReport,
  'storage:get-template': storage.getTemplate,
  'storage:set-template': storage.setTemplate,
  'storage:save': pageValues.save,
});
