import { useState } from 'react';
import { CircleCheck } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { CleanupItem, CleanupReport } from '#contract/storage.js';
import { Badge } from '../../../kit/badge.js';
import { Callout } from '../../../kit/callout.js';
import { ShowAll } from '../../../kit/disclosure.js';
import { InlineError } from '../../../kit/inline-error.js';
import { SectionCard } from '../../../kit/section-card.js';
import { formatBytes } from '../../../shared/format/format-number.js';
import { CopyableCommand, CopyablePath } from './copyable.js';

const ITEMS_SHOWN = 5;
const RISKS = {
  low: { tone: 'ok', label: 'Low risk' },
  medium: { tone: 'warning', label: 'Medium risk' },
  high: { tone: 'danger', label: 'High risk' },
} as const;

const CleanupItemRow = ({ title, bytes, risk, location, note, command }: CleanupItem) => (
  <li className="flex flex-col gap-1 border-t px-3 py-2.5">
    <div className="flex items-start gap-2">
      <span dir="auto" className="min-w-0 font-medium wrap-anywhere select-text">
        {title}
      </span>
      <Badge tone={RISKS[risk].tone} className="flex-none">
        {RISKS[risk].label}
      </Badge>
      <span className="ml-auto flex-none tabular-nums">{formatBytes(bytes)}</span>
    </div>
    {location && <CopyablePath path={location} />}
    {note && (
      <p dir="auto" className="wrap-anywhere text-muted-foreground select-text">
        {note}
      </p>
    )}
    {command && <CopyableCommand command={command} />}
  </li>
);

export function CleanupResults({ report: { exists, error, items, totalBytes, generatedAt, mtime } }: { report: CleanupReport }) {
  const [expanded, setExpanded] = useState(false);
  if (error) return <InlineError message={error} />;
  if (!exists) return null;
  if (items.length === 0)
    return (
      <Callout tone="ok" icon={<CircleCheck />}>
        Your agent found nothing worth cleaning up right now.
      </Callout>
    );

  const written = generatedAt ?? mtime;
  const origin = written ? `Report from ${new Date(written).toLocaleString()}. ` : '';
  return (
    <SectionCard flush title="Results" subtitle={`${origin}Review each command before you run it.`}>
      <div className="flex flex-wrap items-center gap-1.5 px-3 py-2.5">
        <p className="mr-auto text-lg font-semibold text-ok-text">You can free about {formatBytes(totalBytes)}</p>
        {Object.entries(RISKS).map(([risk, { tone }]) => {
          const count = items.filter(item => item.risk === risk).length;
          return count > 0 && <Badge key={risk} tone={tone}>{`${count} ${risk}`}</Badge>;
        })}
      </div>
      <ul>
        {(expanded ? items : items.slice(0, ITEMS_SHOWN)).map((item, index) => (
          <CleanupItemRow key={index} {...item} />
        ))}
      </ul>
      {items.length > ITEMS_SHOWN && (
        <div className="border-t p-1">
          <ShowAll expanded={expanded} onClick={() => setExpanded(!expanded)}>
            Show {counted(items.length - ITEMS_SHOWN, 'more suggestion')}
          </ShowAll>
        </div>
      )}
    </SectionCard>
  );
}
