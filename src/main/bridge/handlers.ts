/*
 * Answers requests to change two agent settings and to use the bridge. A setting is checked first,
 * then saved and returned as saved; a refused value throws before anything is stored. The other
 * handlers pass through to the bridge.
 */
import type { CreateHandoffResult } from '../../contract/bridge.js';
import type { Handlers } from '../../contract/channels.js';
import { AGENT_TOOLSETS, WIKI_PAGE_LIMIT_MAX, WIKI_PAGE_LIMIT_MIN, validWikiPageLimit } from '../../contract/settings.js';
import { validAgentToolset } from '../bridge-tools/agent-settings.js';
import type { Settings } from '../settings.js';
import type { Bridge } from './bridge.js';

export const bridgeHandlers = (
  bridge: Bridge,
  settings: Settings,
): Handlers<'bridge' | 'handoff' | 'settings:set-wiki-page-limit' | 'settings:set-agent-tools'> => ({
  'settings:set-wiki-page-limit'(value) {
    const limit = validWikiPageLimit(value);
    // Any falsy result counts as a refusal, so 0 can't be saved here either.
    if (!limit)
      throw new Error(
        `The agent wiki page limit must be a whole number from ${WIKI_PAGE_LIMIT_MIN} to ${WIKI_PAGE_LIMIT_MAX} characters.`,
      );
    // The bridge gives its tool catalog a getter for this setting, not a copy of the value.
    settings.set({ agentWikiPageLimit: limit });
    return limit;
  },
  'settings:set-agent-tools'(value) {
    const toolset = validAgentToolset(value);
    if (!toolset) throw new Error(`Quorvel tools for agents must be one of: ${AGENT_TOOLSETS.join(', ')}.`);
    settings.set({ agentQuorvelTools: toolset });
    return toolset;
  },

  'bridge:activity': bridge.listActivity,
  'bridge:info'() {
    const info = bridge.bridgeInfo();
    // Null until the bridge has a port. Picking the fields by name also keeps back the
    // configuration file paths.
    return info ? { mcpUrl: info.mcpUrl, apiUrl: info.apiUrl } : null; // the token stays here
  },
  'handoff:create': async input => (await bridge.runAppTool('create_handoff', input)) as CreateHandoffResult,
});
