import { flag, request, text } from './channel.js';

export const storage = {
  usage: request('storage:usage', flag).as<(force?: boolean) => unknown>(),
  cleanupPrompt: request('storage:cleanup-prompt').as<() => unknown>(),
  report: request('storage:report').as<() => unknown>(),
  getTemplate: request('storage:get-template').as<() => unknown>(),
  setTemplate: request('storage:set-template', text).as<(text: string) => unknown>(),
};
