/*
 * Shows how far a branch is from its base: a text when unknown, a check when equal, or one badge
 * for each direction that has commits. With 3 ahead and 0 behind, only the arrow up with 3
 * appears. `stale` affects only the check, which loses its green tone and mentions the last fetch.
 */
import { ArrowDown, ArrowUp, Check } from 'lucide-react';
import { withVisibleControls } from '#contract/text.js';
import { Badge } from '../../kit/badge.js';
import { AT_LAST_FETCH, commits } from './current-branch.js';

interface AheadBehindBadgesProps {
  ahead: number | null;
  behind: number | null;
  /** The branch with which the commits are compared. */
  base: string | null;
  /** The text if the numbers are unknown. */
  none: string;
  compact?: boolean;
  /** Origin could not be asked, so equal branches may be out of date. */
  stale: boolean;
}

export function AheadBehindBadges({ ahead, behind, base, none, compact = false, stale }: AheadBehindBadgesProps) {
  // Control characters in a branch name are made visible before it reaches a tooltip.
  const other = base ? withVisibleControls(base) : 'its base';
  // A badge with just an icon or a number says little, so the sentence goes to both the tooltip
  // and screen readers.
  const described = (title: string) => ({ role: 'img', title, 'aria-label': title });
  // One unknown number is enough for the text, since half a comparison could pass for equality.
  if (ahead === null || behind === null) return <span className="text-muted-foreground">{none}</span>;
  if (ahead + behind === 0) {
    const tone = stale ? 'muted' : 'ok';
    return compact ? (
      <Badge
        tone={tone}
        icon={<Check />}
        className="gap-0!"
        {...described(`In sync with ${other}${stale ? AT_LAST_FETCH : ''}`)}
      />
    ) : (
      <Badge tone={tone} icon={<Check />}>
        In sync{stale && AT_LAST_FETCH}
      </Badge>
    );
  }
  return (
    <span className="inline-flex gap-1 align-top tabular-nums">
      {ahead > 0 && (
        <Badge tone="info" icon={<ArrowUp />} {...described(`${commits(ahead)} ahead of ${other}`)}>
          {ahead}
        </Badge>
      )}
      {behind > 0 && (
        <Badge tone="warning" icon={<ArrowDown />} {...described(`${commits(behind)} behind ${other}`)}>
          {behind}
        </Badge>
      )}
    </span>
  );
}
