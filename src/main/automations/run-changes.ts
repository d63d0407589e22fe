// How a run changes. Only a live run does: one that has ended is never reopened.
import { REPORTED_STATUSES, isLiveRun, type AutomationRun, type RunStatus } from '../../contract/automations.js';
import { cut, cutStart } from '../../contract/text.js';
import { recordOf, textOf } from '../../contract/values.js';

const NOTE_MAX_CHARS = 300;
/** How much time the page has to open the terminal of a run. */
const START_ACK_MS = 60_000;
const SESSION_PATTERN = /^[A-Za-z0-9_.:-]{1,128}$/;
const TAB_PATTERN = SESSION_PATTERN;

const joined = (note: string | null, sentence: string) => (note ? `${note} ${sentence}` : sentence);

export const ended = (run: AutomationRun, status: RunStatus, sentence: string, now: number): AutomationRun => ({
  ...run,
  status,
  endedAt: now,
  note: joined(run.note, sentence),
});

/** A start in the future is overdue too: the clock was set back. */
export function failedWhenOverdue(run: AutomationRun, now: number): AutomationRun {
  const isOverdue = run.status === 'starting' && (now - run.startedAt > START_ACK_MS || run.startedAt > now);
  return isOverdue ? ended({ ...run, note: null }, 'failed', 'The app did not open the agent terminal.', now) : run;
}

export const interrupted = (run: AutomationRun, now: number): AutomationRun =>
  isLiveRun(run) ? ended(run, 'interrupted', 'The app closed while this run was going.', now) : run;

/** Ignores everything in the page's report that is not valid. */
export function reported(run: AutomationRun, report: unknown, now: number): AutomationRun {
  if (!isLiveRun(run)) return run;
  const patch = recordOf(report);
  const status = REPORTED_STATUSES.find(known => known === patch['status']) ?? run.status;
  const tabId = textOf(patch['tabId']);
  const sessionUuid = textOf(patch['sessionUuid']);
  const note = cut(textOf(patch['note']), NOTE_MAX_CHARS);
  return {
    ...run,
    status,
    endedAt: isLiveRun({ status }) ? null : now,
    tabId: TAB_PATTERN.test(tabId) ? tabId : run.tabId,
    sessionUuid: SESSION_PATTERN.test(sessionUuid) ? sessionUuid : run.sessionUuid,
    note: note ? cutStart(joined(run.note, note), NOTE_MAX_CHARS) : run.note,
  };
}
