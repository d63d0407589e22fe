/*
 * Maps the channel names of the contract to the methods of `agents`, so that the logic stays
 * there. The methods are passed on without their object, so none of them may rely on `this`. Only
 * `accounts:list` is wrapped, to send the limits along with the accounts.
 */
import type { Handlers } from '../../contract/channels.js';
import { ACCOUNT_LIMITS } from './accounts.js';
import type { Agents } from './agents.js';

export const agentToolHandlers = (
  agents: Agents,
): Handlers<
  | 'tools:list'
  | 'tools:launch-external'
  | 'tools:start-problem'
  | 'tools:why-ask-first'
  | 'tools:prompt-line'
  | 'tools:icons'
  | 'accounts'
  | 'usage'
> => ({
  'tools:list': agents.detectTools,
  'tools:launch-external': agents.launchExternal,
  'tools:start-problem': agents.agentStartProblem,
  'tools:why-ask-first': agents.whyAskFirst,
  'tools:prompt-line': agents.agentPromptLine,
  'tools:icons': agents.toolIcons,
  'usage:providers': agents.providerUsage,
  'accounts:list': () => ({ accounts: agents.listAccounts(), limits: ACCOUNT_LIMITS }),
  'accounts:add': agents.addAccount,
  'accounts:remove': agents.removeAccount,
});
