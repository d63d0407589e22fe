export { HandoffDialog, type AskableAgent } from './HandoffDialog.js';
export { startAgentFromInboxItem } from './pick-up.js';
export { DEFAULT_DEPLOY_INSTRUCTIONS, useHandoffSettings } from './handoff-settings.js';
