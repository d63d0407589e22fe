/*
 * Lets the user start another agent on a task, with a purpose, a profile, a model, a session to
 * hand off from and additional input. The form is a draft kept under a key for the task, while the
 * chosen session is plain local state. The agent and model shown are derived on every render from
 * the draft, the loaded profiles and the installed tools, and one check both words the footer
 * message and disables Start. Start sends the draft through the launch, and the dialog closes only
 * if that sending succeeds.
 */
import { useState } from 'react';
import type { SessionSummary } from '#contract/agents.js';
import { isolated } from '#contract/text.js';
import type { AgentProfile, AgentProfileLimits, ThreadSession } from '../../api/agent-board-records.js';
import type { Answer } from '../../api/answer.js';
import { useTools } from '../../api/tools.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { Button } from '../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../kit/dialog.js';
import { Field } from '../../kit/field.js';
import { Select } from '../../kit/select.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { agentOption } from '../../shared/agents/agent-profiles.js';
import { modelLabel } from '../../shared/agents/models.js';
import { UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { formatMoment } from '../../shared/format/format-time.js';
import { agentSourceName } from '../../shared/format/labels.js';
import { userAsks } from '../../shared/tabs/user-asks.js';
import { launchTaskAgent, profileWithId } from './launch-task-agent.js';
import type { AgentPurpose } from './purposes.js';
import { cancelStart, startUnlessCancelled, taskStartKey, useIsStarting } from './start-once.js';

/**
 * The purpose 'work' also exists, but it is not offered here, because a spin-off runs beside the
 * main session.
 */
const PURPOSES = [
  { value: 'qa', label: 'QA' },
  { value: 'review', label: 'Review' },
  { value: 'fix', label: 'Fix' },
  { value: 'custom', label: 'Custom' },
];
/**
 * No numeric id turns into this value, so the lookup in `start` finds no session and the agent
 * gets only the task.
 */
const NO_SESSION = { value: 'none', label: 'No session, start from the task only' };

interface SpinoffForm {
  purpose: AgentPurpose;
  /** Null until the user chooses. Until then, the agent and its model follow the profiles and tools, which may still be loading. */
  profileId: string | null;
  /**
   * Null follows the profile's model. An empty string is a choice of its own: the user has cleared
   * the field, and the profile's model must not come back.
   */
  model: string | null;
  extra: string;
}

interface SpinoffDialogProps {
  task: TaskDetail;
  sessions: readonly ThreadSession[];
  /**
   * Keyed by the session's uuid, not by its numeric id.
   */
  localSessions: ReadonlyMap<string, SessionSummary>;
  fromSessionId: number | undefined;
  profiles: Answer<{ profiles: AgentProfile[]; limits: AgentProfileLimits }>;
  onClose: () => void;
}

/**
 * The value is the id as text, the form in which `start` looks it up again. A null model or an
 * unreadable time drops out of the label together with its punctuation.
 */
function sessionOption({ id, cli, model, user_name, started_at }: ThreadSession) {
  const at = parseServerTime(started_at);
  const tool = `${agentSourceName(cli)}${model ? ` (${modelLabel(model)})` : ''}`;
  return { value: String(id), label: `${tool} by ${isolated(user_name)}${at ? `, ${formatMoment(at)}` : ''}` };
}

/** Mount it to open it. */
export function SpinoffDialog({ task, sessions, localSessions, fromSessionId, profiles, onClose }: SpinoffDialogProps) {
  const tools = useTools();
  // Until the tools are known, every profile counts as installed, so none is disabled too early.
  // After that, a tool that is not in the list counts as not installed.
  const isInstalled = ({ cli }: AgentProfile) => tools?.agents.some(tool => tool.id === cli && tool.installed) ?? true;
  const usable = profiles.value?.profiles.filter(({ is_active, cli }) => is_active && cli) ?? [];
  const { model_max: modelMax = 100, instructions_max: extraMax = 4000 } = profiles.value?.limits ?? {};

  // The source belongs to the key, so that tasks with the same id on two servers do not share a
  // draft.
  const draftKey = `spin-off task ${task.source} ${task.id}`;
  const isStarting = useIsStarting(taskStartKey(task));
  const { value, setValue, send, discard, isUnsure } = useSentDraft<SpinoffForm>(draftKey, {
    purpose: 'qa',
    profileId: null,
    model: null,
    extra: '',
  });
  const { purpose, extra } = value;
  const [fromId, setFromId] = useState(String(fromSessionId ?? NO_SESSION.value));
  const change = (fields: Partial<SpinoffForm>) => setValue(now => ({ ...now, ...fields }));
  // The user's choice wins while it is still usable, then the first installed profile. The last
  // fallback picks one that is not installed, so that `problem` can name it instead of asking for
  // a choice.
  const profile = usable.find(({ id }) => String(id) === value.profileId) ?? usable.find(isInstalled) ?? usable[0];
  const model = value.model ?? profile?.model ?? '';

  // The first problem found wins, and the profile has to be checked first because the later checks
  // read it. A text of exactly the maximum length passes: with a limit of 4000, the 4001st
  // character blocks Start.
  function problem(): string | undefined {
    if (!profile) return profiles.error ? `Could not load the agents: ${profiles.error}` : 'Choose an agent.';
    if (!isInstalled(profile)) return `${profile.name} is not installed on this computer.`;
    if (model.length > modelMax) return `Model must be at most ${modelMax} characters.`;
    return extra.length > extraMax ? `Additional input must be at most ${extraMax} characters.` : undefined;
  }

  async function start(): Promise<void> {
    const from = sessions.find(({ id }) => String(id) === fromId);
    const localFrom = from && localSessions.get(from.uuid);
    // The profile is there, because Start is disabled as long as `problem` returns a text, and it
    // returns one without a profile.
    const choose = profileWithId(profile!.id);
    const options = { task, choose, purpose, model, extra, from, localFrom, asked: userAsks() };
    await startUnlessCancelled(taskStartKey(task), makeFinal => launchTaskAgent({ ...options, makeFinal }));
  }
  async function submit(): Promise<void> {
    // After a failed or unconfirmed sending the dialog stays open, so the user keeps the input and
    // can see the note about it.
    if (await send(start)) onClose();
  }
  function cancel(): void {
    // Only the Cancel button takes back a running start and drops the draft. Closing through
    // onOpenChange does neither, it just calls onClose.
    cancelStart(taskStartKey(task));
    discard();
  }

  const agents = usable.map(one =>
    isInstalled(one)
      ? agentOption(one)
      : { ...agentOption({ ...one, name: `${isolated(one.name)} (not installed)` }), disabled: true },
  );
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="[--width:540px]"
        title="Spin off an agent"
        description={`Starts a separate agent on #${task.case_no} with the task and the main session's latest report as context. Its session shows in this thread.`}
        footer={
          <>
            <p role="status" className="mr-auto min-w-0 self-center text-sm text-muted-foreground">
              {problem()}
            </p>
            {profiles.error && (
              <Button busy={profiles.loading} onClick={profiles.reload}>
                Retry
              </Button>
            )}
            <DialogCancel onClick={cancel} />
            <Button kind="primary" className="min-w-20" disabled={Boolean(problem()) || isStarting} onClick={() => void submit()}>
              {isStarting ? 'Starting...' : 'Start'}
            </Button>
          </>
        }
      >
        <div className="grid grid-cols-[2fr_4fr_3fr] gap-3 *:min-w-0">
          <Field label="Purpose">
            <Select options={PURPOSES} value={purpose} onChange={choice => change({ purpose: choice as AgentPurpose })} />
          </Field>
          <Field label="Agent">
            <Select
              options={agents}
              placeholder="Choose an agent"
              value={profile && String(profile.id)}
              onChange={profileId => change({ profileId, model: null })}
            />
          </Field>
          <Field label="Model">
            <TextField placeholder="CLI default" value={model} onChange={event => change({ model: event.target.value })} />
          </Field>
          <Field
            className="col-span-full"
            label="Hand off from"
            hint="The agent gets that session's latest report when it ran on this computer."
          >
            <Select options={[NO_SESSION, ...sessions.map(sessionOption)]} value={fromId} onChange={setFromId} />
          </Field>
          <Field className="col-span-full" label="Additional input" hint={`${extra.length} / ${extraMax}`}>
            <TextArea
              rows={4}
              placeholder="What to focus on, test data, environments..."
              value={extra}
              onChange={event => change({ extra: event.target.value })}
            />
          </Field>
        </div>
        <UnsureNote shown={isUnsure} what="the agent's record" />
      </DialogContent>
    </Dialog>
  );
}
