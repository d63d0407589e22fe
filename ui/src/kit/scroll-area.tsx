import { useRef, type ComponentProps, type RefObject } from 'react';
import { ScrollArea as Radix } from 'radix-ui';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

/** Something worth seeing in the content, at a share of its height (0 top, 1 bottom). */
export interface ScrollMark {
  at: number;
  tone: Tone;
  label: string;
}

export interface ScrollAreaProps extends ComponentProps<'div'> {
  /** Drawn in a ruler beside the scroll bar, as an editor marks its changes there. */
  marks?: readonly ScrollMark[];
  /** The element that scrolls. */
  viewportRef?: RefObject<HTMLDivElement | null>;
  viewportClassName?: string;
  /** For an area that handles keys: its name, its tabIndex and its handlers. */
  viewportProps?: Omit<ComponentProps<'div'>, 'ref' | 'className' | 'children'>;
}

export function ScrollArea({
  marks = [],
  viewportRef,
  className,
  viewportClassName,
  viewportProps,
  children,
  ...props
}: ScrollAreaProps) {
  const own = useRef<HTMLDivElement>(null);
  const viewport = viewportRef ?? own;
  const show = (at: number) => {
    const { scrollHeight = 0, clientHeight = 0 } = viewport.current ?? {};
    viewport.current?.scrollTo({ top: at * scrollHeight - clientHeight / 2 });
  };
  const ruler = marks.length > 0;
  return (
    <Radix.Root
      type={ruler ? 'auto' : 'hover'}
      scrollHideDelay={300}
      className={cx('relative min-h-0 overflow-hidden', className)}
      {...(props as object)}
    >
      <Radix.Viewport
        ref={viewport}
        data-scroller="" // by which others find the element that scrolls
        tabIndex={-1} // a click into it lets the keys scroll it
        role="group" // without a role, a screen reader would read all headings in it as its name
        {...(viewportProps as object)}
        className={cx('peer size-full outline-none [&>div]:block!', ruler && 'pr-[11px]', viewportClassName)}
      >
        {children}
      </Radix.Viewport>
      {/* The viewport's own ring would lie under sticky headings. An active row has a ring, and one is enough. */}
      {viewportProps && !viewportProps['aria-activedescendant'] && (
        <span className="pointer-events-none absolute inset-0 z-30 hidden outline-2 -outline-offset-2 outline-ring peer-focus-visible:block" />
      )}
      <Radix.Scrollbar
        orientation="vertical"
        className={cx('z-20 flex w-[11px] transition-colors', ruler ? 'border-l' : 'p-0.5 hover:bg-hover')}
      >
        <Radix.Thumb
          className={cx(
            'flex-1',
            ruler ? 'bg-selected hover:bg-foreground/15' : 'rounded-full bg-foreground/25 hover:bg-foreground/40',
          )}
        />
      </Radix.Scrollbar>
      {marks.map(mark => (
        <button
          key={`${mark.at} ${mark.label}`}
          type="button"
          tabIndex={-1}
          title={mark.label}
          aria-label={mark.label}
          onClick={() => show(mark.at)}
          className={cx(
            'absolute right-0.5 z-20 h-[3px] w-1.5 rounded-[1px] after:absolute after:-inset-1',
            toneClasses[mark.tone].dot,
          )}
          style={{ top: `calc(${mark.at * 100}% - 1px)` }}
        />
      ))}
      <Radix.Scrollbar orientation="horizontal" className="z-10 flex h-2.5 flex-col p-0.5 transition-colors hover:bg-hover">
        <Radix.Thumb className="flex-1 rounded-full bg-foreground/25 hover:bg-foreground/40" />
      </Radix.Scrollbar>
    </Radix.Root>
  );
}
