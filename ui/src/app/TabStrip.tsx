import { memo, useCallback, useEffect, useRef, useState, type KeyboardEvent, type WheelEvent } from 'react';
import { flushSync } from 'react-dom';
import { Columns2, PanelLeft, PanelRight, Plus, X } from 'lucide-react';
import { useAnswer } from '../api/answer.js';
import { loadTools } from '../api/tools.js';
import { ContextMenu } from '../kit/context-menu.js';
import { cx } from '../kit/cx.js';
import { focusIfLost } from '../kit/focus-return.js';
import { IconButton } from '../kit/icon-button.js';
import { Popover, PopoverContent, PopoverTrigger } from '../kit/popover.js';
import { bindingText } from '../shared/shortcuts/binding.js';
import { onShortcut } from '../shared/shortcuts/dispatch.js';
import { useBindings } from '../shared/shortcuts/user-bindings.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';
import { HOME_TAB_ID, type Tab } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { AppMenuButton } from './AppMenuButton.js';
import { chooseTab } from './choose-tab.js';
import { closeByClick, closeTab, keepFromPasting, pressTab } from './close-tab.js';
import { toggleSidebar } from './focus.js';
import { NewTabMenu } from './NewTabMenu.js';
import { PreviewTab } from './TabView.js';
import { TabIcon } from '../shared/tabs/TabIcon.js';
import { RoomForButtonsLeft, RoomForButtonsRight } from './window-buttons.js';

const { activateTab, openInSplit, closeSplit, toggleRight } = useWorkbench.getState();

/** The screens that the menu opens are prepared later, so that they do not delay the first screen. */
const PREPARE_AFTER_MS = 2000;

const look = {
  active:
    'bg-background text-foreground before:absolute before:inset-x-0 before:top-0 before:h-0.5 before:bg-frame-primary after:absolute after:inset-x-0 after:-bottom-px after:h-px after:bg-background',
  split:
    'text-foreground before:pointer-events-none before:absolute before:inset-x-1 before:inset-y-1.5 before:rounded-md before:border before:border-edge',
  other: 'text-muted-foreground hover:bg-hover hover:text-foreground',
};

interface StripTabProps {
  tab: Tab;
  state: keyof typeof look;
  /** This is the only open tab. */
  alone: boolean;
}

const StripTab = memo(({ tab: { id, kind, title }, state, alone }: StripTabProps) => {
  const closable = id !== HOME_TAB_ID;
  const closeKeys = bindingText(useBindings()['tabs.close']);

  /** The Tab key stops once at the strip. Inside it, the arrow keys move, as in every tab list. */
  function press(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget: element, target } = event;
    if (target !== element) return;
    const before = element.previousElementSibling as HTMLElement | null;
    const after = element.nextElementSibling as HTMLElement | null;
    if (key === 'ArrowLeft') before?.focus();
    else if (key === 'ArrowRight') after?.focus();
    else if (key === 'Enter' || key === ' ') activateTab(id);
    else if (key === 'Delete' && closable) {
      (before ?? after)?.focus();
      void closeTab(id);
    } else return;
    event.preventDefault();
  }

  return (
    <ContextMenu.Root>
      <ContextMenu.Trigger asChild>
        <div
          role="tab"
          tabIndex={state === 'active' ? 0 : -1}
          aria-selected={state !== 'other'}
          aria-label={title}
          title={title}
          onClick={() => chooseTab(id)}
          onMouseDown={event => pressTab(event, id)}
          onKeyDown={press}
          className={cx(
            'group/tab relative flex h-full max-w-44 min-w-20 flex-none scroll-mx-8 items-center gap-2 border-r border-frame-border px-3 focus-inset select-none',
            look[state],
          )}
        >
          <TabIcon kind={kind} className={cx(state === 'active' && 'text-link')} />
          {/* The title fades under the button. If there were a gap for it, the tab would grow under the pointer. */}
          <span
            dir="auto"
            className={cx(
              'truncate',
              closable &&
                state === 'other' &&
                'group-hover/tab:[mask-image:linear-gradient(to_left,transparent_14px,black_26px)]',
            )}
          >
            {title}
          </span>
          {/* A tab may contain nothing that can have the focus. With the keyboard, Delete closes it. */}
          {closable && (
            <span
              role="button"
              aria-label={`Close ${title}`}
              onClick={event => {
                event.stopPropagation();
                closeByClick(id, event.timeStamp);
              }}
              className={cx(
                'flex size-5 flex-none items-center justify-center rounded-sm text-muted-foreground hover:text-foreground',
                state === 'other'
                  ? 'absolute right-1.5 opacity-0 group-hover/tab:opacity-100'
                  : 'relative -mr-1.5 hover:bg-hover',
              )}
            >
              <X className="size-3" />
            </span>
          )}
        </div>
      </ContextMenu.Trigger>
      <ContextMenu.Content>
        {state === 'split' ? (
          <ContextMenu.Item icon={<Columns2 />} onSelect={closeSplit}>
            Close split view
          </ContextMenu.Item>
        ) : (
          <ContextMenu.Item icon={<Columns2 />} disabled={alone} onSelect={() => openInSplit(id)}>
            Open in split view
          </ContextMenu.Item>
        )}
        {closable && (
          <>
            <ContextMenu.Separator />
            <ContextMenu.Item
              icon={<X />}
              shortcut={state === 'active' ? closeKeys || undefined : undefined}
              onSelect={() => void closeTab(id)}
            >
              Close tab
            </ContextMenu.Item>
          </>
        )}
      </ContextMenu.Content>
    </ContextMenu.Root>
  );
});

/** Lets a vertical mouse wheel scroll the row sideways. Trackpads can do that by themselves. */
function scrollSideways({ deltaX, deltaY, currentTarget }: WheelEvent<HTMLElement>) {
  if (deltaX === 0) currentTarget.scrollLeft += deltaY;
}

function Tabs() {
  const tabs = useWorkbench(state => state.tabs);
  const activeTabId = useWorkbench(state => state.activeTabId);
  const splitTabId = useWorkbench(state => state.splitTabId);
  const row = useRef<HTMLDivElement>(null);
  const position = tabs.findIndex(tab => tab.id === activeTabId);
  const title = tabs[position]?.title;
  // The widths are final once the font is loaded. They change when a tab is renamed.
  const { value: fonts } = useAnswer(() => document.fonts.ready, []);
  useEffect(() => {
    // The observer is also called once at the start, after the layout, when scrolling causes no further one.
    const observer = new ResizeObserver(() => row.current?.children[position]?.scrollIntoView({ inline: 'nearest' }));
    observer.observe(row.current!);
    return () => observer.disconnect();
  }, [position, title, tabs.length, fonts]);
  const stateOf = ({ id }: Tab) => {
    if (id === activeTabId) return 'active';
    return id === splitTabId ? 'split' : 'other';
  };
  return (
    <div
      ref={row}
      role="tablist"
      aria-label="Open tabs"
      onWheel={scrollSideways}
      className="fade-ends -mb-px flex h-10 min-w-0 overflow-x-auto overflow-y-hidden pb-px [--under:var(--frame)] [scrollbar-width:none]"
    >
      {tabs.map(tab => (
        <StripTab key={tab.id} tab={tab} state={stateOf(tab)} alone={tabs.length < 2} />
      ))}
    </div>
  );
}

function NewTab() {
  const [open, setOpen] = useState(false);
  const chosen = useRef(false);
  const focusBefore = useRef<Element>(null);
  const keys = bindingText(useBindings()['tabs.newMenu']);
  useEffect(() => {
    const timer = setTimeout(() => {
      void loadTools().catch(() => {}); // otherwise the menu would grow under the pointer when it first opens
      void PreviewTab.prepare().catch(() => {}); // the user types the address right after opening a preview
    }, PREPARE_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  const show = useCallback(
    (next: boolean) => {
      chosen.current = false;
      if (next && !open) focusBefore.current = document.activeElement; // the shortcut may be pressed twice
      setOpen(next);
    },
    [open],
  );
  useEffect(() => onShortcut('tabs.newMenu', () => show(true)), [show]);

  function returnFocus(event: Event) {
    event.preventDefault();
    const [before, layer] = [focusBefore.current, activeTabLayer()];
    // The new tab takes the focus only from another tab, so after a choice the focus must not go elsewhere.
    const goesBack = chosen.current ? layer?.contains(before) : before !== document.body && before?.isConnected;
    focusIfLost(goesBack ? (before as HTMLElement) : layer, { preventScroll: true });
  }
  return (
    <Popover open={open} onOpenChange={show}>
      <PopoverTrigger asChild>
        <IconButton label="New tab" {...(keys && { shortcut: keys })} icon={<Plus className="size-4" />} className="mx-1.5" />
      </PopoverTrigger>
      <PopoverContent aria-label="New tab" onCloseAutoFocus={returnFocus}>
        <NewTabMenu
          onDone={() => {
            chosen.current = true;
            flushSync(() => setOpen(false)); // frees the keyboard focus for what opens now
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

/** All open tabs, and the area by which the window can be moved. */
export function TabStrip() {
  const sidebarHidden = useWorkbench(state => state.leftCollapsed);
  const detailsHidden = useWorkbench(state => state.rightCollapsed);
  useEffect(
    () =>
      onShortcut('tabs.close', () => {
        const { activeTabId, splitTabId } = useWorkbench.getState();
        const isBeside = document.activeElement?.closest('[data-tab-layer="split"]') != null;
        const id = (isBeside && splitTabId) || activeTabId;
        if (id !== HOME_TAB_ID) void closeTab(id);
      }),
    [],
  );
  return (
    <header
      className="window-drag flex h-10 flex-none items-center border-b border-frame-border bg-frame text-frame-foreground"
      onMouseUp={keepFromPasting}
    >
      {sidebarHidden && (
        <>
          <RoomForButtonsLeft />
          <span className="flex flex-none gap-1 px-1.5">
            <AppMenuButton compact />
            <IconButton
              label="Show sidebar"
              icon={<PanelLeft className="size-4" />}
              data-sidebar-toggle
              onClick={toggleSidebar}
            />
          </span>
        </>
      )}
      <Tabs />
      <NewTab />
      {/* This gap always stays free, so that the window can be moved even if there are many tabs. */}
      <span className="min-w-8 flex-1" />
      <IconButton
        label={detailsHidden ? 'Show details pane' : 'Hide details pane'}
        icon={<PanelRight className="size-4" />}
        onClick={toggleRight}
        className="mx-1"
      />
      <RoomForButtonsRight />
    </header>
  );
}
