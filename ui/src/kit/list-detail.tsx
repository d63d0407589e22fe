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
  /** A narrow pane shows either the list or the detail: the detail while this is true. */
  detailOpen: boolean;
  onBack: () => void;
  /** The detail. */
  children: ReactNode;
}

const DETAIL_MIN_WIDTH = 360;

/** Whether a ListDetail that fills the View around the caller shows only one column. */
export const useListDetailFolded = (listWidth: number): boolean => useNarrowerThan(listWidth + DETAIL_MIN_WIDTH);

function Columns({ list, listLabel, listWidth = 280, detailOpen, onBack, children }: ListDetailProps) {
  const folded = useListDetailFolded(listWidth);
  const columns = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The column that had the focus has just been hidden.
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

/** A list beside the details of the chosen entry. Each column is a View of its own, and both stay mounted when only one is shown. */
export const ListDetail = (props: ListDetailProps) => (
  <View className="flex-1">
    <Columns {...props} />
  </View>
);
