import { withVisibleControls } from '#contract/text.js';
import { cx } from '../../kit/cx.js';
import { pathLabel } from './diff/changed-files.js';

/** The path of a changed file on one line. If there is little room, the folders are cut, but not the name. */
export function FilePath({ file, className }: { file: { path: string; oldPath: string | null }; className?: string }) {
  const label = pathLabel(file);
  const shown = label.replaceAll('\n', '↵');
  const name = withVisibleControls(file.path.slice(file.path.lastIndexOf('/') + 1));
  const nameAt = shown.length - name.length;
  return (
    <span title={label} className={cx('flex min-w-0 font-mono text-sm whitespace-pre select-none', className)}>
      <span className="overflow-hidden text-ellipsis text-muted-foreground">{shown.slice(0, nameAt)}</span>
      <span className="max-w-full flex-none overflow-hidden text-ellipsis">{shown.slice(nameAt)}</span>
    </span>
  );
}
