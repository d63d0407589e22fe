import type { ComponentProps } from 'react';
import { cx } from './cx.js';

/**
 * A tick is one worker beside the thing it works on, drawn like the change bars in an editor's gutter. The form says it
 * without the colour: full height at work, an exclamation mark when somebody must act, in pieces when it failed, a stub at rest.
 */
export type TickKind = 'asks' | 'failed' | 'works' | 'rests' | 'done';

const bar = 'w-[3px] flex-none rounded-[1px]';

export function Tick({ kind, label, className, ...props }: ComponentProps<'span'> & { kind: TickKind; label?: string }) {
  return (
    <span
      role={label ? 'img' : undefined}
      aria-label={label}
      title={label}
      className={cx('inline-flex h-3.5 w-[3px] flex-none flex-col justify-end gap-0.5', className)}
      {...props}
    >
      {kind === 'works' && <i className={cx(bar, 'h-3.5 animate-beats bg-info')} />}
      {kind === 'asks' && (
        <>
          <i className={cx(bar, 'h-[9px] bg-warning')} />
          <i className={cx(bar, 'h-[3px] bg-warning')} />
        </>
      )}
      {kind === 'failed' && (
        <>
          <i className={cx(bar, 'h-[3px] bg-destructive')} />
          <i className={cx(bar, 'h-1 bg-destructive')} />
          <i className={cx(bar, 'h-[3px] bg-destructive')} />
        </>
      )}
      {kind === 'rests' && <i className={cx(bar, 'my-auto h-[5px] bg-faint')} />}
      {kind === 'done' && <i className={cx(bar, 'my-auto h-[5px] bg-ok')} />}
    </span>
  );
}
