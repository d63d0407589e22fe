/*
 * Collects the name, short name, description and server of a new project in a dialog and creates
 * it there. The fields live in a draft under a fixed key, not in the state of the form. From them
 * each render derives the short name and the current problem, and that problem governs the
 * message, the button, the Enter key and the submit handler alike. The form is mounted only while
 * the dialog is open, so its error and its questions to the servers start anew with each opening.
 * It closes itself only after the project has been created.
 */
import { useEffect, useId, useState, type FormEvent, type KeyboardEvent, type SyntheticEvent } from 'react';
import { Plus } from 'lucide-react';
import { SOURCE_DESKTOP, SOURCE_V4 } from '#contract/data.js';
import { recordOf } from '#contract/values.js';
import { useAnswer } from '../../api/answer.js';
import { apiGet } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { Button } from '../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../kit/dialog.js';
import { Field } from '../../kit/field.js';
import { Select } from '../../kit/select.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { discardChoicesAlone } from '../../stores/drafts.js';
import { createProject, deriveShortName, newProjectProblem } from './new-project.js';

/**
 * Takes precedence over any problem with the fields, since no change to the text would help.
 */
const NO_PERMISSION = 'You do not have permission to create projects on this server.';

/**
 * What the draft keeps. The source decides both where the project is created and which server is
 * asked for permission.
 */
interface NewProject {
  name: string;
  /** The short name that the user has typed; null while it follows from the name. */
  ownShortName: string | null;
  description: string;
  source: Source;
}
const DRAFT_KEY = 'new project';
/**
 * A null short name lets it follow the name from the first letter typed.
 */
const NO_PROJECT: NewProject = { name: '', ownShortName: null, description: '', source: SOURCE_DESKTOP };

function NewProjectForm({ onDone }: { onDone: () => void }) {
  const formId = useId();
  // Runs once when the form is mounted. The fields listed are those the user types; the source is
  // left out because it is a choice with a default.
  useEffect(() => discardChoicesAlone(DRAFT_KEY, 'name', 'ownShortName', 'description'), []);
  const draft = useSentDraft(DRAFT_KEY, NO_PROJECT);
  const { name, ownShortName, description, source } = draft.value;
  // Merges into the latest value instead of the one from this render, so two changes in a row do
  // not undo each other.
  const change = (fields: Partial<NewProject>) => draft.setValue(now => ({ ...now, ...fields }));
  const [error, setError] = useState<string | null>(null);

  // False until the status has arrived, so v4 production cannot be chosen before then.
  const v4Connected = useAnswer(() => window.qv.liveStatus(), []).value?.signedIn === true;
  // The source is a dependency because permission belongs to a server: choosing the other one asks
  // again.
  const { value: options } = useAnswer(() => apiGet('/projects/api/projects/options', source, { for: 'createForm' }), [source]);
  const forbidden = recordOf(options)['canCreate'] === false; // without an answer, the user may try
  // Uses ?? and not ||, so a short name that the user has emptied stays empty. With || the derived
  // one would come back at once and the field could not be cleared.
  const shortName = ownShortName ?? deriveShortName(name);
  const problem = forbidden ? NO_PERMISSION : newProjectProblem(name, shortName, description);
  const isFilled = name.trim() !== '' && shortName.trim() !== '';
  // While the name or short name is empty, the live problem is held back, so a fresh form does not
  // open with a complaint. Once both are filled it shows as the user types. A missing permission
  // shows in either case.
  const shownError = forbidden || isFilled ? (problem ?? error) : error;

  // Setting the error to the problem either shows it or clears the message of the previous
  // attempt. A failed creation reports through setError and leaves the form open with its text,
  // since onDone runs only on success.
  async function submit(event: FormEvent) {
    event.preventDefault();
    setError(problem);
    if (problem) return;
    const isCreated = await draft.send(async () => {
      const project = await createProject({ name, shortName, description, source });
      toast.success(`Created ${project.name}`);
    }, setError);
    if (isCreated) onDone();
  }
  /**
   * Changes the text to upper case in the field itself: if React changed the value, the cursor would move to the end. While an
   * input method is composing a word, nothing is changed, or the word would be entered twice.
   */
  function typeShortName({ currentTarget: field, nativeEvent }: SyntheticEvent<HTMLInputElement>) {
    // The field calls this for the end of a composition as well. That event has no isComposing, so
    // the finished word is changed to upper case then.
    if (!(nativeEvent as InputEvent).isComposing) {
      // Read before the assignment, which moves the cursor to the end. Typing "b" between "A" and
      // "C" gives "AbC" with the cursor at 2; it becomes "ABC" and the cursor goes back to 2.
      const cursor = field.selectionStart;
      field.value = field.value.toUpperCase();
      field.setSelectionRange(cursor, cursor);
    }
    // The draft gets exactly what the field now contains, so React finds nothing to change and
    // leaves the cursor alone.
    change({ ownShortName: field.value });
  }
  /** Shift+Enter begins a new line. During input by an input method, Enter only finishes the word. */
  const submitByKey = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // requestSubmit fires the submit event, so the handler of the form runs as it does for the
    // button; form.submit() would bypass it.
    if (!problem) event.currentTarget.form?.requestSubmit();
  };

  // The button stands in the footer, outside the form element, and is tied to it by formId. While
  // sending it shows as busy and is not disabled. Cancel also discards the draft.
  return (
    <DialogContent
      title="New project"
      description="Projects on the desktop server get the Agent Board. Projects on v4 production are shared with the web app. Both have the wiki."
      footer={
        <>
          <DialogCancel onClick={draft.discard} />
          <Button
            kind="primary"
            type="submit"
            form={formId}
            icon={<Plus />}
            busy={draft.isSending}
            disabled={!draft.isSending && problem !== null}
            className="min-w-32"
          >
            {draft.isSending ? 'Creating' : 'Create project'}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={event => void submit(event)} className="flex flex-col gap-3">
        <TextField
          size="lg"
          aria-label="Project name"
          placeholder="Project name"
          value={name}
          onChange={event => change({ name: event.target.value })}
        />
        <div className="grid grid-cols-2 gap-3">
          <Field label="Short name">
            <TextField
              aria-invalid={(name !== '' && !shortName.trim()) || undefined}
              value={shortName}
              onChange={typeShortName}
              onCompositionEnd={typeShortName}
            />
          </Field>
          <Field label="Create on">
            <Select
              value={source}
              onChange={value => change({ source: value as Source })}
              options={[
                { value: SOURCE_DESKTOP, label: 'Desktop server' },
                {
                  value: SOURCE_V4,
                  label: `v4 production${v4Connected ? '' : ' (not connected)'}`,
                  disabled: !v4Connected,
                },
              ]}
            />
          </Field>
        </div>
        <TextArea
          aria-label="Description"
          placeholder="Description (optional)"
          value={description}
          onChange={event => change({ description: event.target.value })}
          onKeyDown={submitByKey}
        />
        <UnsureNote shown={draft.isUnsure} what="the project" />
        {shownError && (
          <p role="alert" className="text-sm text-destructive">
            {shownError}
          </p>
        )}
      </form>
    </DialogContent>
  );
}

export interface NewProjectDialogProps {
  open: boolean;
  /**
   * Also called with false by the form once the project has been created.
   */
  onOpenChange: (open: boolean) => void;
}

/** Creates a project on either server, and makes it the current one. */
export const NewProjectDialog = ({ open, onOpenChange }: NewProjectDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    {open && <NewProjectForm onDone={() => onOpenChange(false)} />}
  </Dialog>
);
