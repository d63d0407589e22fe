import { type Argument, flag, push, request } from './channel.js';

/** How the start of a QA agent went, as the page reports it. */
export interface QaStartReport {
  taskId: number;
  sha: string;
  ok: boolean;
  error: string | null;
}

const report: Argument<QaStartReport> = {
  page: 'asGiven',
  main(value) {
    const { taskId, sha, ok, error } = Object(value) as Record<string, unknown>;
    return {
      taskId: Number(taskId),
      sha: sha ? String(sha) : '',
      ok: Boolean(ok),
      error: error ? String(error).slice(0, 500) : null,
    };
  },
};

export const qa = {
  status: request('qa:status').as<() => unknown>(),
  setAuto: request('qa:set-auto', flag).as<(on: boolean) => unknown>(),
  checkNow: request('qa:check-now').as<() => unknown>(),
  onStart: push('qa:start').of<unknown>(),
  started: request('qa:started', report).as<(report: QaStartReport) => unknown>(),
};
