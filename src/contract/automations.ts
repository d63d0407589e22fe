import { agentsWith } from './agent-tools.js';
import { asGiven, flag, push, record, request, text } from './channel.js';
import type { Source } from './data.js';

export interface DaySchedule {
  kind: 'daily' | 'weekdays';
  time: string;
}
export type AutomationSchedule = DaySchedule | { kind: 'interval'; hours: number };

export interface Automation {
  id: string;
  name: string;
  prompt: string;
  toolId: string;
  projectKey: string;
  projectName: string;
  /** Null when it was not known at the time. */
  projectSource: Source | null;
  template: string | null;
  model: string | null;
  runWithoutAsking: boolean;
  schedule: AutomationSchedule;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  armedAt: number;
  lastSlotAt: number | null;
  /** A server and an email: the automation is paused for everybody else. Null in old records, until they next run. */
  owner: string | null;
}

export const LIVE_STATUSES = ['starting', 'running', 'attention'] as const;
export type RunStatus = (typeof LIVE_STATUSES)[number] | 'finished' | 'failed' | 'closed' | 'skipped' | 'interrupted';
/** The other statuses are final. */
export const isLiveRun = ({ status }: { status: string }): boolean => LIVE_STATUSES.some(live => live === status);

export interface AutomationRun {
  id: string;
  automationId: string;
  trigger: 'schedule' | 'catchup' | 'manual';
  slotAt: number | null;
  startedAt: number;
  endedAt: number | null;
  toolId: string;
  runWithoutAsking: boolean;
  tabId: string | null;
  cwd: string | null;
  sessionUuid: string | null;
  note: string | null;
  status: RunStatus;
}

export interface AutomationLimits {
  maxAutomations: number;
  nameMaxChars: number;
  promptMaxChars: number;
  intervalMinHours: number;
  intervalMaxHours: number;
  maxRuns: number;
  tools: string[];
  models: Record<string, { value: string; label: string }[]>;
}

export interface AutomationState {
  automations: (Automation & { nextRunAt: number | null })[];
  /** By automation, newest first. */
  runs: Record<string, AutomationRun[]>;
  now: number;
  limits: AutomationLimits;
}

export const DEFAULT_AUTOMATION_LIMITS: AutomationLimits = {
  maxAutomations: 20,
  nameMaxChars: 80,
  promptMaxChars: 8000,
  intervalMinHours: 1,
  intervalMaxHours: 24,
  maxRuns: 20,
  tools: agentsWith('promptArg'),
  models: {},
};
/** HH:MM from 00:00 to 23:59. */
export const TIME_PATTERN = /^([01]\d|2[0-3]):([0-5]\d)$/;
/** Automation ids, project keys and template ids. */
export const ID_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;

/** The fields of an automation that the user sets. */
export type AutomationFields = Omit<
  Automation,
  'id' | 'enabled' | 'createdAt' | 'updatedAt' | 'armedAt' | 'lastSlotAt' | 'owner'
>;
/** With an id, this changes that automation; without one, it creates a new one. */
export type AutomationDraft = AutomationFields & { id?: string };

/** A run that has started and needs its terminal. */
export interface AutomationFire {
  run: AutomationRun;
  automation: Pick<Automation, 'id' | 'name' | 'toolId' | 'projectKey' | 'projectName' | 'model' | 'runWithoutAsking'>;
  cwd: string;
  prompt: string;
}

export const REPORTED_STATUSES = ['running', 'attention', 'finished', 'failed', 'closed'] as const;
/** What the page reports about a live run. */
export interface RunReport {
  status?: (typeof REPORTED_STATUSES)[number];
  tabId?: string;
  sessionUuid?: string;
  note?: string;
}

export interface RunNowResult {
  ok: boolean;
  /** Why the run did not start. */
  note: string | null;
  state: AutomationState;
}

export const automations = {
  list: request('automations:list').as<() => AutomationState>(),
  save: request('automations:save', asGiven).as<(draft: AutomationDraft) => AutomationState>(),
  remove: request('automations:delete', text).as<(id: string) => AutomationState>(),
  setEnabled: request('automations:set-enabled', text, flag).as<(id: string, on: boolean) => AutomationState>(),
  runNow: request('automations:run-now', text).as<(id: string) => RunNowResult>(),
  /** Null when the report changed nothing. */
  report: request('automations:report', text, record).as<(runId: string, report: RunReport) => AutomationRun | null>(),
  onFire: push('automations:fire').of<AutomationFire>(),
  onChanged: push('automations:changed').of<AutomationState>(),
};
