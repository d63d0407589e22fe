export { HandoffDialog } from './HandoffDialog.js';
