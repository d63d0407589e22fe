import { request, text } from './channel.js';

export const accounts = {
  list: request('accounts:list').as<() => unknown>(),
  add: request('accounts:add', text, text).as<(kind: string, label: string) => unknown>(),
  remove: request('accounts:remove', text).as<(id: string) => unknown>(),
};
