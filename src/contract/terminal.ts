import { message, push, record, request } from './channel.js';

export const terminal = {
  create: request('term:create', record).as<(request: object) => unknown>(),
  write: message('term:write').as<(id: string, data: string) => void>(),
  resize: message('term:resize').as<(id: string, cols: number, rows: number) => void>(),
  kill: message('term:kill').as<(id: string) => void>(),
  onData: push('term:data').of<unknown>(),
  onExit: push('term:exit').of<unknown>(),
};
