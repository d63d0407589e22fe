import type { ComponentProps, ReactNode } from 'react';
import { ChevronsUpDown, Folder, LogOut, PanelLeft, Settings } from 'lucide-react';
import { isV4 } from '../api/source.js';
import { Avatar } from '../kit/avatar.js';
import { Badge } from '../kit/badge.js';
import { cx } from '../kit/cx.js';
import { IconButton } from '../kit/icon-button.js';
import { Menu } from '../kit/menu.js';
import { ScrollArea } from '../kit/scroll-area.js';
import { ProductLogo } from '../shared/ProductLogo.js';
import type { TabKind } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { TabIcon } from './TabIcon.js';
import { RoomForButtonsLeft } from './window-buttons.js';

const VIEWS: { kind: TabKind; label: string }[] = [
  { kind: 'home', label: 'Home' },
  { kind: 'mywork', label: 'My Work' },
  { kind: 'todos', label: 'To-dos' },
  { kind: 'tasks', label: 'Tasks' },
  { kind: 'board', label: 'Board' },
  { kind: 'agents', label: 'Agent Board' },
  { kind: 'repos', label: 'Git Sync' },
  { kind: 'threads', label: 'AI Threads' },
  { kind: 'inbox', label: 'Inbox' },
  { kind: 'automations', label: 'Automations' },
];

const row =
  'flex h-7 w-full flex-none items-center gap-2 rounded-md px-2 text-left transition-colors focus-inset select-none hover:bg-hover data-[state=open]:bg-selected';

const Entry = ({
  icon,
  current = false,
  children,
  ...props
}: ComponentProps<'button'> & { icon: ReactNode; current?: boolean }) => (
  <button
    type="button"
    aria-current={current ? 'page' : undefined}
    className={cx(row, current ? 'bg-selected [&>.lucide]:text-frame-primary' : '[&>.lucide]:text-muted-foreground')}
    {...props}
  >
    {icon}
    <span className="min-w-0 flex-1 truncate">{children}</span>
  </button>
);

function ProjectPicker() {
  const project = useWorkbench(state => state.project);
  const projects = useWorkbench(state => state.projects);
  const setProject = useWorkbench(state => state.setProject);
  const [desktop, v4] = [projects.filter(p => !isV4(p)), projects.filter(isV4)];
  return (
    <Menu.Root>
      <Menu.Trigger className={cx(row, 'bg-raised inset-ring inset-ring-edge')}>
        <Folder className="text-muted-foreground" />
        <span className="min-w-0 flex-1 truncate font-medium">{project?.name ?? 'Select a project'}</span>
        {isV4(project) && <Badge>v4</Badge>}
        <ChevronsUpDown className="size-3 text-muted-foreground" />
      </Menu.Trigger>
      <Menu.Content align="start" className="w-56">
        <Menu.Label>{v4.length > 0 ? 'Desktop server' : 'Projects'}</Menu.Label>
        {desktop.map(p => (
          <Menu.Item key={p.uniqId} onSelect={() => setProject(p)}>
            {p.name}
          </Menu.Item>
        ))}
        {v4.length > 0 && (
          <>
            <Menu.Separator />
            <Menu.Label>v4 production</Menu.Label>
            {v4.map(p => (
              <Menu.Item key={p.uniqId} hint={<Badge>v4</Badge>} onSelect={() => setProject(p)}>
                {p.name}
              </Menu.Item>
            ))}
          </>
        )}
      </Menu.Content>
    </Menu.Root>
  );
}

export interface SidebarProps {
  userName: string;
  userEmail: string;
  /** Empty until it is known. */
  serverOrigin: string;
}

export function Sidebar({ userName, userEmail }: SidebarProps) {
  const { tabs, activeTabId, openTab, activateTab, toggleLeft } = useWorkbench();
  const activeKind = tabs.find(tab => tab.id === activeTabId)?.kind;
  const others = tabs.filter(tab => !VIEWS.some(view => view.kind === tab.kind));
  return (
    <aside
      aria-label="Sidebar"
      className="flex w-55 flex-none flex-col border-r border-frame-border bg-frame text-frame-foreground"
    >
      <header className="window-drag flex h-10 flex-none items-center gap-2 pr-1.5 pl-4">
        <RoomForButtonsLeft />
        <ProductLogo />
        <span className="flex-1 font-semibold">Quorvel</span>
        <IconButton label="Hide sidebar" icon={<PanelLeft className="size-4" />} onClick={toggleLeft} />
      </header>

      <div className="flex-none px-2 pb-2">
        <ProjectPicker />
      </div>

      <nav aria-label="Views" className="flex flex-none flex-col px-2">
        {[...VIEWS, { kind: 'wiki', label: 'Wiki' } as const].map(({ kind, label }) => (
          <Entry
            key={kind}
            icon={<TabIcon kind={kind} />}
            current={activeKind === kind}
            onClick={() => openTab({ kind, title: label })}
          >
            {label}
          </Entry>
        ))}
      </nav>

      <h2 className="flex h-7 flex-none items-end px-4 pb-1 text-xs font-medium text-muted-foreground">Open tabs</h2>
      <ScrollArea className="flex-1" viewportClassName="px-2">
        {others.map(({ id, kind, title }) => (
          <Entry
            key={id}
            icon={<TabIcon kind={kind} />}
            current={id === activeTabId}
            title={title}
            onClick={() => activateTab(id)}
          >
            {title}
          </Entry>
        ))}
        {others.length === 0 && (
          <p className="px-2 text-sm text-muted-foreground">Terminals, tasks and web tabs you open appear here.</p>
        )}
      </ScrollArea>

      <footer className="flex-none px-2 pt-1 pb-2">
        <Menu.Root>
          <Menu.Trigger className={cx(row, 'h-10')}>
            <Avatar name={userName || 'Account'} initials={userName.charAt(0).toUpperCase() || '?'} size="md" />
            <span className="min-w-0 flex-1 text-sm">
              <span className="block truncate font-medium">{userName || 'Account'}</span>
              {userEmail && <span className="block truncate text-xs text-muted-foreground">{userEmail}</span>}
            </span>
            <ChevronsUpDown className="size-3 text-muted-foreground" />
          </Menu.Trigger>
          <Menu.Content side="top" align="start" className="w-56">
            <Menu.Item icon={<Settings />} onSelect={() => openTab({ kind: 'settings', title: 'Settings' })}>
              Settings
            </Menu.Item>
            <Menu.Separator />
            <Menu.Item icon={<LogOut />} onSelect={() => void window.qv.signOut()}>
              Sign out
            </Menu.Item>
          </Menu.Content>
        </Menu.Root>
      </footer>
    </aside>
  );
}
