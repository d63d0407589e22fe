/*
 * Lets the user hand a task to the next person, either by writing the handoff in a form or by
 * asking an agent to write it. The form is one draft per task, kept by `useSentDraft`, and both
 * ways share its state and person. Submitting runs `handOff` through the draft's `send`, which
 * leads to `createHandoff` or to the agent's `ask`, and the dialog closes only if that succeeded.
 * The person comes from a server search that can be repeated after an error.
 */
import { useState, type ChangeEvent } from 'react';
import { HANDOFF_STATE_KEYS, HANDOFF_STATES, type HandoffState } from '#contract/handoff-text.js';
import { taskKeyOf } from '#contract/task.js';
import { searchFor } from '#contract/text.js';
import { createHandoff } from '../../api/handoffs.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import type { WikiPerson } from '../../api/wiki-records.js';
import { wikiMentionUsers } from '../../api/wiki-teamwork.js';
import { Button } from '../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../kit/dialog.js';
import { Field } from '../../kit/field.js';
import { Segmented } from '../../kit/segmented.js';
import { Select, type SelectProps } from '../../kit/select.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { useSearch } from '../../shared/search/use-search.js';
import { openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { handoffInstruction } from './handoff-instruction.js';

const PERSON_SEARCH_DELAY_MS = 250;
const MODES = [
  { value: 'agent', label: 'Ask the agent' },
  { value: 'manual', label: 'Write it myself' },
] as const;
const STATES = HANDOFF_STATE_KEYS.map(value => ({ value, label: HANDOFF_STATES[value] }));

/**
 * Holds the fields of both modes at once, so switching between agent and manual loses no text.
 */
interface HandoffForm {
  mode: 'agent' | 'manual';
  state: HandoffState;
  /**
   * The whole record and not just the id, so that the name can be shown when the loaded people do
   * not include this person.
   */
  person: WikiPerson | null;
  summary: string;
  nextStep: string;
  openQuestions: string;
  branch: string;
  pullRequest: string;
  /** What the agent has to add. */
  extra: string;
}
const NEW_HANDOFF: HandoffForm = {
  mode: 'agent',
  state: 'ready_for_qa',
  person: null,
  summary: '',
  nextStep: '',
  openQuestions: '',
  branch: '',
  pullRequest: '',
  extra: '',
};
/**
 * The fields that `bound` may connect to a text input. State, person and mode are left out because
 * their values are not free text.
 */
type HandoffText = 'summary' | 'nextStep' | 'openQuestions' | 'branch' | 'pullRequest' | 'extra';

export interface AskableAgent {
  name: string;
  /** Fails with a sentence for the user if the request could not be sent. */
  ask: (request: string) => Promise<void>;
}

interface HandoffDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  task: TaskDetail;
  /** An agent that can be asked to write the handoff. */
  agent?: AskableAgent | undefined;
  /** For `onCloseAutoFocus`. Without it, the focus goes back to where it was. */
  returnFocus?: (event: Event) => void;
}

/**
 * Has no `open`, since the sheet is mounted only while the dialog is open.
 */
interface HandoffSheetProps extends Omit<HandoffDialogProps, 'open' | 'onOpenChange'> {
  onClose: () => void;
}

interface PersonFieldProps extends Pick<SelectProps, 'disabled' | 'placeholder'> {
  source: Source;
  person: WikiPerson | null;
  onChange: (person: WikiPerson | null) => void;
}

function PersonField({ source, person, onChange, ...props }: PersonFieldProps) {
  const [text, setText] = useState('');
  // Part of the search key below. After an error, opening the list again gives the same empty
  // text, and only the higher count makes the key differ, for example "qd 0 " and then "qd 1 ".
  const [retries, setRetries] = useState(0);
  // Trimmed, so "bo" and "bo " have the same key and count as the same search.
  const typed = text.trim();
  const find = () => wikiMentionUsers(typed, source);
  // Checks a name here in the client, without the server. Thus Enter can choose Bo Ray right after
  // "bo" is typed, from people who were loaded earlier.
  const stillFits = ({ name }: WikiPerson) => searchFor(typed)(name);
  const { hits, error, emptyText } = useSearch(`${source} ${retries} ${typed}`, find, PERSON_SEARCH_DELAY_MS, stillFits);
  /** Called for each typed text, and with an empty one when the list opens. */
  function search(next: string): void {
    setText(next);
    if (error) setRetries(retries + 1);
  }
  // There are no hits until a search has answered.
  const found = hits ?? [];
  // While a name is typed, only those whom the server finds: the list would keep another one marked, and Enter would choose them.
  const people = person && !typed && !found.some(({ id }) => id === person.id) ? [...found, person] : found;
  // The options carry ids as text, so the chosen value is compared as text to get the person back.
  // If Ann Lee is chosen and "Bo Ray" is typed, her id matches no option; the placeholder then
  // keeps her name on the field. It is spread last to replace the one from the props.
  return (
    <Select
      options={people.map(({ id, name }) => ({ value: String(id), label: name }))}
      value={person ? String(person.id) : undefined}
      onChange={value => onChange(people.find(({ id }) => String(id) === value) ?? null)}
      search={{ label: 'Search by name', onType: search, note: emptyText('Nobody found.') }}
      {...props}
      {...(person && { placeholder: <span className="text-foreground">{person.name}</span> })}
    />
  );
}

function HandoffSheet({ task, agent, returnFocus, onClose }: HandoffSheetProps) {
  // The source is part of the key, since tasks of two sources could have the same id.
  const draftKey = `handoff task ${task.source} ${task.id}`;
  const { value: form, setValue, send, discard, isSending, isUnsure } = useSentDraft(draftKey, NEW_HANDOFF);
  const { mode, state, person } = form;
  // Merges into the newest form and not the one of this render, so two changes in a row do not
  // undo each other.
  const change = (fields: Partial<HandoffForm>) => setValue(now => ({ ...now, ...fields }));
  const bound = (name: HandoffText) => ({
    value: form[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change({ [name]: target.value }),
  });
  const key = taskKeyOf(task);
  // Undefined in manual mode, and also when no agent was passed, although a new form starts in
  // agent mode. The rest of the sheet goes by this and not by `mode`, so a dialog without an agent
  // shows the manual fields.
  const askedAgent = mode === 'agent' ? agent : undefined;
  const isDone = state === 'done';
  // Spaces do not count as text. A summary alone is enough for "done", but "ready_for_qa" with an
  // empty next step is not yet written.
  const isWritten = Boolean(form.summary.trim() && (isDone || form.nextStep.trim()));

  async function writeHandoff(): Promise<void> {
    const { id: taskId, source } = task;
    // A person chosen before the state became "done" stays in the form but is not sent. Changing
    // the state back shows them again.
    const { to, page_id } = await createHandoff({
      taskId,
      source,
      state,
      toUser: isDone ? undefined : person?.id,
      summary: form.summary.trim(),
      nextStep: form.nextStep.trim(),
      openQuestions: form.openQuestions.trim(),
      branch: form.branch.trim(),
      pullRequest: form.pullRequest.trim(),
    });
    // The page exists only now, and the dialog is about to close, so the link to it goes into the
    // toast. Without a receiver in the answer, the toast says that the handoff was closed.
    const action = { label: 'Open page', onClick: () => openWikiPageTab({ id: page_id, title: `Handoff ${key}` }, source) };
    toast.success(to ? `Handed ${key} to ${to}.` : `Closed the handoff of ${key}.`, { action });
  }

  // Passed to `send`, so it must let errors through: a failed request has to reach the draft and
  // must not show a success toast. With an agent, nothing is created here; the toast only says
  // that the agent was asked.
  async function handOff(): Promise<void> {
    if (!askedAgent) return writeHandoff();
    const { extra } = form;
    await askedAgent.ask(handoffInstruction({ task, state, person: person ?? undefined, extra, agentName: askedAgent.name }));
    toast.success('Asked the agent to write the handoff.');
  }
  async function submit(): Promise<void> {
    // After a failure the dialog stays open, and the user can try again with the same text.
    if (await send(handOff)) onClose();
  }

  const manualAction = isSending ? 'Handing off...' : 'Hand off';
  // The main button needs a receiver unless the state is "done", and a written text unless an
  // agent is asked. For example, "ready_for_qa" with a person and an agent is enough, while by
  // hand it also takes a summary and a next step. Cancel discards the draft; closing the dialog in
  // another way does not call `discard`.
  return (
    <DialogContent
      {...(returnFocus && { onCloseAutoFocus: returnFocus })}
      className="[--width:540px]"
      title={`Hand off ${key}`}
      description={
        <span dir="auto" className="line-clamp-1">
          {task.title}
        </span>
      }
      footer={
        <>
          <DialogCancel onClick={discard} />
          <Button
            kind="primary"
            disabled={isSending || !(isDone || person) || !(askedAgent || isWritten)}
            onClick={() => void submit()}
          >
            {askedAgent ? 'Ask the agent' : manualAction}
          </Button>
        </>
      }
    >
      {agent && (
        <Segmented
          aria-label="Who writes the handoff"
          className="mb-3 self-start"
          options={MODES}
          value={mode}
          onChange={value => change({ mode: value })}
        />
      )}
      <div className="grid grid-cols-2 gap-3 *:min-w-0">
        <Field label="State">
          <Select
            aria-label="Handoff state"
            options={STATES}
            value={state}
            onChange={value => change({ state: value as HandoffState })}
          />
        </Field>
        <Field label="Next person">
          <PersonField
            source={task.source}
            person={person}
            onChange={value => change({ person: value })}
            disabled={isDone}
            placeholder={isDone ? 'Nobody, it is done' : 'Choose a person'}
          />
        </Field>
        {askedAgent ? (
          <Field
            className="col-span-2"
            label="Anything the agent should add (optional)"
            hint="The agent gets the instruction in its terminal and writes the handoff from what it did."
          >
            <TextArea rows={3} {...bound('extra')} />
          </Field>
        ) : (
          <>
            <Field className="col-span-2" label="What was done and how it was tested (Markdown)">
              <TextArea rows={4} {...bound('summary')} />
            </Field>
            <Field className="col-span-2" label="Next step">
              <TextField
                placeholder={isDone ? 'Next step (optional)' : 'Next step for them, in one sentence'}
                {...bound('nextStep')}
              />
            </Field>
            <Field className="col-span-2" label="Open questions or risks (optional)">
              <TextArea rows={2} {...bound('openQuestions')} />
            </Field>
            <Field label="Branch (optional)">
              <TextField {...bound('branch')} />
            </Field>
            <Field label="Pull request URL (optional)">
              <TextField {...bound('pullRequest')} />
            </Field>
          </>
        )}
      </div>
      <div className="mt-3 empty:hidden">
        <UnsureNote shown={isUnsure} what="the handoff" />
      </div>
    </DialogContent>
  );
}

/** Hands a task to the next person. */
export const HandoffDialog = ({ open, onOpenChange, ...props }: HandoffDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    {open && <HandoffSheet {...props} onClose={() => onOpenChange(false)} />}
  </Dialog>
);
