import type { Handlers } from '../../contract/channels.js';
import type { PageCopy } from './page-copy.js';
import type { Storage } from './storage.js';

export const storageHandlers = (storage: Storage, pageCopy: PageCopy): Handlers<'storage'> => ({
  'storage:usage': storage.storageUsage,
  'storage:cleanup-prompt': storage.cleanupPrompt,
  'storage:report': storage.readCleanupReport,
  'storage:get-template': storage.getTemplate,
  'storage:set-template': storage.setTemplate,
  'storage:copy': pageCopy.update,
  'storage:restore': pageCopy.restore,
});
