import { useEffect } from 'react';
import { PanelLeft, SquareTerminal } from 'lucide-react';
import { Count } from '../kit/badge.js';
import { IconButton } from '../kit/icon-button.js';
import { ScrollArea } from '../kit/scroll-area.js';
import { inboxUnreadCount, useInbox } from '../stores/inbox.js';
import { TAB_KINDS, type ScreenKind, type Tab, type TabKind } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { TabIcon } from '../shared/tabs/TabIcon.js';
import { AppMenuButton } from './AppMenuButton.js';
import { chooseTab } from './choose-tab.js';
import { keepFromPasting, pressTab } from './close-tab.js';
import { toggleSidebar } from './focus.js';
import { openShell } from './open-shell.js';
import { AccountMenu, type AccountMenuProps } from './sidebar/AccountMenu.js';
import { ProjectPicker } from './sidebar/ProjectPicker.js';
import { SidebarEntry } from './sidebar/SidebarRow.js';
import { UsageEntry } from './sidebar/UsageEntry.js';
import { RoomForButtonsLeft } from './window-buttons.js';

const SIDEBAR_VIEWS: readonly ScreenKind[] = [
  'home',
  'mywork',
  'todos',
  'tasks',
  'board',
  'agents',
  'repos',
  'threads',
  'inbox',
  'automations',
  'wiki',
];
/** Tabs of the views above are left out, but for the wiki, which stands beside its pages. */
const isUnderOpenTabs = ({ kind }: Tab) => kind === 'wiki' || !SIDEBAR_VIEWS.some(view => view === kind);

/** The id of web tabs from earlier versions, whose page no longer exists. Storage can still contain one. */
const RETIRED_WEB_TAB_ID = 'web-agents';
const isRetired = ({ kind, id }: Tab) => kind === 'web' && id === RETIRED_WEB_TAB_ID;

function UnreadCount() {
  const unread = useInbox(inboxUnreadCount);
  return unread > 0 && <Count aria-label={`${unread} unread`}>{unread}</Count>;
}

function Views({ activeKind }: { activeKind: TabKind | undefined }) {
  const openTab = useWorkbench(state => state.openTab);
  return (
    <nav aria-label="Views" className="flex min-h-0 flex-initial flex-col overflow-y-auto px-2">
      {SIDEBAR_VIEWS.map(kind => (
        <SidebarEntry
          key={kind}
          icon={<TabIcon kind={kind} />}
          current={activeKind === kind}
          trailing={kind === 'inbox' && <UnreadCount />}
          onClick={() => openTab({ kind })}
        >
          {TAB_KINDS[kind].title}
        </SidebarEntry>
      ))}
    </nav>
  );
}

function OpenTabs({ tabs, activeTabId }: { tabs: readonly Tab[]; activeTabId: string }) {
  const others = tabs.filter(tab => !isRetired(tab) && isUnderOpenTabs(tab));
  return (
    <>
      <h2 className="flex h-7 flex-none items-end px-4 pb-1 text-xs font-medium text-muted-foreground">Open tabs</h2>
      <ScrollArea className="min-h-14 flex-1" viewportClassName="px-2">
        {others.map(({ id, kind, title }) => (
          <SidebarEntry
            key={id}
            icon={<TabIcon kind={kind} />}
            current={id === activeTabId}
            title={title}
            onMouseDown={event => pressTab(event, id)}
            onClick={() => chooseTab(id)}
          >
            {title}
          </SidebarEntry>
        ))}
        {others.length === 0 && (
          <p className="px-2 text-sm text-muted-foreground">Terminals, tasks and web tabs you open appear here.</p>
        )}
      </ScrollArea>
    </>
  );
}

export type SidebarProps = AccountMenuProps;

export function Sidebar(account: SidebarProps) {
  const tabs = useWorkbench(state => state.tabs);
  const activeTabId = useWorkbench(state => state.activeTabId);
  const closeTab = useWorkbench(state => state.closeTab);
  useEffect(() => {
    if (tabs.some(isRetired)) closeTab(RETIRED_WEB_TAB_ID);
  }, [tabs, closeTab]);
  return (
    <aside
      aria-label="Sidebar"
      data-opens-tabs
      onMouseUp={keepFromPasting}
      className="flex w-55 flex-none flex-col border-r border-frame-border bg-frame text-frame-foreground"
    >
      <header className="window-drag flex h-10 flex-none items-center px-2">
        <RoomForButtonsLeft />
        <AppMenuButton />
        <span className="flex-1" />
        <IconButton label="Hide sidebar" icon={<PanelLeft className="size-4" />} data-sidebar-toggle onClick={toggleSidebar} />
      </header>
      <div className="flex flex-none flex-col gap-1 px-2 pb-2">
        <ProjectPicker />
        <SidebarEntry icon={<SquareTerminal />} onClick={() => void openShell()}>
          New terminal
        </SidebarEntry>
      </div>
      <Views activeKind={tabs.find(tab => tab.id === activeTabId)?.kind} />
      <OpenTabs tabs={tabs} activeTabId={activeTabId} />
      <footer className="flex flex-none flex-col gap-1 px-2 pt-1 pb-2">
        <UsageEntry />
        <AccountMenu {...account} />
      </footer>
    </aside>
  );
}
