/*
 * Draws a pull request as a badge that can be clicked, with a dot for its checks as long as it is
 * open or a draft. The dot takes the colour of the worst outcome, and its tooltip gives the
 * counts.
 */
import type { CheckCounts, PullRequestView } from '#contract/taskgit.js';
import { Badge, Dot } from '../../kit/badge.js';
import { pullRequestState } from '../git/index.js';

function ChecksDot({ failed, pending, passed }: CheckCounts) {
  // Ordered from worst to best, since the first entry left after the filter sets the tone. With 1
  // failed and 5 passed the dot is in the danger tone and says "Checks: 1 failing, 5 passing".
  const parts = [
    { count: failed, word: 'failing', tone: 'danger' } as const,
    { count: pending, word: 'running', tone: 'warning' } as const,
    { count: passed, word: 'passing', tone: 'ok' } as const,
  ].filter(({ count }) => count > 0);
  // Undefined if all counts are zero, and then no dot is drawn.
  const [worst] = parts;
  return worst && <Dot tone={worst.tone} title={`Checks: ${parts.map(({ count, word }) => `${count} ${word}`).join(', ')}`} />;
}

/** A pull request's number and state; a click opens it on GitHub. */
export function PullRequestChip({ pr }: { pr: PullRequestView }) {
  const { label, tone, icon: Icon } = pullRequestState(pr.state);
  const { url } = pr;
  return (
    <span className="inline-flex flex-none items-center gap-1.5 align-top">
      <button
        type="button"
        title={`${label}: ${pr.title}`}
        disabled={!url}
        onClick={() => url && void window.qv.openExternal(url)}
        className="flex rounded-sm tabular-nums enabled:hover:opacity-75"
      >
        <Badge tone={tone} icon={<Icon role="img" aria-label={label} />}>
          #{pr.number}
        </Badge>
      </button>
      {(pr.state === 'OPEN' || pr.state === 'DRAFT') && <ChecksDot {...pr.checks} />}
    </span>
  );
}
