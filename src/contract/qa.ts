import { type Argument, fields, flag, number, push, request, text } from './channel.js';

/** How the start of a QA agent went, as the page reports it. */
export interface QaStartReport {
  taskId: number;
  sha: string;
  ok: boolean;
  error: string | null;
}

const reason: Argument<string | null> = { page: 'text', main: v => (v ? String(v).slice(0, 500) : null) };

export const qa = {
  status: request('qa:status').as<() => unknown>(),
  setAuto: request('qa:set-auto', flag).as<(on: boolean) => unknown>(),
  checkNow: request('qa:check-now').as<() => unknown>(),
  onStart: push('qa:start').of<unknown>(),
  started: request('qa:started', fields({ taskId: number, sha: text, ok: flag, error: reason })).as<
    (report: QaStartReport) => unknown
  >(),
};
