import type { ComponentProps, ReactNode } from 'react';
import { ToggleGroup } from 'radix-ui';
import { cx } from './cx.js';

export interface Segment<Value extends string> {
  value: Value;
  label: string;
  /** Shows the icon alone; the label becomes its tooltip. */
  iconOnly?: boolean;
  icon?: ReactNode;
  count?: number;
  /** When the accessible name says more than the label. */
  name?: string;
}

export interface SegmentedProps<Value extends string> extends Omit<ComponentProps<'div'>, 'onChange' | 'defaultValue' | 'dir'> {
  options: readonly Segment<Value>[];
  value: Value;
  onChange: (value: Value) => void;
}

/** Two to four ways to see the same content. One is always chosen: a click on it changes nothing. */
export function Segmented<Value extends string>({ options, value, onChange, className, ...props }: SegmentedProps<Value>) {
  return (
    <ToggleGroup.Root
      type="single"
      value={value}
      onValueChange={next => next && onChange(next as Value)}
      className={cx('inline-flex min-h-7 max-w-full flex-none flex-wrap rounded-md bg-selected p-0.5', className)}
      {...props}
    >
      {options.map(option => (
        <ToggleGroup.Item
          key={option.value}
          value={option.value}
          aria-label={option.name ?? (option.count === undefined ? option.label : `${option.label} ${option.count}`)}
          title={option.iconOnly ? option.label : option.name}
          className="relative flex h-6 max-w-full grow items-center justify-center gap-1.5 rounded-[calc(var(--radius-md)-2px)] px-2 font-medium whitespace-nowrap text-muted-foreground transition-colors select-none hover:text-foreground disabled:opacity-45 data-[state=on]:bg-raised data-[state=on]:text-foreground dark:data-[state=on]:bg-faint/45"
        >
          {option.icon}
          {!option.iconOnly && <span className="truncate">{option.label}</span>}
          {option.count !== undefined && <span className="text-sm font-normal tabular-nums">{option.count}</span>}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}
