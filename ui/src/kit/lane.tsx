import type { ComponentProps, ReactNode } from 'react';
import { cx } from './cx.js';
import { ScrollArea } from './scroll-area.js';

/** Lanes side by side. They share the width, and scroll sideways when it is too little. */
export const Lanes = ({ children }: { children: ReactNode }) => (
  <ScrollArea className="flex-1" viewportClassName="[&>div]:flex! [&>div]:h-full [&>div]:gap-2 [&>div]:p-2">
    {children}
  </ScrollArea>
);

export interface LaneProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode;
  /** A dot or an icon before the title. */
  mark?: ReactNode;
  count?: ReactNode;
  /** The dragged card would be dropped here. */
  over?: boolean;
  /** Shown when it is given: `cards.length === 0 && 'No tasks'`. */
  empty?: ReactNode;
}

export const Lane = ({ title, mark, count, over, empty, className, children, ...props }: LaneProps) => (
  <section
    aria-label={typeof title === 'string' ? title : undefined}
    className={cx(
      'flex min-w-[232px] flex-1 flex-col rounded-lg bg-well',
      over && 'outline-2 -outline-offset-2 outline-ring',
      className,
    )}
    {...props}
  >
    <header className="flex h-9 flex-none items-center gap-2 px-3">
      {mark}
      <h2 dir="auto" className="truncate font-medium">
        {title}
      </h2>
      <span className="ml-auto flex-none text-sm text-muted-foreground tabular-nums">{count}</span>
    </header>
    <ScrollArea className="flex-1" viewportClassName="[&>div]:flex! [&>div]:flex-col [&>div]:gap-2 [&>div]:px-2 [&>div]:pb-2">
      {empty && <p className="py-6 text-center text-muted-foreground">{empty}</p>}
      {children}
    </ScrollArea>
  </section>
);

export interface CardProps extends ComponentProps<'article'> {
  /** `left` is the card in the place that it was taken from, `held` its copy under the pointer. */
  drag?: 'left' | 'held' | undefined;
}

/** One item in a lane or a grid. For parts that show only under the pointer, use `group-hover/card:`. */
export const Card = ({ drag, className, ...props }: CardProps) => (
  <article
    className={cx(
      'group/card relative flex min-w-0 flex-none flex-col gap-1.5 rounded-lg border p-2.5 transition-colors hover:border-faint',
      drag === 'held' ? 'cursor-grabbing bg-raised/60 shadow-float backdrop-blur-sm' : 'bg-raised',
      drag === 'left' && 'opacity-30',
      className,
    )}
    {...props}
  />
);
