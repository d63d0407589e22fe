// The screen for each kind of tab, with the values from the tab's params. The code of a screen loads when its first tab opens.
import { memo, useEffect, useState, type ReactNode } from 'react';
import { DEFAULT_SHELL_ID } from '#contract/terminal.js';
import { InSight } from '../api/poll.js';
import { sourceOf } from '../api/source.js';
import { HomeView } from '../features/home/HomeView.js';
import { lazyView } from '../shared/tabs/lazy-view.js';
import { showsDevServer, type Tab, type TabKind } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { TypeAhead } from './TypeAhead.js';

const InboxView = lazyView(async () => (await import('../features/inbox/InboxView.js')).InboxView);
const AutomationsView = lazyView(async () => (await import('../features/automations/AutomationsView.js')).AutomationsView);
const RepoSyncView = lazyView(async () => (await import('../features/repos/RepoSyncView.js')).RepoSyncView);
const MyWorkView = lazyView(async () => (await import('../features/mywork/MyWorkView.js')).MyWorkView);
const TodosView = lazyView(async () => (await import('../features/todos/TodosView.js')).TodosView);
const TasksView = lazyView(async () => (await import('../features/tasks/TasksView.js')).TasksView);
const BoardView = lazyView(async () => (await import('../features/board/BoardView.js')).BoardView);
const AgentBoardView = lazyView(async () => (await import('../features/agents/AgentBoardView.js')).AgentBoardView);
const ThreadsView = lazyView(async () => (await import('../features/threads/ThreadsView.js')).ThreadsView);
const TaskDetailView = lazyView(async () => (await import('../features/task/TaskDetailView.js')).TaskDetailView);
const TerminalView = lazyView(async () => (await import('../features/terminal/TerminalView.js')).TerminalView);
const SettingsView = lazyView(async () => (await import('../features/settings/SettingsView.js')).SettingsView);
const WebTab = lazyView(async () => (await import('../features/web/WebTab.js')).WebTab);
export const PreviewTab = lazyView(async () => (await import('../features/preview/PreviewTab.js')).PreviewTab);
const WikiView = lazyView(async () => (await import('../features/wiki/WikiView.js')).WikiView);
const WikiPageView = lazyView(async () => (await import('../features/wiki/WikiPageView.js')).WikiPageView);

export interface TabViewProps<Kind extends TabKind = TabKind> {
  tab: Tab<Kind>;
  /** Whether the tab is in sight. */
  active: boolean;
  /** Empty until it is known. */
  serverOrigin: string;
}

/** Whether agents use the tab, or were started in it, even if the user has not looked at it. */
const isUsedUnseen = (tab: Tab) =>
  tab.kind === 'home' || showsDevServer(tab) || (tab.kind === 'terminal' && tab.params?.startHidden === 1);

/** A restored tab sends no requests and starts no program before the user has looked at it. After that, it stays mounted. */
function useIsBuilt({ tab, active }: TabViewProps): boolean {
  const [isBuilt, setIsBuilt] = useState(active || isUsedUnseen(tab));
  if (active && !isBuilt) setIsBuilt(true);
  return isBuilt;
}

function TerminalTab({ tab: { id, params = {} }, active }: TabViewProps<'terminal'>) {
  const updateTabParams = useWorkbench(state => state.updateTabParams);
  const { toolId = DEFAULT_SHELL_ID, autoApprove, purpose: _, startHidden: __, unasked, unseenRun, ...request } = params;
  const isFirstLook = active && unseenRun !== undefined;
  useEffect(() => {
    if (isFirstLook) updateTabParams(id, { unseenRun: undefined });
  }, [id, isFirstLook, updateTabParams]);
  const flags = { autoApprove: autoApprove === 1, unasked: unasked === 1 };
  return <TerminalView {...request} {...flags} tabId={id} toolId={toolId} active={active} />;
}

function SettingsTab({ tab: { id, params } }: TabViewProps<'settings'>) {
  const updateTabParams = useWorkbench(state => state.updateTabParams);
  return <SettingsView section={params?.section} onSection={section => updateTabParams(id, { section })} />;
}

/** The return type excludes undefined, so that a kind without a case does not compile. */
function screenOf({ tab, ...props }: TabViewProps): NonNullable<ReactNode> {
  switch (tab.kind) {
    case 'home':
      return <HomeView />;
    case 'inbox':
      return <InboxView />;
    case 'automations':
      return <AutomationsView />;
    case 'repos':
      return <RepoSyncView />;
    case 'mywork':
      return <MyWorkView />;
    case 'todos':
      return <TodosView />;
    case 'tasks':
      return <TasksView />;
    case 'board':
      return <BoardView />;
    case 'agents':
      return <AgentBoardView />;
    case 'threads':
      return <ThreadsView />;
    case 'task':
      return <TaskDetailView taskId={Number(tab.params?.taskId)} source={sourceOf(tab.params)} />;
    case 'terminal':
      return <TerminalTab tab={tab} {...props} />;
    case 'settings':
      return <SettingsTab tab={tab} {...props} />;
    case 'web':
      return props.serverOrigin && <WebTab serverOrigin={props.serverOrigin} path={tab.params?.path || '/'} />;
    case 'preview':
      return <PreviewTab tab={tab} />;
    case 'wiki':
      return <WikiView node={tab.params?.node} nodeSource={sourceOf(tab.params)} at={tab.params?.at} />;
    case 'wiki-page':
      return <WikiPageView tabId={tab.id} docId={Number(tab.params?.docId)} source={sourceOf(tab.params)} />;
  }
}

/** Memoised, since all open tabs stay mounted. A screen renders only if something in its own tab changes. */
export const TabView = memo((props: TabViewProps) => {
  const isBuilt = useIsBuilt(props);
  const screen = isBuilt && <InSight value={props.active}>{screenOf(props)}</InSight>;
  return props.tab.kind === 'terminal' ? <TypeAhead sessionKey={props.tab.id}>{screen}</TypeAhead> : screen;
});
