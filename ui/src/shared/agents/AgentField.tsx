import { useEffect } from 'react';
import { RotateCw } from 'lucide-react';
import { fetchTaskAgent } from '../../api/agent-board.js';
import { useAnswerInSight } from '../../api/answer.js';
import { onPageEvent } from '../../api/page-events.js';
import type { Source } from '../../api/source.js';
import { IconButton } from '../../kit/icon-button.js';
import { agentOption, loadActiveProfiles } from './agent-profiles.js';
import { InlineSelectField } from '../fields/InlineSelectField.js';
import { TASK_AGENT_CHANGED_EVENT, TASK_AGENT_NO_RIGHTS_MESSAGE, assignTaskAgent, useCanEditTaskAgent } from './task-agents.js';

export interface AgentFieldProps {
  taskId: number;
  taskUniqId: string;
  source: Source;
}

/** The agent that is to work on a task, or none. */
export function AgentField({ taskId, taskUniqId, source }: AgentFieldProps) {
  const load = () => Promise.all([loadActiveProfiles(), fetchTaskAgent(taskUniqId)]);
  const { value, error, reload } = useAnswerInSight(load, [taskUniqId], { keptAs: 'agent of a task', isBusy: () => false });
  const mayEdit = useCanEditTaskAgent(taskId, source);
  useEffect(
    () => onPageEvent(TASK_AGENT_CHANGED_EVENT, changed => (!changed || changed === taskUniqId) && reload()),
    [taskUniqId, reload],
  );

  if (error && !value)
    return (
      <span title={error} className="px-2 leading-7 text-muted-foreground">
        Unavailable
      </span>
    );
  const [profiles, agent] = value ?? [[], null];
  const none = value && 'No agent'; // the task may have an agent until the server has answered
  const save = (id: string | null) => assignTaskAgent({ id: taskId, uniq_id: taskUniqId }, id === null ? null : Number(id));
  return (
    <span className="field-width flex min-w-0 items-center gap-1">
      <InlineSelectField
        ariaLabel="Agent"
        value={agent && String(agent.id)}
        options={profiles.map(agentOption)}
        onSave={save}
        clearLabel={none}
        placeholder={none ?? ''}
        disabled={!value || !mayEdit}
        disabledReason={mayEdit ? undefined : TASK_AGENT_NO_RIGHTS_MESSAGE}
      />
      {error && (
        <IconButton
          size="sm"
          label={`Could not refresh the agent: ${error.replace(/\.$/, '')}. Click to retry.`}
          aria-label="Retry loading agent"
          icon={<RotateCw />}
          onClick={reload}
        />
      )}
    </span>
  );
}
