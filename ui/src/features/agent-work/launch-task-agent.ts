// Starts an agent on a task, with a folder, a record on the server, a brief and a terminal.
import { agentHas } from '#contract/agent-tools.js';
import { createSpinoffs } from '../../api/agent-board.js';
import type { AgentProfile, Spinoff, ThreadSession } from '../../api/agent-board-records.js';
import { tellPage } from '../../api/page-events.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { TASK_AGENT_CHANGED_EVENT } from '../../shared/agents/task-agents.js';
import { copyToClipboard } from '../../shared/markup/copy.js';
import { openTaskTerminal } from '../../shared/tabs/open-terminal.js';
import type { Asked } from '../../shared/tabs/user-asks.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { agentDisplayName, taskAgentBrief, type DefectBrief, type MainSession } from './agent-brief.js';
import { CODE_PURPOSES, PURPOSE_TAB_LABELS, type AgentPurpose } from './purposes.js';
import { readForStart, type TaskRef } from './read-for-start.js';
import { AskFirst, agentWorkFolder, branchRuleIn } from './work-folder.js';

export const AGENT_UNAVAILABLE = 'This agent is not available: it is switched off, deleted or has no CLI.';

export interface ProfileStart {
  /** The result of `userAsks` if the user wants this start, or false if the agent starts by itself. */
  asked: Asked | false;
  purpose: AgentPurpose;
  /** Replaces the model of the profile. Empty for the tool's default. */
  model?: string;
  extra?: string;
  /** The session to continue, from the server's list. */
  from?: ThreadSession | undefined;
  /** The same session on this computer, if it ran here. */
  localFrom?: { cwd: string | null } | undefined;
  defects?: readonly DefectBrief[];
  autoApprove?: boolean;
  /** The branch is a colleague's, and the user does not know yet what it contains. */
  isUnread?: boolean;
  /** The agent starts only if this commit is checked out and no file has changed. */
  commit?: string;
  /**
   * Can prevent the start by failing. Called right before the start is recorded on the server, since finding the folder may have
   * taken seconds, and again with the record.
   */
  check?: ((task: TaskDetail, own?: Spinoff) => Promise<void>) | undefined;
  /** See `startUnlessCancelled`. */
  makeFinal?: () => boolean;
}

export interface AgentLaunchOptions extends ProfileStart {
  task: TaskRef;
  /** Chooses one of the profiles that can start now, for the task's present state. */
  choose: (profiles: readonly AgentProfile[], task: TaskDetail) => AgentProfile | undefined | Promise<AgentProfile | undefined>;
}

/** What was started. Without a profile, the agent has only a short prompt. */
export interface Started {
  task: TaskDetail;
  profile?: AgentProfile | undefined;
}

/** For `choose`, if the user has chosen a profile. */
export const profileWithId =
  (wanted: number) =>
  (profiles: readonly AgentProfile[]): AgentProfile | undefined =>
    profiles.find(({ id }) => id === wanted);

async function mainSessionOf({ uuid, cli, model, branch, user_name }: ThreadSession): Promise<MainSession> {
  const lastMessage = await window.qv.agentLastMessage(uuid).catch(() => null);
  return { cli, model, branch, user: user_name, lastMessage };
}

/** For a tool that accepts no prompt as it starts. The user has to paste it, and gets a copy only after starting the agent. */
async function offerBrief({ cli, name }: AgentProfile, brief: string, asked: boolean): Promise<void> {
  if (agentHas(cli ?? '', 'promptArg')) return;
  const copy = () => navigator.clipboard.writeText(brief).then(() => true);
  // The browser refuses if another program has the keyboard focus.
  const isCopied = asked && (await copy().catch(() => false));
  if (isCopied) toast.info(`${name} cannot take a starting prompt, so the brief was copied. Paste it into the agent.`);
  else {
    const action = { label: 'Copy', onClick: () => void copyToClipboard(brief, 'Brief') };
    toast.info(`${name} cannot take a starting prompt. Copy the brief and paste it into the agent.`, { action });
  }
}

/** Fails before a tab opens if there is no folder to work in, or if the server refuses the spin-off. */
export async function startProfile(task: TaskDetail, profile: AgentProfile, options: ProfileStart): Promise<void> {
  const { asked, purpose, from, localFrom, defects, autoApprove, commit } = options;
  const cli = profile.cli ?? '';
  const model = (options.model ?? profile.model ?? '').trim();
  const extra = options.extra?.trim() || null;

  const needsCode = CODE_PURPOSES.includes(purpose);
  const isUnread = !asked || options.isUnread === true;
  const folder = await agentWorkFolder(task, { known: localFrom?.cwd, needsCode, commit, isUnread });
  if (isUnread) {
    const reason = await window.qv.whyAskFirst(folder.path, asked ? undefined : cli);
    if (reason) throw new AskFirst(reason);
  }
  await options.check?.(task);
  if (options.makeFinal?.() === false) return;
  const spinoff = await createSpinoffs(task.uniq_id, {
    purpose,
    agent_profile_id: profile.id,
    cli,
    model: model || null,
    instructions: extra,
    from_session_id: from?.id ?? null,
  });
  await options.check?.(task, spinoff);
  const prompt = taskAgentBrief({
    purpose,
    task,
    mainSession: from && (await mainSessionOf(from)),
    agentInstructions: profile.instructions,
    extraInstructions: extra,
    branchRule: branchRuleIn(folder),
    defects,
    agentName: agentDisplayName(profile),
  });
  await offerBrief(profile, prompt, Boolean(asked));
  openTaskTerminal(task, {
    title: `${PURPOSE_TAB_LABELS[purpose]} #${task.case_no}`,
    toolId: cli,
    prompt,
    purpose,
    cwd: folder.path,
    spinoffRef: spinoff.uuid,
    asked,
    ...(model && { model }),
    ...(autoApprove && { autoApprove: 1, unseenRun: purpose }),
  });
  tellPage(TASK_AGENT_CHANGED_EVENT, task.uniq_id); // the task's AI work then shows the spin-off
}

/** Colleagues have written the other profiles, and anybody who hands on a task can choose one for it. */
const mayStartByItself = ({ id, is_builtin }: AgentProfile): boolean =>
  is_builtin || id === useHandoffSettings.getState().profileId;

export async function launchTaskAgent({
  task: ref,
  choose,
  ...options
}: AgentLaunchOptions): Promise<Started & { profile: AgentProfile }> {
  const { task, profiles } = await readForStart(ref);
  const profile = await choose(options.asked ? profiles : profiles.filter(mayStartByItself), task);
  if (!profile) throw new Error(AGENT_UNAVAILABLE);
  await startProfile(task, profile, options);
  return { task, profile };
}
