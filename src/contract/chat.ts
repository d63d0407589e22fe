import { push, record, request, text } from './channel.js';

export const chat = {
  send: request('chat:send', record).as<(request: object) => unknown>(),
  stop: request('chat:stop', text).as<(chatId: string) => unknown>(),
  answer: request('chat:answer', text, text, record).as<(chatId: string, promptId: string, answer: object) => unknown>(),
  prompts: request('chat:prompts').as<() => unknown>(),
  forget: request('chat:forget', text).as<(chatId: string) => unknown>(),
  files: request('chat:files', text, text).as<(projectKey: string, query: string) => unknown>(),
  models: request('chat:models', text).as<(codexAccount?: string) => unknown>(),
  onEvent: push('chat:event').of<unknown>(),
};
