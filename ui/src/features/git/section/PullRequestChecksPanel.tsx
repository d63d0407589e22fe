/*
 * Shows the checks of a pull request, failed ones first, and offers a follow-up task under each
 * failed check. The result, its error and its reload come in through `answer`; the panel itself
 * keeps only which follow-up is being created and whether one is being sent. A failed check starts
 * with a button that creates a subtask. Once `followUpFor` finds that subtask, the same place
 * shows its number and a menu that sends it to an agent.
 */
import { useState } from 'react';
import { Ban, CircleCheck, CircleDashed, CircleMinus, CircleX, ExternalLink, ListPlus, type LucideIcon } from 'lucide-react';
import type { CheckBucket, PullRequestCheck, PullRequestChecksResult, PullRequestView } from '#contract/taskgit.js';
import type { Answer } from '../../../api/answer.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { Button } from '../../../kit/button.js';
import { IconButton } from '../../../kit/icon-button.js';
import { InlineError } from '../../../kit/inline-error.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { toast } from '../../../kit/toaster.js';
import { toneClasses, type Tone } from '../../../kit/tone.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { AgentMenu } from '../AgentMenu.js';
import { checkKey, checkLabel, createFollowUp, followUpFor, sendFollowUp } from './follow-up.js';

/**
 * The position in this list is the sort rank. A bucket that is left out would get -1 from
 * `indexOf` and come before the failed checks, and the compiler would not notice.
 */
const CHECK_BUCKET_ORDER: CheckBucket[] = ['fail', 'pending', 'cancel', 'pass', 'skipping'];
const CHECK_BUCKET_DISPLAY: Record<CheckBucket, { label: string; tone: Tone; icon: LucideIcon }> = {
  fail: { label: 'Failed', tone: 'danger', icon: CircleX },
  pending: { label: 'Pending', tone: 'warning', icon: CircleDashed },
  cancel: { label: 'Cancelled', tone: 'muted', icon: Ban },
  pass: { label: 'Passed', tone: 'ok', icon: CircleCheck },
  skipping: { label: 'Skipped', tone: 'muted', icon: CircleMinus },
};

/**
 * "pass" against "fail" gives 3 - 0 = 3, so the failed check goes first. Two checks of one bucket
 * give 0 and keep the order of the answer, since the sort is stable.
 */
const byBucket = (a: PullRequestCheck, b: PullRequestCheck) =>
  CHECK_BUCKET_ORDER.indexOf(a.bucket) - CHECK_BUCKET_ORDER.indexOf(b.bucket);

function CheckLine({ check }: { check: PullRequestCheck }) {
  const { label, tone, icon: Icon } = CHECK_BUCKET_DISPLAY[check.bucket];
  const { name, link } = check;
  return (
    <div className="flex h-6 items-center gap-1.5">
      <Icon role="img" aria-label={label} className={toneClasses[tone].text} />
      <span title={checkLabel(check)} className="min-w-0 flex-1 truncate">
        {checkLabel(check)}
      </span>
      {link && (
        <IconButton
          size="sm"
          label={`Open ${name}`}
          tooltip="Open the run"
          icon={<ExternalLink />}
          onClick={() => void window.qv.openExternal(link)}
        />
      )}
    </div>
  );
}

interface PullRequestChecksPanelProps {
  task: TaskDetail;
  pr: PullRequestView;
  answer: Answer<PullRequestChecksResult>;
  /** The folder for an agent that gets a follow-up task. */
  checkout: string | null;
}

export function PullRequestChecksPanel({ task, pr, answer, checkout }: PullRequestChecksPanelProps) {
  const { value, error, loading, reload } = answer;
  // One flag for the whole panel: while one follow-up is being sent, the agent menus of all rows
  // are busy.
  const [sending, send] = useSaving();
  // The `checkKey` of the check whose subtask is being created, or null. Its button spins and the
  // others are disabled, so that one subtask is created at a time.
  const [making, setMaking] = useState<string | null>(null);

  async function makeFollowUp(check: PullRequestCheck) {
    setMaking(checkKey(check));
    try {
      const created = await createFollowUp({ task, pr, check });
      toast.success(`Created #${created.case_no} ${created.title}`);
    } catch (e) {
      toast.error(`Could not create the follow-up task: ${sentenceOf(e)}`);
    }
    // Reached after a failure too, since the catch does not throw again. It also renders the panel
    // anew, and `followUpFor` then finds the subtask that `createFollowUp` has put in a plain map,
    // which React does not watch.
    setMaking(null);
  }

  function followUpOf(check: PullRequestCheck) {
    const key = checkKey(check);
    const made = followUpFor({ task, pr, check });
    if (made)
      return (
        <>
          <span className="text-sm text-muted-foreground">Follow-up #{made.case_no}</span>
          <AgentMenu
            label="Send to agent"
            busy={sending}
            onPick={agent => void send(() => sendFollowUp(agent, made, { task, pr, check }, checkout))}
          />
        </>
      );
    return (
      <Button
        size="sm"
        icon={<ListPlus />}
        busy={making === key}
        disabled={making !== null && making !== key}
        onClick={() => void makeFollowUp(check)}
      >
        <span className="@max-[240px]:hidden">Create follow-up task</span>
        <span className="@min-[240px]:hidden">Follow-up task</span>
      </Button>
    );
  }

  function content() {
    // Without a value, there is either a placeholder or the error below, not both. An error that
    // comes with a value leaves the list in place.
    if (!value) return !error && <Skeleton className="my-1 h-4 w-1/2" />;
    if (value.checks.length === 0) return <p className="py-0.5 text-muted-foreground">{value.reason ?? 'No checks reported.'}</p>;
    // `toSorted` copies, so the array in the answer keeps its order. The rows are keyed by
    // position because two checks may have the same name.
    return (
      <ul className="max-h-72 overflow-y-auto">
        {value.checks.toSorted(byBucket).map((check, at) => (
          <li key={at}>
            <CheckLine check={check} />
            {check.bucket === 'fail' && (
              <div className="flex flex-wrap items-center gap-x-2 pb-1 pl-5 @max-[240px]:pl-0">{followUpOf(check)}</div>
            )}
          </li>
        ))}
      </ul>
    );
  }

  return (
    <section aria-label="Checks" className="rounded-md bg-well py-1 pr-1 pl-2.5">
      <header className="flex items-center justify-between">
        <h3 className="text-xs font-medium text-muted-foreground uppercase">Checks</h3>
        <RefreshButton label="Refresh checks" loading={loading} onRefresh={reload} />
      </header>
      {content()}
      {error && <InlineError message={error} className="mr-1.5 mb-1 wrap-anywhere" />}
    </section>
  );
}
