import { ExternalLink } from 'lucide-react';
import type { Source } from '../../../api/source.js';
import { Badge } from '../../../kit/badge.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { openServerPage } from '../../../shared/tabs/open-server-page.js';
import { defectLabel, humanizeDefectValue, isOpenDefect, isSevere, type Defect } from './defects.js';

/** Converts HTML to one line of plain text. */
const plainText = (html: string): string =>
  new DOMParser().parseFromString(html.replace(/<[^>]*>/g, ' '), 'text/html').body.textContent.trim();

export function DefectRow({ defect, source, compact }: { defect: Defect; source: Source; compact: boolean }) {
  const { id, title, description, severity, status } = defect;
  const label = defectLabel(defect);
  const about = !compact && description ? plainText(description) : '';
  const open = () => void openServerPage({ path: `/test-lab#/defects/${id}`, title: label, source });
  return (
    <li className={cx('rounded-md py-0.5 pr-0.5 pl-1 hover:bg-hover', !isOpenDefect(defect) && 'text-muted-foreground')}>
      {/* In a narrow pane, the badges are below the title. */}
      <div className={cx('flex min-h-7 items-center gap-x-2', compact ? 'flex-wrap' : '@max-[420px]:flex-wrap')}>
        <span className="font-mono text-sm whitespace-nowrap text-muted-foreground">{label}</span>
        <span dir="auto" className="min-w-0 flex-1 basis-24 truncate text-left" title={title ?? undefined}>
          {title || 'Untitled defect'}
        </span>
        <span className="ml-auto flex items-center gap-2">
          {severity && <Badge tone={isSevere(defect) ? 'danger' : 'muted'}>{humanizeDefectValue(severity)}</Badge>}
          <Badge>{humanizeDefectValue(status || 'new')}</Badge>
          <IconButton size="sm" label="Open in Test Lab" aria-label="Open defect" icon={<ExternalLink />} onClick={open} />
        </span>
      </div>
      {about && <p className="-mt-1 truncate pr-8 pb-1 text-sm text-muted-foreground">{about}</p>}
    </li>
  );
}
