import type { ReactNode } from 'react';
import { ArrowRight } from 'lucide-react';
import { fetchBoard } from '../../../api/agent-board.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { isOfTask } from '../../../api/known-changes.js';
import { isV4, type Source } from '../../../api/source.js';
import { useTools } from '../../../api/tools.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { InlineError } from '../../../kit/inline-error.js';
import { List, ListRow } from '../../../kit/list.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { StatTile } from '../../../kit/stats.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { formatDueDate } from '../../../shared/format/dates.js';
import { useToday } from '../../../shared/format/use-today.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { dueTasksOf, loadDueTasks, type DueKind } from './due-tasks.js';

const MAX_TOTALS = 6;
const NO_TASKS = { overdue: 'Nothing overdue.', upcoming: 'Nothing coming up.' };

const Note = ({ children }: { children: ReactNode }) => (
  <p className="h-full content-center p-4 text-center text-pretty text-muted-foreground">{children}</p>
);

const useDueTasks = (source: Source) =>
  useAnswerInSight(() => loadDueTasks(source), [source], {
    isAbout: (change, shown = []) => shown.some(task => isOfTask(change, task)),
  });

/** Many users have no account on v4, so only a failure of the desktop server is shown. */
export function DueTasksWidget({ kind }: { kind: DueKind }) {
  const today = useToday();
  const { value, error, loading, reload } = useDueTasks('qd');
  const v4 = useDueTasks('v4');
  const tasks = dueTasksOf([...(value ?? []), ...(v4.value ?? [])], kind, today);
  const failure = error && <InlineError message={error} onRetry={reload} retrying={loading} className="m-3" />;
  if (failure && !value) return failure;
  if (!value || (tasks.length === 0 && v4.loading))
    return (
      <div aria-busy className="grid gap-4 p-4 pt-2">
        <Skeleton className="h-4 w-4/5" />
        <Skeleton className="h-4 w-3/5" />
        <Skeleton className="h-4 w-2/3" />
      </div>
    );
  if (tasks.length === 0) return failure || <Note>{NO_TASKS[kind]}</Note>;
  return (
    <>
      {failure}
      <List>
        {tasks.map(({ id, case_no, title, due_date, source }) => (
          <ListRow
            key={`${source} ${id}`}
            mark={<span className="min-w-7 font-mono text-sm">#{case_no ?? id}</span>}
            title={title}
            time={due_date && <Badge tone={kind === 'overdue' ? 'danger' : 'muted'}>{formatDueDate(due_date)}</Badge>}
            onOpen={() => openTaskTab({ id, title }, source)}
            className="pl-4"
          />
        ))}
      </List>
    </>
  );
}

export function QuickLaunchWidget() {
  const openTab = useWorkbench(state => state.openTab);
  const tools = useTools();
  if (!tools) return <Skeleton className="m-4 h-20" />;
  const installed = [...tools.agents, ...tools.shells].filter(tool => tool.installed);
  if (installed.length === 0) return <Note>No shells or agents detected.</Note>;
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(132px,1fr))] gap-2 p-4">
      {installed.map(({ id, name }) => (
        <Button
          key={id}
          size="lg"
          icon={<AgentIcon id={id} />}
          onClick={() => openTab({ kind: 'terminal', title: name, params: { toolId: id } })}
          className="justify-start!"
        >
          {name}
        </Button>
      ))}
    </div>
  );
}

async function loadTotals(projectId: string) {
  const { totals } = await fetchBoard(projectId, 14, 'mine');
  return Object.entries(totals)
    .flatMap(([key, value]) => (typeof value === 'number' ? { key, value } : []))
    .slice(0, MAX_TOTALS);
}

export function AgentActivityWidget() {
  const openTab = useWorkbench(state => state.openTab);
  const project = useWorkbench(state => state.project);
  const ask = project && !isV4(project) ? () => loadTotals(project.uniqId) : null;
  const { value: totals, error, loading, reload } = useAnswerInSight(ask, [project?.uniqId]);
  if (!project) return <Note>Select a project to see its agent activity.</Note>;
  if (isV4(project)) return <Note>Agent activity for v4 projects arrives with the Agent Board link to v4.</Note>;
  const failure = error && (
    <InlineError message={`Agent Board unavailable: ${error}`} onRetry={reload} retrying={loading} className="m-3" />
  );
  if (!totals) return failure || <Skeleton className="m-4 h-20" />;
  return (
    <>
      {failure}
      <dl className="grid grid-cols-2 *:pl-4 *:even:border-r-0">
        {totals.map(({ key, value }) => (
          <StatTile
            key={key}
            label={<span className="capitalize">{key.replaceAll('_', ' ').replace('usd', 'USD')}</span>}
            value={value.toLocaleString(undefined, { maximumFractionDigits: 2 })}
          />
        ))}
      </dl>
      <Button kind="quiet" trailing={<ArrowRight />} onClick={() => openTab({ kind: 'agents' })} className="m-1.5">
        Open Agent Board
      </Button>
    </>
  );
}
