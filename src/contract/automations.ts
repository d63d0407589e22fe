import { asGiven, flag, push, record, request, text } from './channel.js';

export const automations = {
  list: request('automations:list').as<() => unknown>(),
  save: request('automations:save', asGiven).as<(input: unknown) => unknown>(),
  remove: request('automations:delete', text).as<(id: string) => unknown>(),
  setEnabled: request('automations:set-enabled', text, flag).as<(id: string, on: boolean) => unknown>(),
  runNow: request('automations:run-now', text).as<(id: string) => unknown>(),
  report: request('automations:report', text, record).as<(runId: string, patch: object) => unknown>(),
  onFire: push('automations:fire').of<unknown>(),
  onChanged: push('automations:changed').of<unknown>(),
};
