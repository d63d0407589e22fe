import { asGiven, flag, push, record, request, text } from './channel.js';

export type AutomationSchedule = { kind: 'daily' | 'weekdays'; time: string } | { kind: 'interval'; hours: number };

export interface Automation {
  id: string;
  name: string;
  prompt: string;
  toolId: string;
  projectKey: string;
  projectName: string;
  projectSource: string | null;
  template: string | null;
  model: string | null;
  runWithoutAsking: boolean;
  schedule: AutomationSchedule;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  armedAt: number;
  lastSlotAt: number | null;
}

export type RunStatus =
  | (
      | 'starting'
      | 'running'
      | 'attention' // live
    )
  | ('finished' | 'failed' | 'closed' | 'skipped' | 'interrupted'); // ended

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

export const automations = {
  list: request('automations:list').as<() => AutomationState>(),
  save: request('automations:save', asGiven).as<(input: unknown) => unknown>(),
  remove: request('automations:delete', text).as<(id: string) => unknown>(),
  setEnabled: request('automations:set-enabled', text, flag).as<(id: string, on: boolean) => unknown>(),
  runNow: request('automations:run-now', text).as<(id: string) => unknown>(),
  report: request('automations:report', text, record).as<(runId: string, patch: object) => unknown>(),
  onFire: push('automations:fire').of<unknown>(),
  onChanged: push('automations:changed').of<AutomationState>(),
};
