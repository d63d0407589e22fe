/*
 * Draws one changed file as a card with a sticky header and, when open, its diff or a note that
 * says why there is none. The hunks are cut into blocks of rows, whose estimated heights go to
 * `NearScreen`, once for the whole card and once per block. Whether the card is open, and which
 * notes it shows, is decided by the parent; clicks are reported to it with the file's path.
 */
import { memo, useMemo, type MouseEvent } from 'react';
import { ChevronRight, Eye } from 'lucide-react';
import type { ChangeData, EventMap, ViewType } from 'react-diff-view';
import type { ChangedFile } from '#contract/taskgit.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { toneClasses } from '../../../kit/tone.js';
import { fileExtension, previewKindOf } from '../../../shared/tabs/preview-kinds.js';
import { FilePath } from '../FilePath.js';
import { blocksOf } from './blocks.js';
import { diffFileNote, statusLetter } from './changed-files.js';
import { DiffTable, hasWidgets, type LineWidgets } from './DiffTable.js';
import { moveBetweenLines } from './line-keys.js';
import { NearScreen } from '../NearScreen.js';
import type { ParsedFile } from './parse-diff.js';

// In pixels, the same as in the classes below and in diff.css.
const CLOSED_CARD_HEIGHT = 34;
const NOTE_HEIGHT = 37;
/**
 * Applies to the first block of a hunk, as the later ones have no header.
 */
const HUNK_HEADER_HEIGHT = 24;
const ROW_HEIGHT = 20;

export interface DiffFileCardProps {
  file: ChangedFile;
  parsed: ParsedFile | undefined;
  expanded: boolean;
  viewType: ViewType;
  onToggle: (path: string, expanded: boolean) => void;
  /** Without this, lines take no notes. */
  onLineClick?: ((path: string, change: ChangeData) => void) | undefined;
  widgets?: LineWidgets | undefined;
  onPreview?: (path: string) => void;
}

export const LineCounts = ({ additions, deletions }: { additions: number; deletions: number }) => (
  <span className="flex-none font-mono text-sm whitespace-nowrap tabular-nums select-none">
    <span className={additions > 0 ? 'text-ok-text' : 'text-muted-foreground'}>+{additions}</span>{' '}
    <span className={deletions > 0 ? 'text-destructive' : 'text-muted-foreground'}>-{deletions}</span>
  </span>
);

/**
 * With `onPreview`, the narrow slot at the end is there even for a file that cannot be previewed,
 * so that the line counts stay aligned from card to card.
 */
function CardHeader({ file, expanded, onToggle, onPreview }: DiffFileCardProps) {
  const { letter, label, tone } = statusLetter(file.status);
  const { text, tint } = toneClasses[tone];
  // Scrolls to the empty `div` at the top of the section, since the sticky header itself would
  // count as visible already. `nearest` does nothing if the top is on screen.
  function toggle(event: MouseEvent<HTMLElement>) {
    // If the card is closed while the user is far down in it, it would otherwise disappear above the screen.
    event.currentTarget.closest('section')?.firstElementChild?.scrollIntoView({ block: 'nearest' });
    onToggle(file.path, !expanded);
  }
  return (
    <header className={cx('sticky top-0 z-10 flex h-8 items-center bg-well pr-1', expanded && 'shadow-[0_1px_var(--border)]')}>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={toggle}
        className="flex h-full min-w-0 flex-1 items-center gap-2 px-2 text-left focus-inset"
      >
        <ChevronRight className={cx('text-muted-foreground', expanded && 'rotate-90')} />
        <span title={label} className={cx('size-4 flex-none rounded-sm text-center text-xs leading-4 font-semibold', text, tint)}>
          {letter}
        </span>{' '}
        <FilePath file={file} className="flex-1" />{' '}
        {file.binary ? <span className="text-sm text-muted-foreground">binary</span> : <LineCounts {...file} />}
      </button>
      {onPreview && (
        <span className="flex w-6 flex-none">
          {file.status !== 'D' && previewKindOf(file.path) && (
            <IconButton
              size="sm"
              label="Preview file"
              aria-label={`Preview ${file.path}`}
              icon={<Eye />}
              onClick={() => onPreview(file.path)}
            />
          )}
        </span>
      )}
    </header>
  );
}

/** Tells diff.css on which side of a split diff the user starts to select text. */
function markSelectingSide({ target, currentTarget }: MouseEvent<HTMLElement>) {
  // A row of a split diff has the cells number, code, number, code, so index 3 is the new code. A
  // click outside the code leaves the earlier mark in place.
  const cell = (target as Element).closest<HTMLTableCellElement>('.diff-code');
  if (cell) currentTarget.dataset['selecting'] = cell.cellIndex === 3 ? 'new' : 'old';
}

export const DiffFileCard = memo(function DiffFileCard(props: DiffFileCardProps) {
  const { file, parsed, expanded, viewType, onLineClick, widgets } = props;
  const { path, omitted } = file;
  // A closed card skips the division into blocks. The memo also keeps the block objects the same
  // between renders, without which each `DiffTable` would be redrawn.
  const blocks = useMemo(
    () => (expanded && parsed && !omitted ? parsed.hunks.flatMap(hunk => blocksOf(hunk, viewType)) : []),
    [expanded, parsed, omitted, viewType],
  );
  // Stays undefined without `onLineClick`, from which `DiffTable` knows that its numbers are not
  // buttons. The empty side of a split row has no change, hence the check.
  const gutterEvents = useMemo(
    (): EventMap | undefined => onLineClick && { onClick: ({ change }) => change && onLineClick(path, change) },
    [onLineClick, path],
  );
  // A first block of 15 rows gives 24 + 15 * 20 = 324, a later one 300. Wrapped lines and notes
  // are not counted, so this is an estimate.
  const heights = blocks.map(({ header, rows }) => (header ? HUNK_HEADER_HEIGHT : 0) + rows * ROW_HEIGHT);
  // A sum of 0 means that the note is shown instead: such an open card is estimated at 34 + 37 =
  // 71, a closed one at 34.
  const bodyHeight = expanded ? heights.reduce((sum, height) => sum + height, 0) || NOTE_HEIGHT : 0;

  return (
    <NearScreen estimate={CLOSED_CARD_HEIGHT + bodyHeight} keep={widgets !== undefined}>
      <section
        aria-label={path}
        onMouseDown={markSelectingSide}
        onKeyDown={moveBetweenLines}
        className="overflow-clip rounded-md border bg-background"
      >
        <div aria-hidden />
        <CardHeader {...props} />
        {expanded && blocks.length === 0 && (
          <p className="px-3 pt-[9px] pb-2 text-muted-foreground">{diffFileNote(file, parsed !== undefined)}</p>
        )}
        {blocks.map((block, at) => {
          // Blocks without notes get `undefined` instead of the shared object, so a change to a
          // note elsewhere in the file does not redraw them.
          const noted = hasWidgets(block, widgets);
          return (
            <NearScreen key={at} estimate={heights[at]!} keep={noted}>
              <DiffTable
                block={block}
                type={parsed!.type}
                viewType={viewType}
                extension={fileExtension(path)}
                gutterEvents={gutterEvents}
                widgets={noted ? widgets : undefined}
              />
            </NearScreen>
          );
        })}
      </section>
    </NearScreen>
  );
});
