import { formatWikiDate } from '../../shared/format/format-time.js';

/** How long ago, with the whole date as its tooltip. */
export function WikiTime({ at, now, className }: { at: string; now: number; className?: string }) {
  const { short, full } = formatWikiDate(at, now);
  return (
    <time dateTime={at} title={full} className={className}>
      {short}
    </time>
  );
}
