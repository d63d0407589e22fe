// Checks the forms of the settings before anything is sent. Each function returns one sentence for the user, or null.
import type { AccountLimits } from '#contract/accounts.js';
import { WIKI_PAGE_LIMIT_MAX, WIKI_PAGE_LIMIT_MIN, validWikiPageLimit } from '#contract/settings.js';
import type { AgentProfile, AgentProfileLimits } from '../../api/agent-board-records.js';

/** `count` is the number of saved accounts of all kinds. */
export function accountFormError(label: string, count: number, { maxAccounts, maxLabel }: AccountLimits): string | null {
  if (count >= maxAccounts) return `You can add at most ${maxAccounts} accounts.`;
  if (!label.trim()) return 'Give the account a label first.';
  return label.trim().length > maxLabel ? `Keep the label to ${maxLabel} characters.` : null;
}

export const WIKI_LIMIT_RANGE = `${WIKI_PAGE_LIMIT_MIN.toLocaleString()} to ${WIKI_PAGE_LIMIT_MAX.toLocaleString()}`;

export const wikiLimitError = (text: string): string | null =>
  validWikiPageLimit(text) ? null : `Enter a whole number from ${WIKI_LIMIT_RANGE}.`;

/** Used instead of the tool for an agent that is only tracked. */
export const NO_CLI = 'none';

export interface AgentProfileForm {
  /** Null for a new profile. */
  profile: AgentProfile | null;
  name: string;
  cli: string;
  /** Empty for the CLI's default. */
  model: string;
  instructions: string;
}

function customAgentError(form: AgentProfileForm, limits: AgentProfileLimits, active: readonly AgentProfile[]): string | null {
  const name = form.name.trim();
  if (!name) return 'Name is required.';
  if (name.length > limits.name_max) return `Name must be at most ${limits.name_max} characters.`;
  if (active.some(other => other.id !== form.profile?.id && other.name.toLowerCase() === name.toLowerCase()))
    return 'Another agent already has this name.';
  return form.cli === NO_CLI || limits.clis.includes(form.cli) ? null : 'Choose a supported CLI.';
}

export function agentProfileFormError(
  form: AgentProfileForm,
  limits: AgentProfileLimits,
  active: readonly AgentProfile[],
): string | null {
  const error = form.profile?.is_builtin ? null : customAgentError(form, limits, active);
  if (error) return error;
  if (form.model.length > limits.model_max) return `Model must be at most ${limits.model_max} characters.`;
  if (form.instructions.length > limits.instructions_max)
    return `Instructions must be at most ${limits.instructions_max} characters.`;
  return null;
}
