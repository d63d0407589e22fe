import { useId, useState, type ComponentProps, type ReactNode } from 'react';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { Button, type ButtonProps } from './button.js';
import { cx } from './cx.js';

export interface DisclosureProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode;
  icon?: ReactNode;
  count?: ReactNode;
  /** At the right end of the heading, outside its button. */
  trailing?: ReactNode;
  defaultOpen?: boolean;
  /** With `onOpenChange`, for a caller that keeps this state itself. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}

/** A heading that opens and closes the section under it. A closed section is not mounted. */
export function Disclosure({
  title,
  icon,
  count,
  trailing,
  defaultOpen = false,
  open,
  onOpenChange,
  children,
  ...props
}: DisclosureProps) {
  const id = useId();
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  const isOpen = open ?? ownOpen;
  const toggle = () => {
    setOwnOpen(!isOpen);
    onOpenChange?.(!isOpen);
  };
  return (
    <section aria-labelledby={id} {...props}>
      <div className="flex h-8 items-center gap-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={toggle}
          className="flex h-7 min-w-0 flex-1 items-center gap-1.5 rounded-md text-left text-muted-foreground focus-inset hover:text-foreground"
        >
          <ChevronRight className={cx('transition-transform', isOpen && 'rotate-90')} />
          {icon}
          <span id={id} className="truncate font-medium text-foreground">
            {title}
          </span>{' '}
          <span className="flex-none tabular-nums">{count}</span>
        </button>
        {trailing}
      </div>
      {isOpen && children}
    </section>
  );
}

/** The button below a list that shows only its first rows. Its children say how many there are: "Show all 12 branches". */
export const ShowAll = ({ expanded, children, ...props }: ButtonProps & { expanded: boolean }) => (
  <Button
    kind="quiet"
    size="sm"
    aria-expanded={expanded}
    trailing={<ChevronDown className={cx('size-3 transition-transform', expanded && 'rotate-180')} />}
    {...props}
  >
    {expanded ? 'Show fewer' : children}
  </Button>
);
