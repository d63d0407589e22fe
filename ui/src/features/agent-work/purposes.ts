/** The purpose of an agent. `custom` is a spin-off beside the main session. */
export type AgentPurpose = 'qa' | 'review' | 'fix' | 'custom' | 'work';

/** Agents with these purposes need the task's code. */
export const CODE_PURPOSES: readonly AgentPurpose[] = ['qa', 'fix', 'review'];

export const PURPOSE_TAB_LABELS: Record<AgentPurpose, string> = {
  qa: 'QA',
  review: 'Review',
  fix: 'Fix',
  custom: 'Spin-off',
  work: 'Work',
};

/** The server may know purposes that this version does not. */
export const purposeLabel = (purpose: string): string =>
  PURPOSE_TAB_LABELS[Object.hasOwn(PURPOSE_TAB_LABELS, purpose) ? (purpose as AgentPurpose) : 'custom'];
