/*
 * Lets the user create or change an automation in a dialog. The parts of the form hold no state:
 * they read one shared draft and send partial changes back, which are merged into it. The draft is
 * kept under a key for the automation or template, and is checked again on each render; a problem
 * disables the save button. Saving looks up the project's details afresh, sends the draft, stores
 * the returned state and closes the dialog only on success.
 */
import { useId, type FormEvent } from 'react';
import type { AutomationDraft, AutomationLimits, AutomationSchedule } from '#contract/automations.js';
import { useTools } from '../../api/tools.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';
import { Field } from '../../kit/field.js';
import { Select } from '../../kit/select.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { useAutomationsState } from '../../stores/automations.js';
import { useWorkbench } from '../../stores/workbench.js';
import { automationFormError, withKind, type LinkedFolders } from './automation-draft.js';

/**
 * The order of the entries is the order of the choices. The Record type demands a label for every
 * kind of schedule.
 */
const SCHEDULE_KIND_LABELS: Record<AutomationSchedule['kind'], string> = {
  daily: 'Every day',
  weekdays: 'Weekdays (Mon to Fri)',
  interval: 'Every few hours',
};
/**
 * Stands for a model of null in the select, whose values are texts. It is turned back into null on
 * change, so it does not get into the draft.
 */
const DEFAULT_MODEL = '__default__';

interface FieldsProps {
  draft: AutomationDraft;
  limits: AutomationLimits;
  /**
   * The patch replaces whole top-level fields, so a nested value such as the schedule has to be
   * passed complete.
   */
  change: (patch: Partial<AutomationDraft>) => void;
}

/**
 * The kind decides which second field is shown: hours for an interval, a time of day for the other
 * two. An emptied number field yields NaN, which the draft keeps and the field shows as empty
 * text. Each change spreads the old schedule, because a patch would otherwise lose its kind.
 */
function ScheduleFields({ draft: { schedule }, limits, change }: FieldsProps) {
  return (
    <>
      <Field label="Schedule">
        <Select
          options={Object.entries(SCHEDULE_KIND_LABELS).map(([value, label]) => ({ value, label }))}
          value={schedule.kind}
          onChange={kind => change({ schedule: withKind(schedule, kind as AutomationSchedule['kind']) })}
        />
      </Field>
      {schedule.kind === 'interval' ? (
        <Field label="Every (hours)">
          <TextField
            type="number"
            aria-label="Hours between runs"
            min={limits.intervalMinHours}
            max={limits.intervalMaxHours}
            step={1}
            value={Number.isNaN(schedule.hours) ? '' : schedule.hours}
            onChange={event => change({ schedule: { ...schedule, hours: event.target.valueAsNumber } })}
          />
        </Field>
      ) : (
        <Field label="At">
          <TextField
            type="time"
            aria-label="Time of day"
            value={schedule.time}
            onChange={event => change({ schedule: { ...schedule, time: event.target.value } })}
          />
        </Field>
      )}
    </>
  );
}

function ProjectField({ draft, folders, change }: Omit<FieldsProps, 'limits'> & { folders: LinkedFolders }) {
  const projects = useWorkbench(state => state.projects);
  // Only projects with a linked folder can be chosen, even if the workbench lists more.
  const choices = Object.keys(folders).map(projectKey => {
    const listed = projects.find(({ uniqId }) => uniqId === projectKey);
    // A folder's project may be absent from the workbench. Then the name saved in the draft is
    // used if it belongs to the same key, and failing that the key itself.
    const projectName = listed?.name ?? ((projectKey === draft.projectKey && draft.projectName) || projectKey);
    return { projectKey, projectName, projectSource: listed?.source ?? null };
  });
  // Each choice has the form of a patch, so choosing a project changes its key, name and source
  // together and they cannot drift apart.
  return (
    <Field label="Project" className="col-span-2">
      <Select
        options={choices.map(({ projectKey, projectName }) => ({ value: projectKey, label: projectName }))}
        value={draft.projectKey}
        placeholder={choices.length > 0 ? 'Choose a project' : 'Link a code folder first'}
        disabled={choices.length === 0}
        onChange={key => change(choices.find(({ projectKey }) => projectKey === key) ?? {})}
      />
    </Field>
  );
}

function AgentFields({ draft, limits, change }: FieldsProps) {
  const tools = useTools();
  // An agent has to be both installed and allowed by the limits. Until the tools are known the
  // list is empty and the select disabled, but the placeholder claims that no CLI is installed
  // only once they are known.
  const agents = tools?.agents.filter(({ id, installed }) => installed && limits.tools.includes(id)) ?? [];
  // An agent without an entry has no models; unless the draft names one, the model field is then
  // left out.
  const models = limits.models[draft.toolId] ?? [];
  // A model that the agent no longer lists stays visible, so that the user can remove it.
  const unlisted =
    draft.model && !models.some(({ value }) => value === draft.model) ? [{ value: draft.model, label: draft.model }] : [];
  const choices = [...models, ...unlisted];
  // Changing the agent resets the model to null, since the models are listed separately for each
  // agent.
  return (
    <>
      <Field label="Agent">
        <Select
          options={agents.map(({ id, name }) => ({
            value: id,
            label: name,
            content: (
              <span className="flex min-w-0 items-center gap-1.5">
                <AgentIcon id={id} />
                <span className="truncate">{name}</span>
              </span>
            ),
          }))}
          value={draft.toolId}
          placeholder={tools && agents.length === 0 ? 'No agent CLI installed' : 'Choose an agent'}
          disabled={agents.length === 0}
          onChange={toolId => change({ toolId, model: null })}
        />
      </Field>
      {choices.length > 0 && (
        <Field label="Model">
          <Select
            options={[{ value: DEFAULT_MODEL, label: "Agent's default" }, ...choices]}
            value={draft.model ?? DEFAULT_MODEL}
            onChange={model => change({ model: model === DEFAULT_MODEL ? null : model })}
          />
        </Field>
      )}
    </>
  );
}

interface AutomationEditorProps {
  initial: AutomationDraft;
  limits: AutomationLimits;
  /** The number of saved automations. */
  count: number;
  folders: LinkedFolders;
  onClose: () => void;
}

export function AutomationEditor({ initial, limits, count, folders, onClose }: AutomationEditorProps) {
  // Each saved automation and each template has a draft of its own. Without an id and a template
  // the key is "automation new blank".
  const draftKey = `automation ${initial.id ?? `new ${initial.template ?? 'blank'}`}`;
  const { value: draft, setValue, send, discard, isSending } = useSentDraft(draftKey, initial);
  const formId = useId();
  // The updater receives the latest draft, so two changes in quick succession do not overwrite
  // each other.
  const change = (patch: Partial<AutomationDraft>) => setValue(old => ({ ...old, ...patch }));
  const agent = useTools()?.agents.find(({ id }) => id === draft.toolId);
  // The form's own error comes first. The agent is a problem only if it is listed as not
  // installed; while the tools are loading, or if the agent is not in the list, agent is undefined
  // and this check blocks nothing.
  const problem =
    automationFormError(draft, limits, { count, folders }) ?? (agent?.installed === false ? 'Choose an agent.' : null);

  // Without preventDefault the browser would submit the form itself and load a page.
  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    const isSaved = await send(async () => {
      // For a form that was begun in another project, only the changed fields were kept.
      const project = useWorkbench.getState().projects.find(({ uniqId }) => uniqId === draft.projectKey);
      // If the project is not in the workbench this is undefined, and spreading it changes
      // nothing: the draft keeps its own name and source.
      const ofProject = project && { projectName: project.name, projectSource: project.source };
      // Store and success message come after the awaited call, so a failed save reaches neither.
      useAutomationsState.getState().setState(await window.qv.automations.save({ ...draft, ...ofProject }));
      toast.success(draft.id ? 'Automation saved' : 'Automation created');
    });
    // After a failure the dialog stays open with what the user entered.
    if (isSaved) onClose();
  }
  // Only this button discards the draft. Closing the dialog in another way calls just onClose.
  function cancel(): void {
    discard();
    onClose();
  }

  // The save button is tied to the form by its id, because the footer is passed to the dialog
  // separately and not placed inside the form.
  const footer = (
    <>
      <p role="status" className="mr-auto min-w-0 self-center text-sm text-destructive">
        {!isSending && problem}
      </p>
      <Button onClick={cancel}>Cancel</Button>
      <Button kind="primary" type="submit" form={formId} disabled={isSending || problem !== null}>
        {isSending ? 'Saving...' : 'Save'}
      </Button>
    </>
  );
  // The dialog is open for as long as it is rendered, so the parent has to remove it in onClose.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        title={draft.id ? 'Edit automation' : 'New automation'}
        description="Runs an agent in the project's folder on a schedule while the app is open."
        className="[--width:600px]"
        footer={footer}
      >
        <form id={formId} className="grid grid-cols-2 gap-3" onSubmit={event => void save(event)}>
          <Field label="Name" className="col-span-2">
            <TextField dir="auto" value={draft.name} onChange={event => change({ name: event.target.value })} />
          </Field>
          <ScheduleFields draft={draft} limits={limits} change={change} />
          <ProjectField draft={draft} folders={folders} change={change} />
          <AgentFields draft={draft} limits={limits} change={change} />
          <Field label="Instructions" className="col-span-2" hint={`${draft.prompt.length} / ${limits.promptMaxChars}`}>
            <TextArea
              dir="auto"
              rows={8}
              className="field-sizing-fixed!"
              placeholder="What the agent should do each run. It has the Quorvel tools for tasks, comments, sprints and the wiki."
              value={draft.prompt}
              onChange={event => change({ prompt: event.target.value })}
            />
          </Field>
          <div className="col-span-2">
            <Checkbox
              aria-describedby={`${formId}-asking`}
              checked={draft.runWithoutAsking}
              onCheckedChange={checked => change({ runWithoutAsking: checked === true })}
            >
              Run without asking
            </Checkbox>
            <p id={`${formId}-asking`} className="text-sm text-muted-foreground">
              {draft.runWithoutAsking
                ? 'Edits, commands and Quorvel tools run without asking.'
                : "Uses your CLI's permission settings; a run may wait for your approval."}
            </p>
          </div>
        </form>
      </DialogContent>
    </Dialog>
  );
}
