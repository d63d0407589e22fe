/*
 * Answers two agent channels from one collector: the session list goes through createWorkspaces,
 * the last message straight to the collector.
 */
import type { Handlers } from '../../contract/channels.js';
import type { Collector } from './collector.js';
import { createWorkspaces } from './workspaces.js';

export const collectorHandlers = (collector: Collector): Handlers<'agents:sessions' | 'agents:last-message'> => ({
  'agents:sessions': createWorkspaces(collector.listSessions, Date.now),
  'agents:last-message': collector.lastAgentMessage,
});
