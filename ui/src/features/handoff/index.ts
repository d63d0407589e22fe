export { HandoffDialog, type AskableAgent } from './HandoffDialog.js';
export { startAgentFromInboxItem, taskStartKeyOf } from './pick-up.js';
