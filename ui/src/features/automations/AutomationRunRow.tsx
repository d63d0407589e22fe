/*
 * Shows one run of an automation as a row with its start, trigger, status and note, and with
 * buttons that lead to its terminal or session. The run itself comes from the parent, while the
 * open tabs are read from the workbench store, so the terminal button disappears when the tab is
 * closed.
 */
import { isLiveRun, type AutomationRun } from '#contract/automations.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import type { Tone } from '../../kit/tone.js';
import { useWorkbench } from '../../stores/workbench.js';
import { ATTENTION_RUN_STATUSES, RUN_STATUS_LABELS, formatRunTime, openRunSession } from './automation-runs.js';

const TRIGGER_LABELS: Record<AutomationRun['trigger'], string> = {
  schedule: 'Scheduled',
  catchup: 'Catch-up',
  manual: 'By hand',
};

/**
 * The order matters: "attention" gets its warning before the general checks could give it another
 * tone. A run that is no longer live is red only if its status is in the attention list.
 */
function toneOf(run: AutomationRun): Tone {
  if (run.status === 'attention') return 'warning';
  if (isLiveRun(run)) return 'info';
  return ATTENTION_RUN_STATUSES.includes(run.status) ? 'danger' : 'muted';
}

/** In a narrow pane, the note and the buttons are on a second line. */
export function AutomationRunRow({ run }: { run: AutomationRun }) {
  // The run may name a tab that has since been closed, so the id is taken from the open tabs. The
  // second button needs only the id in the run or a session, and thus can outlast the tab.
  const tabId = useWorkbench(state => state.tabs.find(({ id }) => id === run.tabId)?.id);
  const activateTab = useWorkbench(state => state.activateTab);
  return (
    <li className="flex min-h-8 flex-wrap items-center gap-x-1.5 border-t py-1 pr-1.5 pl-3 text-sm">
      <span className="min-w-36 whitespace-nowrap tabular-nums">{formatRunTime(run.startedAt)}</span>
      <Badge>{TRIGGER_LABELS[run.trigger]}</Badge>
      {run.runWithoutAsking && <Badge>Without asking</Badge>}
      <Badge tone={toneOf(run)}>{RUN_STATUS_LABELS[run.status]}</Badge>
      {run.note && (
        <span title={run.note} className="min-w-0 grow basis-48 truncate text-muted-foreground">
          {run.note}
        </span>
      )}
      <span className="ml-auto flex">
        {tabId && (
          <Button kind="quiet" size="sm" onClick={() => activateTab(tabId)}>
            Terminal
          </Button>
        )}
        {(run.tabId || run.sessionUuid) && (
          <Button kind="quiet" size="sm" onClick={() => void openRunSession(run)}>
            Agent Board
          </Button>
        )}
      </span>
    </li>
  );
}
