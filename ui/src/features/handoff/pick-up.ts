// Starts an agent on work that was handed to the user.
import type { HandoffRecord, HandoffState } from '#contract/handoff-text.js';
import { promptData, promptName } from '#contract/prompt-data.js';
import { fetchTaskAgent, fetchTaskQaAgents, fetchTaskThread } from '../../api/agent-board.js';
import type { AgentProfile, Spinoff, ThreadSession } from '../../api/agent-board-records.js';
import { handoffPageTask, handoffSenderLabel, openHandoff } from '../../api/handoffs.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';
import { QA_KIND } from '../../shared/agents/agent-profiles.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { userAsks, type Asked } from '../../shared/tabs/user-asks.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { useInbox, type InboxEvent, type MergedPullRequest } from '../../stores/inbox.js';
import { AskFirst, isStarting, launchTaskAgent, startOnce, taskStartKey, type AgentPurpose } from '../agent-work/index.js';

/** How long the offer to start an agent is shown. */
export const PICKUP_TOAST_MS = 30_000;

/** The purpose for all other states is "work". */
const HANDOFF_PURPOSES: Partial<Record<HandoffState, AgentPurpose>> = { ready_for_qa: 'qa', needs_review: 'review' };

/** The agent from the settings, else the task's own for this purpose, else the first suitable one. */
async function handoffAgentProfile(
  usable: readonly AgentProfile[],
  task: TaskDetail,
  purpose: AgentPurpose,
  isAsked: boolean,
): Promise<AgentProfile> {
  const preferred = usable.find(({ id }) => id === useHandoffSettings.getState().profileId);
  if (preferred) return preferred;

  const isQa = purpose === 'qa';
  const fitting = usable.filter(({ kind }) => (kind === QA_KIND) === isQa);
  const askForOwn = isQa ? fetchTaskQaAgents([task.id]).then(agents => agents[task.id]) : fetchTaskAgent(task.uniq_id);
  const assigned = await askForOwn.catch(() => null);
  const profile = fitting.find(({ id }) => id === assigned?.id) ?? fitting[0];
  if (profile) return profile;
  if (isAsked) throw new Error('No active agent profile with a CLI. Add one in Settings > Agents.');
  throw new Error('No agent may pick this up by itself. Choose one in Settings > Agents.');
}

function deployRequest({ number, base, url }: MergedPullRequest): string {
  const merged = `Pull request #${number}${base && ` into ${promptName(base)}`} is merged${url ? `: ${promptName(url)}` : '.'}`;
  const onlyMerged = "Deploy only what is merged, and no later commits that the task's branch may have.";
  return `${merged}\n${onlyMerged}\n${useHandoffSettings.getState().deployInstructions}`;
}

/** Whether this computer starts a QA agent on each new commit of the task's pull request by itself. */
async function isInAutomaticQa(taskId: number): Promise<boolean> {
  const { enabled } = await window.qv.qa.status();
  return enabled && (await fetchTaskQaAgents([taskId]))[taskId]?.assigned === true;
}

/** The work no longer needs an agent. This is not a failure. */
class NoLongerWaits extends Error {}

async function openOrThrow(told: HandoffRecord) {
  const open = await openHandoff(told);
  if (!open) throw new NoLongerWaits(`This handoff is no longer open: ${told.taskKey} is done, or was handed on since.`);
  return open;
}

/**
 * All computers of a user learn of a handoff, and each may be set to start an agent. Only the start that the server has recorded
 * first continues. None does if the handoff has been withdrawn meanwhile.
 */
const onlyFirstStart = (told: HandoffRecord, handedOnAt: number) => async (task: TaskDetail, own?: Spinoff) => {
  await openOrThrow(told);
  const { sessions, spinoffs } = await fetchTaskThread(task.uniq_id);
  const before = spinoffs.filter(({ id }) => !own || id < own.id);
  if (before.some(({ created }) => (parseServerTime(created) ?? 0) > handedOnAt))
    throw new NoLongerWaits(`Another agent has already started on ${told.taskKey}.`);
  const asking = (await window.qv.agentSessions()).sessions.filter(({ asks }) => asks);
  const isAtWork = ({ uuid, status }: ThreadSession) => status === 'working' || asking.some(session => session.uuid === uuid);
  // The sender's agent does not count, since it may still be writing its last message.
  if (sessions.some(session => isAtWork(session) && session.user_name !== told.from))
    throw new AskFirst(`Another agent is at work on ${told.taskKey}.`);
};

interface PickUp {
  /** The user has not asked for this start. */
  inBackground?: boolean;
  /** The user knows what speaks against this start, and wants it nevertheless. */
  isSure?: boolean;
}

/** Resolves to the name of the agent's profile. */
async function startAgentFromHandoff(event: InboxEvent, asked: Asked | false, isSure: boolean): Promise<string> {
  const { merged, ...told } = event.handoff!;
  if (isV4(told)) throw new Error('Agents for v4 tasks start from the inbox row: Start agent on task.');
  // The handoff often asks only for a merge, so it may be done before the deploy agent starts.
  const { record, pageModified } = merged ? { record: told, pageModified: null } : await openOrThrow(told);
  // The poll that found the handoff may have failed to read its page.
  const taskId = told.taskId ?? (await handoffPageTask(record.pageId, record.source));
  if (!taskId) throw new Error('This handoff page is not linked to a task.');

  const purpose = merged ? 'custom' : (HANDOFF_PURPOSES[record.state ?? 'done'] ?? 'work');
  // A label that the app does not know was written by another person.
  const stateLabel = record.state ? record.stateLabel : promptData(record.stateLabel);
  const lines = [
    `${promptData(handoffSenderLabel(record))} handed this task to you (${stateLabel}). Next step: ${promptData(record.nextStep)}`,
    `Read the full handoff first with list_task_handoffs (task id ${taskId}): what was done, the branch, the pull request and open questions.`,
    merged && deployRequest(merged),
    'When your part is done, hand the task on with create_handoff: the state, who is next, what you did and the next step.',
  ];
  const extra = lines.filter(Boolean).join('\n');
  const checkFirstStart = onlyFirstStart(record, parseServerTime(pageModified) ?? 0);
  const { profile } = await launchTaskAgent({
    task: { id: taskId, source: record.source },
    choose: (profiles, task) => handoffAgentProfile(profiles, task, purpose, Boolean(asked)),
    purpose,
    extra,
    asked,
    isUnread: !isSure,
    async check(task, own) {
      if (!isSure && purpose === 'qa' && (await isInAutomaticQa(taskId)))
        throw new AskFirst('Automatic QA tests each new commit of its pull request on this computer.');
      if (!asked) await checkFirstStart(task, own);
    },
  });
  return profile.name;
}

/** The key of the other starts on the row's task. They exclude each other. */
export const taskStartKeyOf = ({ task }: InboxEvent): string | undefined =>
  task && taskStartKey({ id: task.taskId, source: task.source });

/** The button of a notice that offers to start the handoff's agent. */
export const startAction = (event: InboxEvent, pickUp?: PickUp) => ({
  label: event.handoff?.merged ? 'Start deploy agent' : 'Start agent',
  onClick(click: Pick<Event, 'preventDefault'>) {
    // This start would be ignored, so the notice stays for another click.
    if (isStarting(event.id, taskStartKeyOf(event))) click.preventDefault();
    else void startAgentFromInboxItem(event, pickUp);
  },
});

/**
 * Shows in a message that the start is under way, and its result. Does nothing for a row without a handoff, or during its own
 * start or another one on its task.
 */
export async function startAgentFromInboxItem(event: InboxEvent, { inBackground, isSure = false }: PickUp = {}): Promise<void> {
  const { id, handoff } = event;
  if (!handoff) return;
  const asked = !inBackground && userAsks();
  const question = `${id}-question`;
  const start = async () => {
    const told = toast.loading(`Starting an agent on ${handoff.taskKey}...`);
    try {
      const name = await startAgentFromHandoff(event, asked, isSure);
      toast.success(`${name} started on ${handoff.taskKey}`, { id: told });
    } catch (e) {
      if (e instanceof AskFirst) {
        const action = startAction(event, { isSure: true });
        const stay = inBackground ? UNTIL_DISMISSED : { duration: PICKUP_TOAST_MS };
        toast.dismiss(told);
        return void toast.warning(event.title, { id: question, description: e.message, action, ...stay });
      }
      if (!(e instanceof NoLongerWaits)) {
        const untilSeen = inBackground && { description: event.title, ...UNTIL_DISMISSED };
        return void toast.error(sentenceOf(e), { id: told, ...untilSeen });
      }
      toast.info(e.message, { id: told });
    }
    for (const offer of [id, question]) toast.dismiss(offer); // accepting the offer now would start a second agent
    useInbox.getState().markRead(id); // only now, since the work still waits after a start that failed or was interrupted
  };
  await startOnce(id, start, taskStartKeyOf(event));
}
