import { withVisibleControls } from '#contract/text.js';
import { cx } from '../../kit/cx.js';
import { pathLabel } from './diff/changed-files.js';

/** A changed file's path on one line. Where there is little room its folders are cut, and its name stays. */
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
