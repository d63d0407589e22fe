// The agents that a task can be given to. All screens share one request, which is repeated when the user comes back.
import { fetchAgentProfiles } from '../../api/agent-board.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { useAnswerInSight } from '../../api/answer.js';
import { FRESH_MS } from '../../api/renewal.js';
import { sharedLoad } from '../../api/shared-load.js';
import type { Option } from '../../kit/select.js';
import { AgentIcon } from './AgentIcon.js';
import { profileIconId } from './agent-icons.js';

/** The `kind` of a QA agent's profile. */
export const QA_KIND = 'qa_agent';

export const loadActiveProfiles = async (): Promise<AgentProfile[]> =>
  (await fetchAgentProfiles()).profiles.filter(profile => profile.is_active);

const NONE: readonly AgentProfile[] = [];
const profiles = sharedLoad(loadActiveProfiles, { keepMs: FRESH_MS });

/**
 * The profiles that are not disabled; empty until they are loaded. They are loaded again when the user comes back to the tab.
 * Otherwise a task that stays open would offer no agents all day if loading failed once, and would never offer an agent that a
 * colleague has added.
 */
export const useAgentProfiles = (): readonly AgentProfile[] =>
  useAnswerInSight(() => profiles.load(), [], { keptAs: 'agent profiles' }).value ?? NONE;

/** A profile as a choice. */
export const agentOption = (profile: Pick<AgentProfile, 'id' | 'name' | 'cli' | 'kind'>): Option => ({
  value: String(profile.id),
  label: profile.name,
  content: (
    <span className="flex items-center gap-1.5">
      <AgentIcon id={profileIconId(profile)} className="size-3.5" />
      <span className="truncate">{profile.name}</span>
    </span>
  ),
});
