/*
 * Draws one block of a hunk with react-diff-view, but supplies the tokens itself. Each line is
 * split into pieces from its text, its counterpart and its colours; the pieces travel through the
 * library as tokens and come back to `renderToken`, which turns them into spans. If clicks are
 * wanted, line numbers become buttons, which `moveBetweenLines` finds by their attribute.
 */
import { memo, useMemo, type ReactNode } from 'react';
import {
  Diff,
  getChangeKey,
  type DiffType,
  type EventMap,
  type HunkTokens,
  type RenderGutter,
  type RenderToken,
  type ViewType,
} from 'react-diff-view';
import { cx } from '../../../kit/cx.js';
import type { DiffBlock } from './blocks.js';
import { LINE_BUTTON } from './line-keys.js';
import { linePieces, type LinePiece } from './line-pieces.js';
import { reviewLineOf } from './parse-diff.js';
import { useColours } from './use-colours.js';
import './diff.css';

/** Rows that are shown below lines, by the lines' change keys. */
export type LineWidgets = Record<string, ReactNode>;

export interface DiffTableProps {
  block: DiffBlock;
  type: DiffType;
  viewType: ViewType;
  /** The file's extension, from which the language follows. */
  extension: string;
  /** Without these, the line numbers cannot be clicked. */
  gutterEvents: EventMap | undefined;
  widgets: LineWidgets | undefined;
}

/**
 * Relies on the `piece` property that `DiffTable` puts on each token below.
 */
const renderToken: RenderToken = (token, _, key) => {
  const { text, style, edited, remark } = token['piece'] as LinePiece;
  return (
    <span
      key={key}
      style={style}
      className={cx(style && 'file-preview-token', edited && 'diff-code-edit', remark && 'diff-remark')}
    >
      {text}
    </span>
  );
};

const KINDS_OF_LINES = { insert: 'added ', delete: 'deleted ', normal: '' };

/** One of a line's numbers is a button, so that it can be reached with the keyboard. The cell handles the click. */
const renderNoteButton: RenderGutter = ({ change, side, renderDefault }) => {
  // An unchanged line has a number on both sides. With a button on each, the arrow keys would stop
  // at it twice.
  if (side !== (change.type === 'delete' ? 'old' : 'new')) return renderDefault();
  return (
    <button
      type="button"
      {...{ [LINE_BUTTON]: '' }}
      aria-label={`Add a note on ${KINDS_OF_LINES[change.type]}line ${reviewLineOf(change)}`}
      aria-description={change.content}
      className="scroll-mt-10 scroll-mb-2"
    >
      {renderDefault()}
    </button>
  );
};

export const hasWidgets = ({ hunk }: DiffBlock, widgets: LineWidgets | undefined): boolean =>
  widgets !== undefined && hunk.changes.some(line => getChangeKey(line) in widgets);

/** One block of a file's diff. */
export const DiffTable = memo(function DiffTable({ block, type, viewType, extension, gutterEvents, widgets }: DiffTableProps) {
  const { header, hunk, passage, counterparts } = block;
  // Read from the whole passage, not just this block. Until there are colours, the lines are drawn
  // without them.
  const colours = useColours(passage, extension);
  const hunks = useMemo(() => [hunk], [hunk]);
  const tokens = useMemo(() => {
    const byLine: HunkTokens = { old: [], new: [] };
    for (const line of hunk.changes) {
      const pieces = linePieces(line.content, counterparts.get(line)?.content, colours?.get(line));
      if (line.noNewline) pieces.push({ text: 'No newline at end of file', remark: true });
      const nodes = pieces.map(piece => ({ type: 'piece', piece }));
      // An unchanged line goes into both arrays, as either side may be drawn.
      if (line.type !== 'insert') byLine.old[(line.type === 'normal' ? line.oldLineNumber : line.lineNumber) - 1] = nodes;
      if (line.type !== 'delete') byLine.new[reviewLineOf(line) - 1] = nodes;
    }
    return byLine;
  }, [hunk, counterparts, colours]);

  return (
    <>
      {header && <div className="h-6 truncate bg-diff-hunk px-3 font-mono text-sm leading-6 text-muted-foreground">{header}</div>}
      <Diff
        className={cx('qv-diff', gutterEvents && 'qv-diff-reviewable')}
        diffType={type}
        viewType={viewType}
        hunks={hunks}
        tokens={tokens}
        renderToken={renderToken}
        {...(gutterEvents && { gutterEvents, renderGutter: renderNoteButton })}
        {...(widgets && { widgets })}
      />
    </>
  );
});
