/*
 * Edits an agent profile or creates a new one. A profile is turned into a form of plain strings,
 * kept as a draft under a key for that profile, and turned back into a request body on saving. An
 * edit is merged into the newest profile from the server, so that other people's changes to other
 * fields survive. If both sides changed the same field, nothing is written and the user has to
 * choose.
 */
import { useId, type FormEvent } from 'react';
import { agentName } from '#contract/agent-tools.js';
import { CLAUDE_MODELS } from '#contract/tools.js';
import type { AgentProfile, AgentProfileInput, AgentProfileLimits } from '../../../api/agent-board-records.js';
import { createAgentProfile, fetchAgentProfiles, updateAgentProfile } from '../../../api/agent-board.js';
import { Button } from '../../../kit/button.js';
import { Dialog, DialogContent } from '../../../kit/dialog.js';
import { Field } from '../../../kit/field.js';
import { Select, type Option } from '../../../kit/select.js';
import { TextArea } from '../../../kit/text-area.js';
import { TextField } from '../../../kit/text-field.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { NewerValueNote, UnsureNote } from '../../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../../shared/fields/use-sent-draft.js';
import { useNewerValue } from '../../../stores/drafts.js';
import { AgentLabel } from '../AgentLabel.js';
import { agentProfileFormError, NO_CLI, type AgentProfileForm } from '../form-errors.js';

/** Used for the empty model, as a select accepts no empty value. */
const CLI_DEFAULT = 'cli-default';

/**
 * Null becomes an empty string or NO_CLI, so inputs have a value and fields can be compared with
 * !==. bodyOf() does the reverse.
 */
const formOf = (profile: AgentProfile | null): AgentProfileForm => ({
  profile,
  name: profile?.name ?? '',
  cli: profile?.cli ?? NO_CLI,
  model: profile?.model ?? '',
  instructions: profile?.instructions ?? '',
});

function bodyOf({ profile, name, cli, model, instructions }: AgentProfileForm): AgentProfileInput {
  // Blank text is sent as null, so clearing a field removes the value: '  ' gives null and '
  // gpt-5-codex ' gives 'gpt-5-codex'.
  const tuning = { model: model.trim() || null, instructions: instructions.trim() || null };
  // A built-in agent's name and CLI cannot be edited, so they are left out of the request.
  if (profile?.is_builtin) return tuning;
  return { name: name.trim(), cli: cli === NO_CLI ? null : cli, ...tuning };
}

const cliOptions = (clis: readonly string[]): Option[] => [
  { value: NO_CLI, label: 'None (track only)' },
  ...clis.map(cli => ({ value: cli, label: agentName(cli), content: <AgentLabel toolId={cli} name={agentName(cli)} /> })),
];

function claudeModelOptions(model: string): Option[] {
  const options: Option[] = [{ value: CLI_DEFAULT, label: 'CLI default' }, ...CLAUDE_MODELS];
  // A saved model that is not in the list gets its own option, otherwise the select would have
  // nothing to show for it. An empty model is skipped, as CLI_DEFAULT stands for it.
  if (model && !options.some(({ value }) => value === model))
    options.push({ value: model, label: `${modelLabel(model)} (${model})` });
  return options;
}

/**
 * The fields compared and merged below. The form's profile is left out, so the merged form keeps
 * the newest record and bodyOf() reads is_builtin from that.
 */
const TEXT_FIELDS = ['name', 'cli', 'model', 'instructions'] as const;

/** The server accepts only whole profiles, so the changes go into the newest one. False if both have changed the same field. */
async function saveChanges(profile: AgentProfile, form: AgentProfileForm): Promise<boolean> {
  const { profiles } = await fetchAgentProfiles();
  const latest = profiles.find(({ id }) => id === profile.id);
  if (!latest) throw new Error('This agent no longer exists.');
  // Three versions meet here: known is what the dialog was given, saved is what the server has
  // now, and form is what the user typed.
  const [known, saved] = [formOf(profile), formOf(latest)];
  // Only the user's own edits count. If the user changes the instructions while somebody else
  // changes the model from 'a' to 'b', changed is ['instructions'] and the request carries model
  // 'b' with the new instructions.
  const changed = TEXT_FIELDS.filter(name => form[name] !== known[name]);
  // A conflict needs three different values. With 'x' known, 'y' typed and 'z' saved, the result
  // is false and nothing is sent. If the server already has 'y' too, both sides agree and the save
  // goes on.
  if (changed.some(name => saved[name] !== known[name] && saved[name] !== form[name])) return false;
  const changes = Object.fromEntries(changed.map(name => [name, form[name]]));
  await updateAgentProfile(profile.id, bodyOf({ ...saved, ...changes }));
  return true;
}

interface AgentProfileDialogProps {
  /** Null for a new profile. */
  profile: AgentProfile | null;
  active: readonly AgentProfile[];
  limits: AgentProfileLimits;
  /** Called when the profiles on the server have changed. */
  onChanged: () => void;
  onClose: () => void;
}

export function AgentProfileDialog({ profile, active, limits, onChanged, onClose }: AgentProfileDialogProps) {
  // Each profile has its own draft, while all new profiles share the one under 'new'.
  const draftKey = `agent profile qd ${profile?.id ?? 'new'}`;
  const saved = formOf(profile);
  const { value: form, setValue, send, discard, isSending, isUnsure } = useSentDraft(draftKey, saved);
  // Set when the saved profile has moved on from the one the draft is based on. It blocks Save
  // until the user has settled it in the note below.
  const newer = useNewerValue(draftKey, saved);
  // The footer is rendered outside the form element, so its submit button is tied to the form by
  // this id.
  const formId = useId();
  const error = agentProfileFormError(form, limits, active);
  // Builds on the latest form rather than the rendered one, so two changes before the next render
  // do not undo each other.
  const change = (fields: Partial<AgentProfileForm>) => setValue(now => ({ ...now, ...fields }));
  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (error) return;
    const isSaved = await send(async () => {
      // False from saveChanges() means a conflict. Creating has nothing to merge with and needs
      // only a truthy result.
      const isCurrent = profile ? await saveChanges(profile, form) : await createAgentProfile(bodyOf(form));
      // Called before the conflict is thrown, because a conflict also means that the parent's
      // profiles are out of date. A request that throws never gets here.
      onChanged();
      // Thrown inside send(), so a conflict is handled like a failed request and the user's text
      // is not given up.
      if (!isCurrent) throw new Error('Somebody has changed this agent meanwhile. Choose what to keep.');
    });
    if (isSaved) onClose();
  }
  // Only Cancel discards the draft. Closing the dialog in another way goes through onOpenChange,
  // which calls just onClose.
  function cancel(): void {
    discard();
    onClose();
  }

  const footer = (
    <>
      <p role="status" className="min-w-0 flex-1 self-center text-sm text-destructive">
        {error}
      </p>
      <Button onClick={cancel}>Cancel</Button>
      <Button kind="primary" type="submit" form={formId} disabled={error !== null || newer !== undefined || isSending}>
        {isSending ? 'Saving...' : 'Save'}
      </Button>
    </>
  );
  const description = profile?.is_builtin
    ? 'Built-in agents keep their name and CLI; set a default model and standing instructions.'
    : 'The agent runs on the chosen CLI with your own login for that CLI.';
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent title={profile ? `Edit ${profile.name}` : 'Add a custom agent'} description={description} footer={footer}>
        <form id={formId} className="flex flex-col gap-3" onSubmit={event => void submit(event)}>
          {!profile?.is_builtin && (
            <div className="grid grid-cols-2 gap-3">
              <Field label="Name">
                <TextField dir="auto" value={form.name} onChange={event => change({ name: event.target.value })} />
              </Field>
              <Field label="CLI">
                <Select options={cliOptions(limits.clis)} value={form.cli} onChange={cli => change({ cli })} />
              </Field>
            </div>
          )}
          <Field label="Model">
            {form.cli === 'claude' ? (
              <Select
                options={claudeModelOptions(form.model)}
                value={form.model || CLI_DEFAULT}
                onChange={model => change({ model: model === CLI_DEFAULT ? '' : model })}
              />
            ) : (
              <TextField
                placeholder="CLI default, e.g. gpt-5-codex, ollama/qwen3"
                spellCheck={false}
                value={form.model}
                onChange={event => change({ model: event.target.value })}
              />
            )}
          </Field>
          <Field label="Standing instructions" hint={`${form.instructions.length} / ${limits.instructions_max}`}>
            <TextArea
              dir="auto"
              rows={5}
              placeholder="Added to every prompt this agent gets, e.g. house rules or how to test."
              value={form.instructions}
              onChange={event => change({ instructions: event.target.value })}
            />
          </Field>
          <NewerValueNote newer={newer} what="this agent">
            {Object.values(newer?.value ?? {}).map(text => (
              <p key={String(text)} dir="auto" className="whitespace-pre-line">
                {String(text) || '(empty)'}
              </p>
            ))}
          </NewerValueNote>
          <UnsureNote shown={isUnsure} what="the agent" />
        </form>
      </DialogContent>
    </Dialog>
  );
}
