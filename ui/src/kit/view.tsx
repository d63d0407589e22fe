import { createContext, use, useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react';
import { cx } from './cx.js';
import { ScrollArea, type ScrollAreaProps } from './scroll-area.js';

const ViewElement = createContext<HTMLElement | null>(null);

/** The root of a screen or a pane: a column that fills its place, and the container that `@max-[640px]:` classes refer to. */
export function View({ className, ...props }: Omit<ComponentProps<'div'>, 'ref'>) {
  const [element, setElement] = useState<HTMLElement | null>(null);
  return (
    <ViewElement value={element}>
      <div ref={setElement} className={cx('@container flex h-full min-h-0 min-w-0 flex-col', className)} {...props} />
    </ViewElement>
  );
}

/** Whether the View around the caller is narrower than `pixels`. Where a container query is enough, use that. */
export function useNarrowerThan(pixels: number): boolean {
  const view = use(ViewElement);
  const [narrow, setNarrow] = useState(false);
  useLayoutEffect(() => {
    if (!view) return;
    const measure = (width: number) => width > 0 && setNarrow(width < pixels);
    measure(view.clientWidth);
    const observer = new ResizeObserver(([entry]) => measure(entry!.contentRect.width));
    observer.observe(view);
    return () => observer.disconnect();
  }, [view, pixels]);
  return narrow;
}

/** Small print about what is shown: "Updated 2 min ago", "Loading 3 of 9 projects...". */
export const StatusLine = ({ className, ...props }: ComponentProps<'p'>) => (
  <p className={cx('min-w-0 truncate text-sm text-muted-foreground tabular-nums', className)} {...props} />
);

export interface ViewHeaderProps extends Omit<ComponentProps<'div'>, 'title'> {
  /** Left out where a row of filters needs the room, or where a breadcrumb among the children says where the user is. */
  title?: ReactNode;
  /** Shown beside the title: 12, or "3 open tasks". */
  count?: ReactNode;
  /** Small print before the actions. A narrow pane cuts it first. */
  status?: ReactNode;
  /** Buttons at the right end, the main one last. */
  actions?: ReactNode;
}

const row = 'flex flex-none flex-wrap items-center gap-x-2 gap-y-1.5 border-b px-3';

/** The first row of a screen; its children are controls that follow the title. It wraps before it cuts off a control. */
export function ViewHeader({ title, count, status, actions, className, children, ...props }: ViewHeaderProps) {
  return (
    <div className={cx(row, 'min-h-[45px] py-2', className)} {...props}>
      {title && (
        <h1 dir="auto" className="mr-1 min-w-0 truncate text-lg font-semibold">
          {title}
        </h1>
      )}
      {(count || count === 0) && <p className="mr-1 -ml-1 min-w-0 truncate text-muted-foreground tabular-nums">{count}</p>}
      {children}
      <div className="flex max-w-full grow items-center justify-end gap-2 empty:hidden">
        {status && <StatusLine className="w-0 grow text-right">{status}</StatusLine>}
        {actions && <div className="flex min-w-0 flex-wrap items-center justify-end gap-1.5">{actions}</div>}
      </div>
    </div>
  );
}

/** A second row under the header, for filters. Give it an aria-label. */
export const Toolbar = ({ className, ...props }: ComponentProps<'div'>) => (
  <div role="toolbar" className={cx(row, 'py-1.5', className)} {...props} />
);

const bodyWidths = { text: 'max-w-[760px]', wide: 'max-w-[1120px]', full: '' };

/** The scrolling part of a screen that is a page of sections: a centred column with even gaps. */
export function ViewBody({
  width = 'wide',
  className,
  children,
  ...props
}: ScrollAreaProps & { width?: keyof typeof bodyWidths }) {
  return (
    <ScrollArea className={cx('flex-1', className)} {...props}>
      <div className={cx('@container mx-auto flex flex-col gap-4 px-4 pt-4 pb-10 @max-[480px]:px-3', bodyWidths[width])}>
        {children}
      </div>
    </ScrollArea>
  );
}

export interface PaneHeaderProps extends Omit<ComponentProps<'header'>, 'title'> {
  icon?: ReactNode;
  title: ReactNode;
  /** Small icon buttons, the closing one last. */
  actions?: ReactNode;
}

/** The heading of a pane beside a screen, or of a column within one. It is as high as a ViewHeader, so that their lines meet. */
export const PaneHeader = ({ icon, title, actions, className, children, ...props }: PaneHeaderProps) => (
  <header
    className={cx('flex h-[45px] flex-none items-center gap-2 border-b pr-2 pl-3 [&>.lucide]:text-muted-foreground', className)}
    {...props}
  >
    {icon}
    <h2 dir="auto" className="min-w-0 truncate font-medium">
      {title}
    </h2>
    {children}
    <div className="ml-auto flex flex-none items-center gap-0.5">{actions}</div>
  </header>
);
