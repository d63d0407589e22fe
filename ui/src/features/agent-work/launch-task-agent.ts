// Starting agents on tasks.
import type { WorkspaceTool } from '#contract/tools.js';
import type { AgentProfile, Spinoff } from '../../api/agent-board-records.js';
import type { TaskDetail } from '../../api/tasks.js';
import type { Workbench } from '../../stores/workbench.js';

/** What the agent is to do. */
export type AgentPurpose = 'work' | 'qa' | 'fix' | 'review' | 'custom';

/** A defect as the agent gets it. */
export interface DefectBrief {
  id: number;
  /** "BUG-7" */
  defect_no: string;
  title: string;
  severity: string | null;
  status: string | null;
  description: string | null;
}

/** A task for the agents and tools that only need to know which one it is. */
export interface TaskLaunchRef {
  taskId: number;
  caseNo: number;
  title: string;
  uniqId: string;
  /** HTML; may be empty. */
  description: string;
  projectKey: string;
  /** Missing when the project has no short name. */
  taskKey?: string;
}

/** The user changed their mind: nothing to report. */
export class AgentStartCancelled extends Error {
  override name = 'AgentStartCancelled';
}

type OpenTab = Workbench['openTab'];
type ToolRef = Pick<WorkspaceTool, 'id' | 'name'>;

const notYet = () => Promise.reject<never>(new Error('This version cannot start agents on tasks yet.'));

/** Opens a terminal in which the profile's agent works on the task. */
export const launchTaskAgent: (options: {
  task: TaskDetail;
  purpose: AgentPurpose;
  profile: AgentProfile;
  defects?: readonly DefectBrief[];
  openTab: OpenTab;
}) => Promise<Spinoff> = notYet;

/** Without a profile: the tool gets a short prompt. */
export const startAgentOnTask: (tool: ToolRef, task: TaskLaunchRef, openTab: OpenTab) => Promise<void> = notYet;

/** A workspace app in the folder of the task. */
export const openToolForTask: (
  tool: ToolRef & Pick<WorkspaceTool, 'mode'>,
  task: TaskLaunchRef,
  openTab: OpenTab,
) => Promise<void> = notYet;
