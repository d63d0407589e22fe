import { useEffect, useLayoutEffect, useRef } from 'react';
import { cx } from '../../../kit/cx.js';
import { menuLabel, menuRow } from '../../../kit/menu-look.js';
import { floating } from '../../../kit/popover.js';

export const COMPOSER_MENU_ID = 'composer-menu';
export const menuOptionId = (index: number): string => `${COMPOSER_MENU_ID}-option-${index}`;

/** The gap between the menu and the box, plus the gap to the upper edge. */
const GAPS = 16;

export interface MenuItem {
  key: string;
  label: string;
  description?: string;
}

interface SuggestionMenuProps {
  title: string;
  items: readonly MenuItem[];
  activeIndex: number;
  status: string | undefined;
  onPick: (index: number) => void;
}

/** Shown above the message box. The focus stays in the text, which names the active option. */
export function SuggestionMenu({ title, items, activeIndex, status, onPick }: SuggestionMenuProps) {
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // On the empty Home screen, the box is near the top of the scrolled area, which would cut the menu off.
    const { parentElement: box, style } = panel.current!;
    const edge = box!.closest('[data-scroller], [role="tabpanel"]')?.getBoundingClientRect().top ?? 0;
    const room = box!.getBoundingClientRect().top - edge - GAPS;
    style.maxHeight = `clamp(6rem, ${room}px, 20rem)`;
  }, []);
  useEffect(() => {
    document.getElementById(menuOptionId(activeIndex))?.scrollIntoView({ block: 'nearest' });
  }, [activeIndex, items.length]);

  return (
    <div
      ref={panel}
      data-state="open"
      onMouseDown={event => event.preventDefault()}
      className={cx(floating, 'absolute inset-x-0 bottom-full mb-2 flex flex-col p-1')}
    >
      <p className={cx(menuLabel, 'flex-none')}>{title}</p>
      <div id={COMPOSER_MENU_ID} role="listbox" aria-label={title} tabIndex={-1} className="min-h-0 overflow-y-auto">
        {items.map(({ key, label, description }, index) => (
          <div
            key={key}
            id={menuOptionId(index)}
            role="option"
            aria-selected={index === activeIndex}
            onMouseDown={event => event.button === 0 && onPick(index)}
            className={cx(menuRow, index === activeIndex ? 'bg-selected' : 'hover:bg-hover')}
          >
            <span dir="auto" className="max-w-3/4 flex-none truncate">
              {label}
            </span>
            <span className="ml-auto truncate pl-2 text-sm text-muted-foreground">{description}</span>
          </div>
        ))}
      </div>
      {status && (
        <p role="status" className="flex-none px-2 py-1.5 text-sm text-muted-foreground">
          {status}
        </p>
      )}
    </div>
  );
}
