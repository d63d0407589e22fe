// Starting an agent on work that was handed to the user.
import type { HandoffState } from '#contract/handoff-text.js';
import { fetchTaskAgent, fetchTaskQaAgents } from '../../api/agent-board.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { handoffPageTask, handoffSenderLabel } from '../../api/handoffs.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { QA_KIND } from '../../shared/agents/agent-profiles.js';
import { useInbox, type InboxEvent, type MergedPullRequest } from '../../stores/inbox.js';
import { launchTaskAgent, startOnce, type AgentPurpose } from '../agent-work/index.js';
import { useHandoffSettings } from './handoff-settings.js';

/** Every other state means work. */
const HANDOFF_PURPOSES: Partial<Record<HandoffState, AgentPurpose>> = { ready_for_qa: 'qa', needs_review: 'review' };

/** The agent that the settings name, else the task's own for the purpose, else the first that fits. */
async function handoffAgentProfile(
  usable: readonly AgentProfile[],
  task: TaskDetail,
  purpose: AgentPurpose,
): Promise<AgentProfile> {
  const byId = (wanted: number | null | undefined) => usable.find(({ id }) => id === wanted);
  const preferred = byId(useHandoffSettings.getState().profileId);
  if (preferred) return preferred;

  const isQa = purpose === 'qa';
  const asked = isQa ? fetchTaskQaAgents([task.id]).then(agents => agents[task.id]) : fetchTaskAgent(task.uniq_id);
  const own = await asked.catch(() => null);
  const profile = byId(own?.id) ?? usable.find(({ kind }) => (kind === QA_KIND) === isQa);
  if (!profile) throw new Error('No active agent profile with a CLI. Add one in Settings > Agents.');
  return profile;
}

function deployRequest({ number, base, url }: MergedPullRequest): string {
  const merged = `Pull request #${number}${base && ` into ${base}`} is merged${url ? `: ${url}` : '.'}`;
  return `${merged}\n${useHandoffSettings.getState().deployInstructions}`;
}

/** Resolves to the name of the agent's profile. */
async function startAgentFromHandoff(record: NonNullable<InboxEvent['handoff']>, inBackground: boolean): Promise<string> {
  const { merged } = record;
  // The poll that found the handoff may have failed to read its page.
  const taskId = record.taskId ?? (await handoffPageTask(record.pageId, record.source));
  if (!taskId) throw new Error('This handoff page is not linked to a task.');
  if (isV4(record)) throw new Error('Agents for v4 tasks start from the inbox row: Start agent on task.');

  const purpose = merged ? 'custom' : (HANDOFF_PURPOSES[record.state ?? 'done'] ?? 'work');
  const lines = [
    `${handoffSenderLabel(record)} handed this task to you (${record.stateLabel}). Next step: ${record.nextStep}`,
    `Read the full handoff first with list_task_handoffs (task id ${taskId}): what was done, the branch, the pull request and open questions.`,
    merged && deployRequest(merged),
    'When your part is done, hand the task on with create_handoff: the state, who is next, what you did and the next step.',
  ];
  const extra = lines.filter(Boolean).join('\n');
  const { profile } = await launchTaskAgent({
    task: { id: taskId, source: record.source },
    choose: (profiles, task) => handoffAgentProfile(profiles, task, purpose),
    purpose,
    extra,
    inBackground,
  });
  return profile.name;
}

/**
 * Tells in a toast how it went. `inBackground` is for a start that the user did not ask for.
 * Does nothing for a row without a handoff, or while its start is under way.
 */
export async function startAgentFromInboxItem({ id, handoff }: InboxEvent, inBackground = false): Promise<void> {
  if (!handoff) return;
  await startOnce(id, async () => {
    try {
      toast.success(`${await startAgentFromHandoff(handoff, inBackground)} started on ${handoff.taskKey}`);
      toast.dismiss(id); // the offer to start, which would now start a second agent
      useInbox.getState().markRead(id); // only now: after a start that failed or was cut off, the work still waits
    } catch (e) {
      toast.error(sentenceOf(e));
    }
  });
}
