export { HandoffDialog, type AskableAgent } from './HandoffDialog.js';
export { startAgentFromInboxItem } from './pick-up.js';
