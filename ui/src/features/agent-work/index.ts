export type { DefectBrief } from './agent-brief.js';
export { AiThread } from './AiThread.js';
export { launchTaskAgent, profileWithId } from './launch-task-agent.js';
export { LinkWorkItemDialog } from './LinkWorkItemDialog.js';
export type { AgentPurpose } from './purposes.js';
export {
  openToolForTask,
  startAgentOnTask,
  startAgentWithRequest,
  startProfileOnTask,
  startToolOnTask,
} from './start-on-task.js';
export { cancelStart, isStarting, startOnce, startUnlessCancelled, taskStartKey, useIsStarting } from './start-once.js';
export { taskStartPrompt } from './task-start-prompt.js';
export { AskFirst } from './work-folder.js';
