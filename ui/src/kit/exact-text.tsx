import { withVisibleControls } from '#contract/text.js';
import { cx } from './cx.js';

interface ExactTextProps {
  children: string;
  /** Where there is little room its beginning is cut, as the end of a path says more. */
  keepEnd?: boolean;
  className?: string;
}

/** A path or a branch on one line, in the order in which it is spelled, whatever characters somebody has put into it. */
export function ExactText({ children, keepEnd = false, className }: ExactTextProps) {
  const shown = withVisibleControls(children);
  return (
    <span title={shown} dir={keepEnd ? 'rtl' : undefined} className={cx('truncate', className)}>
      {keepEnd ? <bdi>{shown}</bdi> : shown}
    </span>
  );
}
