import { useEffect, useEffectEvent, useState, type FormEvent } from 'react';
import { isolated, lengthProblem } from '#contract/text.js';
import { useAnswer } from '../../../api/answer.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { createWikiPage, fetchSpaceChoices, linkWikiPage, projectWikiSpace, type SpaceChoices } from '../../../api/wiki-tasks.js';
import { Button } from '../../../kit/button.js';
import { Select } from '../../../kit/select.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { TextField } from '../../../kit/text-field.js';
import { toast } from '../../../kit/toaster.js';
import { saveWithToast } from '../../../shared/fields/save-with-toast.js';
import { userAsks, type Asked } from '../../../shared/tabs/user-asks.js';

const TITLE_MAX_CHARS = 255;
/** The value of the choice that creates a space for the project. */
const NEW_SPACE_CHOICE = 'new';

function firstChoice({ own, others, offersNew }: SpaceChoices): string | undefined {
  if (own[0]) return String(own[0].id);
  return offersNew ? NEW_SPACE_CHOICE : others[0] && String(others[0].id);
}

export interface WikiPageDraft {
  title: string;
  /** What could not be linked yet. The next try continues from there. */
  page?: { id: number; spaceId: number; title: string };
}

export interface NewWikiPageFormProps {
  task: TaskDetail;
  /** Stored by the section, so that the draft is kept when the form is closed. */
  draft: WikiPageDraft;
  onDraft: (change: Partial<WikiPageDraft>) => void;
  onClose: () => void;
  onCreated: (page: { id: number; title: string }, asked: Asked) => void;
}

/** Creates a page in a space of the wiki, and links it to the task. */
export function NewWikiPageForm({ task, draft, onDraft, onClose, onCreated }: NewWikiPageFormProps) {
  const { project, source } = task;
  const { value: spaces, error } = useAnswer(() => fetchSpaceChoices(task), []);
  const [picked, setChoice] = useState<string>();
  const choice = picked ?? (spaces && firstChoice(spaces));
  const [creating, setCreating] = useState(false);

  const giveUp = useEffectEvent((reason: string) => {
    toast.error(reason);
    onClose();
  });
  useEffect(() => {
    if (error) giveUp(error);
  }, [error]);

  async function pageOf(name: string): Promise<number> {
    const { page } = draft;
    const spaceId = choice === NEW_SPACE_CHOICE ? await projectWikiSpace(task) : Number(choice);
    if (page?.spaceId === spaceId && page.title === name) return page.id;
    const id = await createWikiPage(spaceId, name, source);
    onDraft({ page: { id, spaceId, title: name } });
    return id;
  }
  async function create(event: FormEvent) {
    event.preventDefault();
    const name = draft.title.trim();
    if (creating || !name || !choice) return;
    setCreating(true);
    const asked = userAsks();
    await saveWithToast(async () => {
      const id = await pageOf(name);
      await linkWikiPage(id, task.id, source);
      onCreated({ id, title: name }, asked);
    });
    setCreating(false);
  }

  const cancel = <Button onClick={onClose}>Cancel</Button>;
  if (spaces && !choice)
    return (
      <div className="mt-3 flex items-start gap-2">
        <p className="min-w-0 flex-1 text-muted-foreground">
          There is no wiki space you can write to yet. An admin can create one for {project.name} in the Wiki.
        </p>
        {cancel}
      </div>
    );
  return (
    <form onSubmit={event => void create(event)} className="mt-3 flex flex-col gap-2">
      {spaces ? (
        <Select
          aria-label="Wiki space"
          prefix="Space"
          value={choice}
          onChange={setChoice}
          options={[
            ...(spaces.offersNew ? [{ value: NEW_SPACE_CHOICE, label: `New space: ${project.name}` }] : []),
            ...spaces.own.map(({ id, name }) => ({ value: String(id), label: `${isolated(name)} (this project)` })),
            ...spaces.others.map(({ id, name }) => ({ value: String(id), label: name })),
          ]}
        />
      ) : (
        <Skeleton className="h-7" />
      )}
      {spaces?.own.length === 0 && !spaces.offersNew && (
        <p className="text-sm text-muted-foreground">
          {project.name} has no wiki space; the page goes into the space you pick. An admin can create one for the project.
        </p>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        <TextField
          autoFocus
          aria-label="New page title"
          placeholder="Page title"
          problem={lengthProblem('the title', draft.title, TITLE_MAX_CHARS)}
          value={draft.title}
          onChange={event => onDraft({ title: event.target.value })}
          className="min-w-40 flex-1"
        />
        <Button
          kind="primary"
          type="submit"
          busy={creating}
          disabled={!creating && !(choice && draft.title.trim())}
          className="min-w-20"
        >
          {creating ? 'Creating' : 'Create'}
        </Button>
        {cancel}
      </div>
    </form>
  );
}
