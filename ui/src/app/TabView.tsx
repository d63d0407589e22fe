// The screen of each kind of tab, and what it gets from the tab's params. Each loads when the first tab of its kind opens.
import { memo, useCallback, useState, type ReactNode } from 'react';
import { HomeView } from '../features/home/HomeView.js';
import { lazyView } from '../shared/lazy-view.js';
import type { Tab, TabKind } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';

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
const PreviewTab = lazyView(async () => (await import('../features/preview/PreviewTab.js')).PreviewTab);
const WikiView = lazyView(async () => (await import('../features/wiki/WikiView.js')).WikiView);
const WikiPageView = lazyView(async () => (await import('../features/wiki/WikiPageView.js')).WikiPageView);

export interface TabViewProps {
  tab: Tab;
  /** In sight. */
  active: boolean;
  /** Empty until it is known. */
  serverOrigin: string;
}

// Params come back from storage, so a number may have become a text and the other way round.
const textOf = (value: unknown) => (value ? String(value) : undefined);
const numberOf = (value: unknown) => (value ? Number(value) : undefined);
const v4Of = (value: unknown) => (value === 'v4' ? value : undefined);

/** A restored terminal starts nothing before it is seen; one that was opened in the background starts at once. */
function TerminalTab({ tab: { id, params = {} }, active }: TabViewProps) {
  const [mounted, setMounted] = useState(active || params['startHidden'] === 1);
  if (active && !mounted) setMounted(true);
  if (!mounted) return null;
  return (
    <TerminalView
      tabId={id}
      toolId={textOf(params['toolId']) ?? 'powershell'}
      cwd={textOf(params['cwd'])}
      prompt={textOf(params['prompt'])}
      session={textOf(params['session'])}
      projectKey={textOf(params['projectKey'])}
      taskId={numberOf(params['taskId'])}
      taskUniqId={textOf(params['taskUniqId'])}
      model={textOf(params['model'])}
      account={textOf(params['account'])}
      spinoffRef={textOf(params['spinoffRef'])}
      autoApprove={params['autoApprove'] === 1}
      active={active}
    />
  );
}

function SettingsTab({ tab: { id, params } }: TabViewProps) {
  const updateTabParams = useWorkbench(state => state.updateTabParams);
  return <SettingsView section={textOf(params?.['section'])} onSection={section => updateTabParams(id, { section })} />;
}

function TaskTab({ tab: { id, title, params } }: TabViewProps) {
  const renameTab = useWorkbench(state => state.renameTab);
  // Whoever opened the tab may have put the task's key before its name.
  const nameTab = useCallback((name: string) => void (title.endsWith(name) || renameTab(id, name)), [id, title, renameTab]);
  return <TaskDetailView taskId={Number(params?.['taskId'])} source={v4Of(params?.['source'])} onTitle={nameTab} />;
}

const views: Record<TabKind, (props: TabViewProps) => ReactNode> = {
  home: () => <HomeView />,
  inbox: () => <InboxView />,
  automations: () => <AutomationsView />,
  repos: ({ active }) => <RepoSyncView active={active} />,
  mywork: () => <MyWorkView />,
  todos: () => <TodosView />,
  tasks: () => <TasksView />,
  board: () => <BoardView />,
  agents: () => <AgentBoardView />,
  threads: () => <ThreadsView />,
  task: props => <TaskTab {...props} />,
  terminal: props => <TerminalTab {...props} />,
  settings: props => <SettingsTab {...props} />,
  web: ({ tab: { params }, serverOrigin }) =>
    serverOrigin && <WebTab serverOrigin={serverOrigin} path={textOf(params?.['path']) ?? '/'} />,
  preview: ({ tab }) => <PreviewTab tab={tab} />,
  wiki: ({ tab: { params } }) => (
    <WikiView node={textOf(params?.['node'])} nodeSource={v4Of(params?.['source'])} at={numberOf(params?.['at'])} />
  ),
  'wiki-page': ({ tab: { id, params } }) => (
    <WikiPageView tabId={id} docId={Number(params?.['docId'])} source={v4Of(params?.['source']) ?? 'qd'} />
  ),
};

/** Every open tab has one all the time, so it renders only when something of its own tab changes. */
export const TabView = memo((props: TabViewProps) =>
  // A restored tab may be of a kind that this version does not know.
  Object.hasOwn(views, props.tab.kind) ? views[props.tab.kind](props) : null,
);
