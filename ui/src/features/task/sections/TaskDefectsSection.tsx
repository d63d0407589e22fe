import { useState, type ReactNode } from 'react';
import { Bug, FlaskConical, Wrench } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { AgentProfile } from '../../../api/agent-board-records.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { anyOf } from '../../../api/known-changes.js';
import { isV4 } from '../../../api/source.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { useTools } from '../../../api/tools.js';
import { Button } from '../../../kit/button.js';
import { InlineError } from '../../../kit/inline-error.js';
import { SectionCard } from '../../../kit/section-card.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { DisabledReason } from '../../../kit/tooltip.js';
import { useAgentProfiles, QA_KIND } from '../../../shared/agents/agent-profiles.js';
import { launchTaskAgent, profileWithId, startUnlessCancelled, taskStartKey, useIsStarting } from '../../agent-work/index.js';
import { userAsks } from '../../../shared/tabs/user-asks.js';
import { TASK_AGENT_NO_RIGHTS_MESSAGE, useCanEditTaskAgent } from '../../../shared/agents/task-agents.js';
import { AgentChooserDialog } from './AgentChooserDialog.js';
import { DefectRow } from './DefectRow.js';
import { DEFECTS_POLL_MS, buildDefectBriefs, fetchWorkitemDefects, isOpenDefect, type Defect } from './defects.js';
import { RefreshButton } from '../../../kit/refresh-button.js';

const isQa = (profile: AgentProfile) => profile.kind === QA_KIND;

/** The agent profiles whose tool is installed on this machine. */
function useUsableProfiles(): AgentProfile[] {
  const installed = useTools()?.agents.filter(agent => agent.installed) ?? [];
  return useAgentProfiles().filter(({ cli }) => installed.some(agent => agent.id === cli));
}

function AgentActions({ task, open }: { task: TaskDetail; open: readonly Defect[] }) {
  const profiles = useUsableProfiles();
  const allowed = useCanEditTaskAgent(task.id, task.source);
  const [dialog, setDialog] = useState<'qa' | 'fix' | null>(null);
  const close = () => setDialog(null);
  const startKey = taskStartKey(task);
  const isStarting = useIsStarting(startKey);
  const developers = profiles.filter(profile => !isQa(profile));

  const action = (label: string, icon: ReactNode, opens: 'qa' | 'fix') => {
    const button = (
      <Button
        size="sm"
        icon={icon}
        busy={isStarting}
        disabled={!allowed || profiles.length === 0}
        onClick={() => setDialog(opens)}
      >
        {label}
      </Button>
    );
    if (allowed) return button;
    return (
      <DisabledReason reason={TASK_AGENT_NO_RIGHTS_MESSAGE} name={label}>
        {button}
      </DisabledReason>
    );
  };

  return (
    <div className="mt-2 flex flex-wrap gap-2">
      {action('Run QA', <FlaskConical />, 'qa')}
      {open.length > 0 && action('Fix with agent', <Wrench />, 'fix')}
      <AgentChooserDialog
        open={dialog === 'qa'}
        onOpenChange={close}
        title="Run QA on this task"
        description="Starts the QA agent on the task's branch with the QA checklist. It files defects here and posts a summary on the task."
        profiles={profiles}
        defaultId={profiles.find(isQa)?.id}
        startKey={startKey}
        onStart={({ id }) =>
          startUnlessCancelled(startKey, makeFinal =>
            launchTaskAgent({ task, choose: profileWithId(id), purpose: 'qa', asked: userAsks(), makeFinal }),
          )
        }
      />
      <AgentChooserDialog
        open={dialog === 'fix'}
        onOpenChange={close}
        title={`Fix ${counted(open.length, 'defect')} with an agent`}
        description="Starts a developer agent on the task's branch with the open defects. It fixes them, pushes, updates the pull request and marks them Fixed."
        profiles={profiles}
        defaultId={(developers.find(({ cli }) => cli === 'claude') ?? developers[0])?.id}
        startKey={startKey}
        onStart={({ id }) =>
          startUnlessCancelled(startKey, async makeFinal => {
            const asked = userAsks();
            const defects = await buildDefectBriefs(open, task.source);
            await launchTaskAgent({ task, choose: profileWithId(id), purpose: 'fix', defects, asked, makeFinal });
          })
        }
      />
    </div>
  );
}

/** A task's defects, and agents that look for more or fix them. */
export function TaskDefectsSection({ task, compact = false }: { task: TaskDetail; compact?: boolean }) {
  const { source } = task;
  const { value, error, loading, reload } = useAnswerInSight(() => fetchWorkitemDefects(task.id, source), [task.id, source], {
    every: DEFECTS_POLL_MS,
    isAbout: anyOf('defect', source),
    keptAs: 'defects',
  });
  const defects = value?.toSorted((a, b) => b.id - a.id);
  const open = defects?.filter(isOpenDefect) ?? [];
  return (
    <SectionCard
      title="Defects"
      icon={<Bug />}
      actions={
        <>
          {defects && (
            <span className="text-sm text-muted-foreground">
              {open.length} open / {defects.length}
            </span>
          )}
          <RefreshButton name="Refresh defects" loading={loading} onRefresh={reload} />
        </>
      }
    >
      {error && <InlineError message={`Defects unavailable: ${error}`} onRetry={reload} retrying={loading} className="mb-1" />}
      {!defects && !error && <Skeleton className="h-5 w-2/3" />}
      {defects?.length === 0 && <p className="text-muted-foreground">No defects filed against this task.</p>}
      {defects && defects.length > 0 && (
        <ul className="-mx-1">
          {defects.map(defect => (
            <DefectRow key={defect.id} defect={defect} source={source} compact={compact} />
          ))}
        </ul>
      )}
      {isV4(task) ? (
        <p className="mt-2 text-sm text-muted-foreground">
          QA and fix agents for v4 tasks arrive with the Agent Board link to v4.
        </p>
      ) : (
        <AgentActions key={task.id} task={task} open={open} />
      )}
    </SectionCard>
  );
}
