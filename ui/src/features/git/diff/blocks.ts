// Divides a file's hunks into blocks of rows, so that only those near the screen have to be drawn.
import type { ViewType } from 'react-diff-view';
import { chunks } from '#contract/chunks.js';
import type { DiffHunk, DiffLine } from './parse-diff.js';

/** A block of this size is drawn within one frame. */
const BLOCK_ROWS = 15;
/** The highlighter reads this many blocks at once, since it has to know whether a line is inside a comment. */
const BLOCKS_IN_PASSAGE = 20;

export interface DiffBlock {
  /** The header of the hunk, on its first block. */
  header: string | null;
  /** The hunk with only this block's lines. */
  hunk: DiffHunk;
  rows: number;
  /** The block's lines and those around them, for the highlighter. */
  passage: DiffLine[];
  /** For each deleted line the added one that has replaced it, and the reverse. */
  counterparts: ReadonlyMap<DiffLine, DiffLine>;
}

/** A row is an unchanged line, or a deleted line together with the added one that has replaced it. */
function sideBySide(lines: DiffLine[]): DiffLine[][] {
  const rows: DiffLine[][] = [];
  let unpaired = 0; // the first row that can still get an added line
  for (const line of lines) {
    if (line.type === 'insert' && unpaired < rows.length) rows[unpaired++]!.push(line);
    else {
      rows.push([line]);
      if (line.type !== 'delete') unpaired = rows.length;
    }
  }
  return rows;
}

export function blocksOf(hunk: DiffHunk, layout: ViewType): DiffBlock[] {
  const paired = sideBySide(hunk.changes);
  const counterparts = new Map<DiffLine, DiffLine>();
  for (const [deleted, added] of paired) if (deleted && added) counterparts.set(deleted, added).set(added, deleted);

  const rows = layout === 'split' ? paired : hunk.changes.map(line => [line]);
  return chunks(rows, BLOCK_ROWS * BLOCKS_IN_PASSAGE).flatMap((passageRows, passageAt) => {
    const passage = passageRows.flat();
    return chunks(passageRows, BLOCK_ROWS).map((blockRows, at) => ({
      header: passageAt === 0 && at === 0 ? hunk.content : null,
      hunk: { ...hunk, changes: blockRows.flat() },
      rows: blockRows.length,
      passage,
      counterparts,
    }));
  });
}
