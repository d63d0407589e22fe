import { useEffect, useRef, type ReactNode } from 'react';
import { ChevronLeft } from 'lucide-react';
import { Button } from './button.js';
import { cx } from './cx.js';
import { View, useNarrowerThan } from './view.js';

export interface ListDetailProps {
  list: ReactNode;
  /** Names the list, and the button that leads back to it. */
  listLabel: string;
  /** In pixels. */
  listWidth?: number;
  /** In a narrow pane only one of the two is in sight: the detail while this is true. */
  detailOpen: boolean;
  onBack: () => void;
  /** The detail. */
  children: ReactNode;
}

const DETAIL_MIN_WIDTH = 360;

/** Whether a ListDetail that fills the View around the caller shows one column only. */
export const useListDetailFolded = (listWidth: number): boolean => useNarrowerThan(listWidth + DETAIL_MIN_WIDTH);

function Columns({ list, listLabel, listWidth = 280, detailOpen, onBack, children }: ListDetailProps) {
  const folded = useListDetailFolded(listWidth);
  const columns = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The column that had the keyboard has just been hidden.
    if (!columns.current?.querySelector(':scope > [hidden]:focus-within')) return;
    const shown = columns.current.querySelector(':scope > :not([hidden])');
    (shown?.querySelector<HTMLElement>(detailOpen ? 'button' : '[aria-current]') ?? shown?.querySelector('button'))?.focus();
  }, [detailOpen]);
  return (
    <div ref={columns} className="flex min-h-0 flex-1">
      <section
        aria-label={listLabel}
        hidden={folded && detailOpen}
        className={cx('min-w-0', folded ? 'flex-1' : 'flex-none border-r')}
        style={folded ? undefined : { width: listWidth }}
      >
        <View>{list}</View>
      </section>
      <div hidden={folded && !detailOpen} className="flex min-w-0 flex-1 flex-col">
        {folded && (
          <div className="flex-none border-b p-1">
            <Button kind="quiet" size="sm" icon={<ChevronLeft />} onClick={onBack}>
              {listLabel}
            </Button>
          </div>
        )}
        <View className="flex-1">{children}</View>
      </div>
    </div>
  );
}

/** A list beside what is chosen in it. Each column is a View of its own, and both stay mounted when they fold. */
export const ListDetail = (props: ListDetailProps) => (
  <View className="flex-1">
    <Columns {...props} />
  </View>
);
