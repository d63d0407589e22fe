import type { ComponentProps, ReactNode } from 'react';
import { RadioGroup as Radix } from 'radix-ui';
import { cx } from './cx.js';

export interface RadioOption {
  value: string;
  label: ReactNode;
  hint?: ReactNode;
  disabled?: boolean;
}

/** A few choices that deserve a line of explanation each. Without explanations, Segmented takes less room. */
export function RadioGroup({
  options,
  className,
  ...props
}: ComponentProps<typeof Radix.Root> & { options: readonly RadioOption[] }) {
  return (
    <Radix.Root className={cx('flex flex-col gap-2', className)} {...props}>
      {options.map(option => (
        <label key={option.value} className="flex gap-2 select-none has-disabled:opacity-45">
          <Radix.Item
            value={option.value}
            disabled={option.disabled ?? false}
            className="mt-[3px] inline-flex size-3.5 flex-none items-center justify-center rounded-full border border-faint bg-raised transition-colors hover:border-foreground data-[state=checked]:border-primary data-[state=checked]:bg-primary"
          >
            <Radix.Indicator className="size-1.5 rounded-full bg-primary-foreground" />
          </Radix.Item>
          <span>
            {option.label}
            {option.hint && <span className="block text-sm text-muted-foreground">{option.hint}</span>}
          </span>
        </label>
      ))}
    </Radix.Root>
  );
}
