import { useEffect, useRef } from 'react';
import { PanelLeft, PanelRight, Plus, X } from 'lucide-react';
import { cx } from '../kit/cx.js';
import { IconButton } from '../kit/icon-button.js';
import { Menu } from '../kit/menu.js';
import { openWebPreview } from '../shared/open-preview.js';
import { HOME_TAB_ID, type Tab } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { TabIcon } from './TabIcon.js';
import { RoomForButtonsLeft, RoomForButtonsRight } from './window-buttons.js';

const NEW_TABS: Omit<Tab, 'id'>[] = [
  { kind: 'terminal', title: 'Terminal' },
  { kind: 'web', title: 'Quorvel', params: { path: '/' } },
  { kind: 'task', title: 'Task' },
  { kind: 'wiki-page', title: 'Wiki page' },
];

function StripTab({ tab: { id, kind, title }, active, split }: { tab: Tab; active: boolean; split: boolean }) {
  const element = useRef<HTMLDivElement>(null);
  const activateTab = useWorkbench(state => state.activateTab);
  const closeTab = useWorkbench(state => state.closeTab);
  useEffect(() => {
    if (active) element.current?.scrollIntoView({ inline: 'nearest' });
  }, [active]);
  return (
    <div
      ref={element}
      role="tab"
      tabIndex={0}
      aria-selected={active || split}
      title={title}
      onClick={() => activateTab(id)}
      onKeyDown={event => event.key === 'Enter' && event.target === event.currentTarget && activateTab(id)}
      className={cx(
        'group/tab relative flex h-full max-w-44 min-w-0 flex-none scroll-mx-8 items-center gap-2 border-r border-frame-border px-3 focus-inset select-none',
        active
          ? 'bg-background text-foreground before:absolute before:inset-x-0 before:top-0 before:h-0.5 before:bg-frame-primary after:absolute after:inset-x-0 after:-bottom-px after:h-px after:bg-background'
          : 'text-muted-foreground hover:bg-hover hover:text-foreground',
      )}
    >
      <TabIcon kind={kind} className={cx(active && 'text-frame-primary')} />
      <span className="truncate">{title}</span>
      {id !== HOME_TAB_ID && (
        <button
          type="button"
          aria-label={`Close ${title}`}
          onClick={event => {
            event.stopPropagation();
            closeTab(id);
          }}
          className={cx(
            'flex size-5 flex-none items-center justify-center rounded-sm text-muted-foreground hover:text-foreground',
            active
              ? '-mr-1.5 hover:bg-hover'
              : 'absolute right-1.5 bg-frame opacity-0 group-hover/tab:opacity-100 focus-visible:opacity-100',
          )}
        >
          <X className="size-3" />
        </button>
      )}
    </div>
  );
}

/** All open tabs, and the handle by which the window is moved. */
export function TabStrip() {
  const { tabs, activeTabId, splitTabId, leftCollapsed, rightCollapsed, toggleLeft, toggleRight, openTab } = useWorkbench();
  return (
    <header className="window-drag flex h-10 flex-none items-center border-b border-frame-border bg-frame text-frame-foreground">
      {leftCollapsed && (
        <>
          <RoomForButtonsLeft />
          <IconButton label="Show sidebar" icon={<PanelLeft className="size-4" />} onClick={toggleLeft} className="mx-1.5" />
        </>
      )}
      <div
        role="tablist"
        aria-label="Open tabs"
        className="fade-end -mb-px flex h-10 min-w-0 overflow-x-auto overflow-y-hidden pb-px [--under:var(--frame)] [scrollbar-width:none]"
      >
        {tabs.map(tab => (
          <StripTab key={tab.id} tab={tab} active={tab.id === activeTabId} split={tab.id === splitTabId} />
        ))}
      </div>
      <Menu.Root>
        <Menu.Trigger asChild>
          <IconButton label="New tab" icon={<Plus className="size-4" />} className="mx-1.5" />
        </Menu.Trigger>
        <Menu.Content align="start">
          {NEW_TABS.map(tab => (
            <Menu.Item key={tab.kind} icon={<TabIcon kind={tab.kind} />} onSelect={() => openTab(tab)}>
              {tab.title}
            </Menu.Item>
          ))}
          <Menu.Item icon={<TabIcon kind="preview" />} onSelect={() => openWebPreview()}>
            Preview
          </Menu.Item>
        </Menu.Content>
      </Menu.Root>
      <span className="flex-1" />
      <IconButton
        label={rightCollapsed ? 'Show details pane' : 'Hide details pane'}
        icon={<PanelRight className="size-4" />}
        onClick={toggleRight}
        className="mx-1"
      />
      <RoomForButtonsRight />
    </header>
  );
}
