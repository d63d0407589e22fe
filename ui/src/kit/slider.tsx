import type { ComponentProps } from 'react';
import { Slider as Radix } from 'radix-ui';
import { cx } from './cx.js';

/** One value on a scale. Needs an aria-label; show the number itself beside it. */
export function Slider({ className, 'aria-label': label, ...props }: ComponentProps<typeof Radix.Root>) {
  return (
    <Radix.Root
      className={cx('relative flex h-5 min-w-24 touch-none items-center select-none data-disabled:opacity-45', className)}
      {...props}
    >
      <Radix.Track className="relative h-1 grow rounded-full bg-faint/50">
        <Radix.Range className="absolute h-full rounded-full bg-primary" />
      </Radix.Track>
      <Radix.Thumb
        aria-label={label}
        className="block size-3.5 rounded-full border-2 border-primary bg-raised transition-transform hover:scale-110"
      />
    </Radix.Root>
  );
}
