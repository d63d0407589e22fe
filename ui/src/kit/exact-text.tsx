import { withVisibleControls } from '#contract/text.js';
import { cx } from './cx.js';

interface ExactTextProps {
  children: string;
  /** When there is little room, the beginning is cut, as the end of a path says more. */
  keepEnd?: boolean;
  className?: string;
}

/** A path or a branch on one line. Control characters that could disguise it as another one are made visible. */
export function ExactText({ children, keepEnd = false, className }: ExactTextProps) {
  const shown = withVisibleControls(children);
  return (
    <span title={shown} dir={keepEnd ? 'rtl' : undefined} className={cx('truncate', className)}>
      {keepEnd ? <bdi>{shown}</bdi> : shown}
    </span>
  );
}
