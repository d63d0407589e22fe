/*
 * Shows one automation as a card with its state, its schedule, its recent runs and the buttons
 * that act on it. Starting a run and pausing or resuming both go through one helper, which awaits
 * the action and puts the returned state into the automations store. The card keeps only a busy
 * flag of its own; whether a run is going is derived from the runs it is given. Editing and
 * deleting are left to the parent's callbacks.
 */
import { useState } from 'react';
import { CalendarClock, Pause, Pencil, Play, Trash2 } from 'lucide-react';
import { isLiveRun, type AutomationRun, type AutomationState } from '#contract/automations.js';
import { counted } from '#contract/counted.js';
import { sentenceOf } from '../../api/sentence.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { Disclosure } from '../../kit/disclosure.js';
import { IconButton } from '../../kit/icon-button.js';
import { SectionCard } from '../../kit/section-card.js';
import { toast } from '../../kit/toaster.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { useAutomationsState } from '../../stores/automations.js';
import { runAutomationNow } from './automation-runner.js';
import { formatRunTime, scheduleLabel } from './automation-runs.js';
import { AutomationRunRow } from './AutomationRunRow.js';

/**
 * Serves both when the runner reports a failure without a note and when the call throws an error
 * that gives no sentence.
 */
const NOT_STARTED = 'The automation did not start.';

interface AutomationCardProps {
  automation: AutomationState['automations'][number];
  runs: AutomationRun[];
  onEdit: () => void;
  onDelete: () => void;
}

export function AutomationCard({ automation, runs, onEdit, onDelete }: AutomationCardProps) {
  const { id, name, toolId, enabled, runWithoutAsking, schedule, projectName, nextRunAt } = automation;
  const [busy, setBusy] = useState(false);
  const isRunning = runs.some(isLiveRun);

  // The action must resolve to the complete new state, which goes to the store. Errors end here as
  // a toast, so callers can ignore the promise, and the busy flag is reset after success and
  // failure alike.
  async function act(action: () => Promise<AutomationState>, fallback: string): Promise<void> {
    setBusy(true);
    try {
      useAutomationsState.getState().setState(await action());
    } catch (e) {
      toast.error(sentenceOf(e) || fallback);
    }
    setBusy(false);
  }
  // A run that did not start is reported by ok, not by an exception. The state is returned in that
  // case too, so that act still stores it.
  async function runNow(): Promise<AutomationState> {
    const { ok, note, state } = await runAutomationNow(id);
    if (!ok) toast.error(note || NOT_STARTED);
    return state;
  }
  // Sends the opposite of the value that was last rendered.
  const toggle = () => window.qv.automations.setEnabled(id, !enabled);

  const badges = (
    <>
      {!enabled && <Badge>Paused</Badge>}
      {runWithoutAsking && <Badge tone="warning">Runs without asking</Badge>}
      {isRunning && <Badge tone="info">Running</Badge>}
    </>
  );
  // "Run now" is disabled during an action and while a run is live. The tooltip that explains the
  // latter sits on the span around the button, since a disabled button may not react to the
  // pointer.
  const actions = (
    <>
      <span className="flex" title={isRunning ? 'The previous run is still going' : undefined}>
        <Button kind="quiet" size="sm" icon={<Play />} disabled={busy || isRunning} onClick={() => void act(runNow, NOT_STARTED)}>
          Run now
        </Button>
      </span>
      <Button
        kind="quiet"
        size="sm"
        icon={enabled ? <Pause /> : <CalendarClock />}
        onClick={() => void act(toggle, 'Could not change the automation.')}
      >
        {enabled ? 'Pause' : 'Resume'}
      </Button>
      <span className="flex gap-[inherit]">
        <IconButton label="Edit" size="sm" icon={<Pencil />} onClick={onEdit} />
        <IconButton label="Delete" size="sm" icon={<Trash2 />} onClick={onDelete} />
      </span>
    </>
  );
  // The text brings its own full stop, so without a next run the subtitle simply ends after the
  // project's name.
  const next = nextRunAt === null ? '' : `. Next: ${formatRunTime(nextRunAt)}`;
  return (
    <SectionCard
      flush
      icon={<AgentIcon id={toolId} />}
      title={name}
      badges={badges}
      subtitle={`${scheduleLabel(schedule)} in ${projectName}${next}`}
      actions={actions}
    >
      {runs.length > 0 && (
        <Disclosure className="px-3" title={`Last ${counted(runs.length, 'run')}`}>
          <ul className="-mx-3">
            {runs.map(run => (
              <AutomationRunRow key={run.id} run={run} />
            ))}
          </ul>
        </Disclosure>
      )}
    </SectionCard>
  );
}
