import { type Argument, fields, flag, number, push, request, text } from './channel.js';
import type { PullRequestView } from './taskgit.js';
import { cut } from './text.js';

/** The newest commit of a pull request has not been tested on this machine. Its task is on the desktop server. */
export interface QaStartRequest {
  taskId: number;
  taskKey: string;
  /** The id of the QA agent to which the task is assigned. */
  profileId: number;
  pr: PullRequestView;
  /** The commit to be tested: the head of the pull request. */
  sha: string;
}

/** How the start of a QA agent went, as the page reports it. */
export interface QaLaunchReport {
  taskId: number;
  sha: string;
  ok: boolean;
  error: string | null;
}

export interface QaRun {
  taskId: number;
  taskKey: string;
  pr: PullRequestView;
  /** When the page confirmed the start, in ISO 8601. */
  at: string;
}

export interface QaStatus {
  enabled: boolean;
  /** When the last check began, in ISO 8601. */
  lastCheck: string | null;
  /** Tasks assigned to the QA agent, with or without a code folder on this machine. */
  queued: number;
  /** Newest first. */
  started: QaRun[];
  error: string | null;
}

const reason: Argument<string | null> = { page: 'text', main: v => (v ? cut(String(v), 500) : null) };

export const qa = {
  status: request('qa:status').as<() => QaStatus>(),
  setAuto: request('qa:set-auto', flag).as<(on: boolean) => QaStatus>(),
  checkNow: request('qa:check-now').as<() => QaStatus>(),
  /** The page reports each with `started`. */
  onStart: push('qa:start').of<QaStartRequest>(),
  started: request('qa:started', fields({ taskId: number, sha: text, ok: flag, error: reason })).as<
    (report: QaLaunchReport) => QaStatus
  >(),
};
