import type { ReactNode } from 'react';
import { sourceOf } from '../../api/source.js';
import { lazyView } from '../../shared/tabs/lazy-view.js';
import { aboutKind, type Tab } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import { TypeAhead } from '../TypeAhead.js';

const LiveChanges = lazyView(async () => (await import('./LiveChanges.js')).LiveChanges);
const ProjectAgentActivity = lazyView(async () => (await import('./ProjectAgentActivity.js')).ProjectAgentActivity);
const ResumePane = lazyView(async () => (await import('./ResumePane.js')).ResumePane);
const TerminalInfo = lazyView(async () => (await import('./TerminalInfo.js')).TerminalInfo);
const TaskQuickView = lazyView(async () => (await import('./TaskQuickView.js')).TaskQuickView);
const TaskSummary = lazyView(async () => (await import('./TaskSummary.js')).TaskSummary);

/**
 * Shows what belongs to the active tab: a resumed session, the task that was chosen in a list, facts about the tab, or else what
 * agents are doing. Only its parts are loaded later: without a session's field, what the user types would run shortcuts.
 */
export function ContextPanel({ tab }: { tab: Tab }): ReactNode {
  const { kind, params } = tab;
  const task = useWorkbench(state => state.quickTask);
  const project = useWorkbench(state => state.project);
  const resumeTarget = useWorkbench(state => state.resumeTarget);
  if (resumeTarget && aboutKind(kind).resumes) {
    const { uuid, sessionKey } = resumeTarget;
    return (
      <TypeAhead key={uuid} sessionKey={sessionKey}>
        <ResumePane target={resumeTarget} />
      </TypeAhead>
    );
  }
  if (task && aboutKind(kind).showsTask)
    return <TaskQuickView key={`${task.source} ${task.id}`} taskId={task.id} source={task.source} />;
  if (kind === 'task' && params?.taskId) return <TaskSummary key={tab.id} taskId={params.taskId} source={sourceOf(params)} />;
  if (tab.kind === 'terminal') return <TerminalInfo key={tab.id} tab={tab} />;
  if (kind === 'home') return <LiveChanges />;
  if (project) return <ProjectAgentActivity project={project} />;
  return <p className="p-4 text-muted-foreground">Select a project to see agent activity.</p>;
}
