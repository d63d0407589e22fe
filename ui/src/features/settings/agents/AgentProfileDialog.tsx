import { useId, useState, type FormEvent } from 'react';
import { CLAUDE_MODELS } from '#contract/tools.js';
import type { AgentProfile, AgentProfileInput, AgentProfileLimits } from '../../../api/agent-board-records.js';
import { createAgentProfile, updateAgentProfile } from '../../../api/agent-board.js';
import { Button } from '../../../kit/button.js';
import { Dialog, DialogContent } from '../../../kit/dialog.js';
import { Field } from '../../../kit/field.js';
import { Select, type Option } from '../../../kit/select.js';
import { TextArea } from '../../../kit/text-area.js';
import { TextField } from '../../../kit/text-field.js';
import { cliLabel } from '../../../shared/agents/cli-label.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { AgentLabel } from '../AgentLabel.js';
import { agentProfileFormError, NO_CLI, type AgentProfileForm } from '../form-errors.js';

/** Stands for the empty model, as a select takes no empty value. */
const CLI_DEFAULT = 'cli-default';

const formOf = (profile: AgentProfile | null): AgentProfileForm => ({
  profile,
  name: profile?.name ?? '',
  cli: profile?.cli ?? NO_CLI,
  model: profile?.model ?? '',
  instructions: profile?.instructions ?? '',
});

function bodyOf({ profile, name, cli, model, instructions }: AgentProfileForm): AgentProfileInput {
  const tuning = { model: model.trim() || null, instructions: instructions.trim() || null };
  if (profile?.is_builtin) return tuning;
  return { name: name.trim(), cli: cli === NO_CLI ? null : cli, ...tuning };
}

const cliOptions = (clis: readonly string[]): Option[] => [
  { value: NO_CLI, label: 'None (track only)' },
  ...clis.map(cli => ({ value: cli, label: <AgentLabel toolId={cli} name={cliLabel(cli)} /> })),
];

function claudeModelOptions(model: string): Option[] {
  const options: Option[] = [{ value: CLI_DEFAULT, label: 'CLI default' }, ...CLAUDE_MODELS];
  if (model && !options.some(({ value }) => value === model))
    options.push({ value: model, label: `${modelLabel(model)} (${model})` });
  return options;
}

interface AgentProfileDialogProps {
  /** Null for a new one. */
  profile: AgentProfile | null;
  active: readonly AgentProfile[];
  limits: AgentProfileLimits;
  onSaved: () => void;
  onClose: () => void;
}

export function AgentProfileDialog({ profile, active, limits, onSaved, onClose }: AgentProfileDialogProps) {
  const [form, setForm] = useState(() => formOf(profile));
  const [saving, save] = useSaving();
  const formId = useId();
  const error = agentProfileFormError(form, limits, active);
  const change = (fields: Partial<AgentProfileForm>) => setForm({ ...form, ...fields });
  function submit(event: FormEvent): void {
    event.preventDefault();
    if (error) return;
    void save(async () => {
      await (profile ? updateAgentProfile(profile.id, bodyOf(form)) : createAgentProfile(bodyOf(form)));
      onClose();
      onSaved();
    });
  }

  const footer = (
    <>
      <p role="status" className="min-w-0 flex-1 self-center text-sm text-destructive">
        {error}
      </p>
      <Button onClick={onClose}>Cancel</Button>
      <Button kind="primary" type="submit" form={formId} disabled={error !== null || saving}>
        {saving ? 'Saving...' : 'Save'}
      </Button>
    </>
  );
  const description = profile?.is_builtin
    ? 'Built-in agents keep their name and CLI; set a default model and standing instructions.'
    : 'The agent runs on the chosen CLI with your own login for that CLI.';
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent title={profile ? `Edit ${profile.name}` : 'Add a custom agent'} description={description} footer={footer}>
        <form id={formId} className="flex flex-col gap-3" onSubmit={submit}>
          {!profile?.is_builtin && (
            <div className="grid grid-cols-2 gap-3">
              <Field label="Name">
                <TextField
                  dir="auto"
                  maxLength={limits.name_max}
                  value={form.name}
                  onChange={event => change({ name: event.target.value })}
                />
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
                maxLength={limits.model_max}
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
              maxLength={limits.instructions_max}
              value={form.instructions}
              onChange={event => change({ instructions: event.target.value })}
            />
          </Field>
        </form>
      </DialogContent>
    </Dialog>
  );
}
