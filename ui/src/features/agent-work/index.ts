export { AiThread } from './AiThread.js';
export {
  AgentStartCancelled,
  launchTaskAgent,
  openToolForTask,
  startAgentOnTask,
  type AgentPurpose,
  type DefectBrief,
  type TaskLaunchRef,
} from './launch-task-agent.js';
export { taskStartPrompt } from './task-start-prompt.js';
