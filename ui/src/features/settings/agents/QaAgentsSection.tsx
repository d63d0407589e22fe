/*
 * Switches automatic QA runs on this computer on or off and shows what they are doing. The status
 * is polled, and the switch and the check button also answer with a full status, which replaces
 * the polled one at once. Both go through the same run helper and so share one busy state.
 */
import { counted } from '#contract/counted.js';
import type { QaStatus } from '#contract/qa.js';
import { useAnswer } from '../../../api/answer.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { useSaving } from '../../../shared/fields/use-saving.js';

/**
 * Caps the list at the first five entries of started, in the order the status gives them.
 */
const RUNS_SHOWN = 5;
/** Checks and starts continue after the switch or the button has got its answer. */
const STATUS_POLL_MS = 3000;

/**
 * Leaves out the parts that have no value. With no lastCheck and the error "No CLI", the line ends
 * in "assigned to the QA Agent. No CLI".
 */
function statusLine({ queued, lastCheck, error }: QaStatus): string {
  const checked = lastCheck ? `, last checked ${new Date(lastCheck).toLocaleTimeString()}` : '';
  return `${counted(queued, 'task')} assigned to the QA Agent${checked}${error ? `. ${error}` : ''}`;
}

export function QaAgentsSection() {
  const { value: status, patch } = useAnswer(() => window.qv.qa.status(), [], { every: STATUS_POLL_MS });
  const [busy, save] = useSaving();
  // Patching with the answer spares the user a wait for the next poll, up to three seconds. A
  // rejected action leaves the last known status in place.
  const run = (action: () => Promise<QaStatus>) => save(() => action().then(answered => patch(() => answered)));
  // The status row and its button need QA to be enabled, but the list of started runs doesn't, so
  // earlier runs stay visible after switching off.
  return (
    <SettingsSection
      title="QA agents"
      description="Assign the QA Agent to a task. When the task's branch gets an open pull request, this computer starts the QA agent on it, and again after each new push. It tests with the QA checklist, files defects on the task and posts a summary."
    >
      <SettingsRow
        label="Run QA agents on this computer"
        hint="Needs the project's code folder linked here, and the agent CLI installed. Turn it on on one machine per team."
      >
        <Checkbox
          aria-label="Run QA agents on this computer"
          checked={status?.enabled ?? false}
          disabled={busy}
          onCheckedChange={on => run(() => window.qv.qa.setAuto(on === true))}
        />
      </SettingsRow>
      {status?.enabled && (
        <SettingsRow label="Status" hint={statusLine(status)} error={status.error && statusLine(status)}>
          <Button busy={busy} onClick={() => run(() => window.qv.qa.checkNow())}>
            Check now
          </Button>
        </SettingsRow>
      )}
      {status && status.started.length > 0 && (
        <ul className="flex flex-col gap-1 px-3 py-2 text-sm text-muted-foreground select-text">
          {status.started.slice(0, RUNS_SHOWN).map(({ at, taskKey, pr }) => (
            <li key={`${at} ${taskKey}`}>{`${new Date(at).toLocaleString()}: ${taskKey}, pull request #${pr.number}`}</li>
          ))}
        </ul>
      )}
    </SettingsSection>
  );
}
