/*
 * Describes the terminal of a tab from the tab's own parameters: the tool, its working directory
 * and the git status of that folder. If the terminal belongs to a task whose source can be
 * determined, the agent actions for that task appear too.
 */
import { SquareTerminal } from 'lucide-react';
import { withVisibleControls } from '#contract/text.js';
import { useTools } from '../../api/tools.js';
import { PaneHeader } from '../../kit/view.js';
import type { Tab } from '../../stores/tabs.js';
import { sourceOfProject, useWorkbench } from '../../stores/workbench.js';
import { AgentActions } from './AgentActions.js';
import { FolderGitStatus } from './FolderGitStatus.js';

/** What runs in a terminal tab, where, and what it has done there. */
export function TerminalInfo({ tab: { title, params = {} } }: { tab: Tab<'terminal'> }) {
  const { toolId, cwd, taskId, projectKey } = params;
  const tools = useTools();
  // Agents and shells are searched as one list by id. Until the tools are loaded, or if the id is
  // not among them, the heading falls back to the tab's title.
  const tool = tools && [...tools.agents, ...tools.shells].find(({ id }) => id === toolId);
  const projectSource = useWorkbench(sourceOfProject(projectKey));
  // The source stored with the tab wins over that of its project.
  const source = params.source ?? projectSource;
  return (
    <div className="flat-sections">
      <PaneHeader icon={<SquareTerminal />} title={tool?.name ?? title} />
      <div className="p-3">
        <dl>
          <dt className="text-sm text-muted-foreground">Working directory</dt>
          <dd className="mt-1 font-mono text-sm [overflow-wrap:anywhere]">{cwd ? withVisibleControls(cwd) : 'Not set'}</dd>
        </dl>
        <p className="mt-3 text-sm text-muted-foreground">
          Live token usage and git stats appear here once this session is tracked as an agent session.
        </p>
      </div>
      {taskId !== undefined && source && <AgentActions key={source} taskId={taskId} source={source} />}
      <FolderGitStatus cwd={cwd} />
    </div>
  );
}
