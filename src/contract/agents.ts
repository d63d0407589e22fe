import { request, text } from './channel.js';

export const agents = {
  agentSessions: request('agents:sessions').as<() => unknown>(),
  agentLastMessage: request('agents:last-message', text).as<(uuid: string) => unknown>(),
  agentTaskFolder: request('agents:task-folder', text).as<(key: string) => unknown>(),
};
