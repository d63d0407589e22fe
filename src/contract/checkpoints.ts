import { numberAsGiven, request, textAsGiven } from './channel.js';

export const checkpoints = {
  create: request('checkpoints:create', textAsGiven, textAsGiven, textAsGiven).as<
    (scope: string, cwd: string, label: string) => unknown
  >(),
  list: request('checkpoints:list', textAsGiven, textAsGiven).as<(scope: string, cwd: string) => unknown>(),
  diff: request('checkpoints:diff', textAsGiven, textAsGiven, numberAsGiven).as<
    (scope: string, cwd: string, n: number) => unknown
  >(),
  revert: request('checkpoints:revert', textAsGiven, textAsGiven, numberAsGiven).as<
    (scope: string, cwd: string, n: number) => unknown
  >(),
  clear: request('checkpoints:clear', textAsGiven, textAsGiven).as<(scope: string, cwd: string) => unknown>(),
};
