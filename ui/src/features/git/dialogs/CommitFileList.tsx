/*
 * Draws the changed files as a scrollable list of rows with checkboxes, from which the content of
 * a commit is picked. The list keeps no selection itself: it gets the chosen entries as a set, and
 * a click on a checkbox just hands the entry to `onToggle`. The files are cut into blocks, and
 * each block sits in a `NearScreen` with an estimate of its height.
 */
import { memo } from 'react';
import type { StatusEntry } from '#contract/taskgit.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { cx } from '../../../kit/cx.js';
import { chunks } from '#contract/chunks.js';
import { pathLabel } from '../diff/changed-files.js';
import { FilePath } from '../FilePath.js';
import { NearScreen } from '../NearScreen.js';

/**
 * In pixels, equal to the `h-7` of a row, so change both together. A full block is estimated at 20
 * * 28 = 560.
 */
const ROW_HEIGHT = 28;
/** The rows are drawn in blocks of this size, since two thousand checkboxes at once would block the window. */
const ROWS_IN_BLOCK = 20;

type OnToggle = (file: StatusEntry) => void;

/** A commit would contain only a pointer to such a repository, none of its files. */
export const isRepository = ({ path }: StatusEntry): boolean => path.endsWith('/');

/**
 * The order decides: a conflict hides all else. A file changed in both places reads "staged M,
 * unstaged M".
 */
function commitFileLabel(file: StatusEntry): string {
  const { conflicted, untracked, staged, unstaged, index, worktree } = file;
  if (conflicted) return 'conflict';
  if (isRepository(file)) return 'repository';
  if (untracked) return 'new';
  return [staged && `staged ${index}`, unstaged && `unstaged ${worktree}`].filter(Boolean).join(', ');
}

const FileRow = memo(function FileRow({ file, chosen, onToggle }: { file: StatusEntry; chosen: boolean; onToggle: OnToggle }) {
  return (
    <label className={cx('flex h-7 items-center gap-2 px-2.5 select-none', !file.conflicted && 'hover:bg-hover')}>
      <Checkbox aria-label={pathLabel(file)} checked={chosen} disabled={file.conflicted} onCheckedChange={() => onToggle(file)} />
      <FilePath file={file} className={cx('flex-1', file.conflicted && 'opacity-60')} />
      <span className={cx('flex-none text-sm', file.conflicted ? 'text-destructive' : 'text-muted-foreground')}>
        {commitFileLabel(file)}
      </span>
    </label>
  );
});

interface CommitFileListProps {
  files: StatusEntry[];
  /**
   * Looked up by object identity, so it must hold the same objects as `files`; an equal copy would
   * appear unchecked.
   */
  chosen: ReadonlySet<StatusEntry>;
  onToggle: OnToggle;
}

export const CommitFileList = memo(function CommitFileList({ files, chosen, onToggle }: CommitFileListProps) {
  return (
    <div role="group" aria-label="Files" className="max-h-63 min-h-7 overflow-y-auto">
      {chunks(files, ROWS_IN_BLOCK).map((block, at) => (
        <NearScreen key={at} estimate={block.length * ROW_HEIGHT}>
          {block.map((file, row) => (
            <FileRow key={row} file={file} chosen={chosen.has(file)} onToggle={onToggle} />
          ))}
        </NearScreen>
      ))}
    </div>
  );
});
