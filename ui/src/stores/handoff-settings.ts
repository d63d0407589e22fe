// What happens on this computer when work is handed to the user. This is the user's own choice, since agents start in their name.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { numberOf, recordOf, textOf } from '#contract/values.js';
import { HANDOFF_SETTINGS_KEY } from './own-values.js';
import { persistedIn } from './stored-values.js';

export const DEFAULT_DEPLOY_INSTRUCTIONS = `The pull request for this task is merged.
Deploy it the way this project deploys: follow the release or deploy checklist page of the project wiki (find it with search_wiki for "deploy" or "release checklist"), run its checks, and stop to ask in a task comment before any step that the checklist marks as manual or risky.
Report in a task comment what was deployed, where, and which checks ran.
Then hand the task on with create_handoff (state done, or to the person who verifies the release).`;

/** Whether to offer an agent, to start it, or to do neither. */
const PICKUP_CHOICES = ['ask', 'auto', 'off'] as const;

export interface HandoffSettings {
  pickup: (typeof PICKUP_CHOICES)[number];
  /** Watches the pull request of work that is ready to merge or deploy, and offers a deploy agent once it is merged. */
  watchMerges: boolean;
  /** The agent that takes over work; null for the task's own agent. */
  profileId: number | null;
  deployInstructions: string;
}

function readSettings(stored: unknown): HandoffSettings {
  const { pickup, watchMerges, profileId, deployInstructions } = recordOf(stored);
  return {
    pickup: PICKUP_CHOICES.find(choice => choice === pickup) ?? 'ask',
    watchMerges: watchMerges !== false,
    profileId: numberOf(profileId),
    deployInstructions: textOf(deployInstructions) || DEFAULT_DEPLOY_INSTRUCTIONS,
  };
}

type Store = HandoffSettings & { set: (change: Partial<HandoffSettings>) => void };

export const useHandoffSettings = create<Store>()(
  persist<Store, [], [], HandoffSettings>(set => ({ ...readSettings({}), set: change => set(change) }), {
    name: HANDOFF_SETTINGS_KEY,
    partialize: readSettings,
    merge: (stored, current) => ({ ...current, ...readSettings(stored) }),
    storage: persistedIn(),
  }),
);
