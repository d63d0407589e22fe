import { push, request } from './channel.js';

export const update = {
  state: request('update:state').as<() => unknown>(),
  install: request('update:install').as<() => unknown>(),
  check: request('update:check').as<() => unknown>(),
  running: request('update:running').as<() => unknown>(),
  onState: push('update:state').of<unknown>(),
};
