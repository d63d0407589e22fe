import { asGiven, countOrNothing, push, request, textOrNothing } from './channel.js';

export const bridge = {
  agentActivity: request('bridge:activity', countOrNothing, textOrNothing).as<(taskId?: number, source?: string) => unknown>(),
  onAgentActivity: push('bridge:activity-added').of<unknown>(),
  bridgeInfo: request('bridge:info').as<() => unknown>(),
};

export const handoff = { create: request('handoff:create', asGiven).as<(input: unknown) => unknown>() };
