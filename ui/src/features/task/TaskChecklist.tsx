/*
 * Shows a task's checklist and saves ticks, deletions and new items. The parent owns the data:
 * each change goes through send, which queues the requests and hands the server's whole new
 * checklist to onChange. Ticks and deletions pass through change first, which marks the item as
 * busy, while NewItem reaches send directly. When drawn, the current items are merged with the
 * settled ones, so that rows do not move under the pointer.
 */
import { useRef, useState, type FormEvent } from 'react';
import { ListChecks, Plus, Trash2 } from 'lucide-react';
import { flipTo } from '#contract/flip-to.js';
import { lengthProblem } from '#contract/text.js';
import { requireRecord, requestApi } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { readChecklist, type TaskChecklistData } from '../../api/task-detail.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { saveKeepingRows, useSettled } from '../../api/user-busy.js';
import { Checkbox } from '../../kit/checkbox.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { Progress } from '../../kit/progress.js';
import { SectionCard } from '../../kit/section-card.js';
import { Spinner } from '../../kit/spinner.js';
import { TextField } from '../../kit/text-field.js';
import { UnsavedEntries, UnsureNote } from '../../shared/fields/DraftNotes.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { useEntries } from '../../shared/fields/use-entries.js';

const MAX_CHECKLIST_ITEM_LENGTH = 500;

/** In percent. */
export const checklistProgress = ({ done, total }: TaskChecklistData): number => Math.round((done / total) * 100);

export interface TaskChecklistProps {
  taskId: number;
  source: Source;
  checklist: TaskChecklistData;
  readOnly?: boolean;
  /**
   * Gets the complete checklist from the server's answer, not just the changed item. It is not
   * called when a request fails.
   */
  onChange: (checklist: TaskChecklistData) => void;
}

interface NewItemProps {
  draftKey: string;
  onAdd: (title: string) => Promise<unknown>;
}

/** A separate component, so that typing does not render hundreds of items. */
function NewItem({ draftKey, onAdd }: NewItemProps) {
  const field = useRef<HTMLInputElement>(null);
  const { value, setValue, add, unsaved, isUnsure } = useEntries(draftKey, '', onAdd);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Text of nothing but spaces is not added. The title itself is trimmed later, in onAdd, so the
    // entry keeps what was typed.
    if (!value.trim()) return;
    field.current!.focus(); // the button is disabled when the field is empty, and would lose the focus
    add();
  };
  return (
    <form onSubmit={submit} className="mt-1">
      <UnsavedEntries entries={unsaved} textOf={title => title} />
      <TextField
        ref={field}
        aria-label="New checklist item"
        placeholder="Add an item..."
        problem={lengthProblem('checklist items', value, MAX_CHECKLIST_ITEM_LENGTH)}
        value={value}
        onChange={event => setValue(event.target.value)}
        trailing={
          <IconButton label="Add item" type="submit" size="xs" icon={<Plus />} disabled={!value.trim()} className="-mr-1" />
        }
      />
      <UnsureNote shown={isUnsure} what="the item" />
    </form>
  );
}

export function TaskChecklist({ taskId, source, checklist, readOnly = false, onChange }: TaskChecklistProps) {
  /** The items that are being changed, or are waiting for that. */
  const [busy, setBusy] = useState<readonly number[]>([]);
  // The end of the queue. A ref rather than state, because two clicks may come before the next
  // render and the second must already see the promise of the first.
  const lastChange = useRef<Promise<unknown>>(Promise.resolve());

  /** Changes are sent one after the other: each answer is the whole checklist, so an older one must not come last. */
  const send = (method: string, subpath = '', body?: object): Promise<TaskChecklistData> => {
    // Starts only when the previous change has settled. With ticks on items 1 and 2, the PATCH for
    // 2 leaves after the answer for 1 has been passed to onChange.
    const change = lastChange.current.then(async () => {
      const path = `/scrum/api/tasks/${taskId}/checklist-items${subpath}`;
      const changed = readChecklist(requireRecord(await requestApi({ method, path, source, ...(body && { body }) })));
      onChange(changed);
      notifyTaskUpdated(taskId, source);
      return changed;
    });
    // The queue continues from a copy that swallows the error, as a rejected promise here would
    // make every later change fail unsent. The caller gets the original promise and so still
    // learns of the failure.
    lastChange.current = change.catch(() => {});
    return change;
  };
  // Runs one tick or deletion while its item is marked as busy. Other items stay usable; their
  // requests wait in the queue of send.
  const change = async (id: number, request: () => Promise<unknown>) => {
    // The controls of a busy item have only aria-disabled, which keeps the focus but lets clicks
    // through, so they are stopped here.
    if (busy.includes(id)) return;
    // Both updates work on the latest list, since other items may become busy or free during the
    // wait; the list captured by this call would bring back old entries.
    setBusy(now => [...now, id]);
    await saveWithToast(() => saveKeepingRows(request));
    setBusy(now => now.filter(other => other !== id));
  };
  // The PATCH names the item but not the wanted state, so it flips whatever the server holds. The
  // state read from the answer tells flipTo whether done was reached. Example: a tick is wanted,
  // but a colleague has already ticked the item; the first request unticks it, and a second one
  // ticks it again.
  const tick = (id: number, done: boolean) =>
    change(id, () =>
      flipTo(done, async () => {
        const { groups } = await send('PATCH', `/${id}`);
        // Undefined when the answer no longer contains the item, for example because somebody
        // deleted it.
        return groups.flatMap(({ items }) => items).find(item => item.id === id)?.is_completed;
      }),
    );

  const { total, done, groups } = checklist;
  // Headings appear only with at least two groups and at least one item among them. A group
  // without a visible heading still has its name as aria-label.
  const named = groups.length > 1 && groups.some(({ items }) => items.length > 0);
  const settled = useSettled(groups);
  /** A deleted item leaves a gap until the user is done. Otherwise the next click would hit the next item. */
  const rowsOf = ({ id, items }: (typeof groups)[number], place: number) => {
    // Groups without an id are matched by their position, because a search for null would find the
    // first such group for all of them.
    const former = id === null ? settled[place] : settled.find(group => group.id === id);
    // A Map keeps the place of a key that is set again, so current items replace their former rows
    // where they stood and new ones go to the end. Settled items 1, 2, 3 and current items 1, 3, 4
    // give 1, 2 (gone), 3, 4. Without a former group the Map starts empty.
    const rows = new Map(former?.items.map(item => [item.id, { ...item, isGone: true }]));
    for (const item of items) rows.set(item.id, { ...item, isGone: false });
    return [...rows.values()];
  };
  return (
    <SectionCard
      title="Checklist"
      icon={<ListChecks />}
      count={total}
      actions={
        <span className="pr-1.5 tabular-nums">
          {done} of {total} done
        </span>
      }
    >
      {total > 0 && <Progress label="Checklist" value={checklistProgress(checklist)} className="mb-2" />}
      {groups.map((group, i) => (
        <section key={group.id ?? `group ${i}`} aria-label={group.name || undefined}>
          {named && group.name && <h3 className="pt-1.5 pb-0.5 text-sm font-medium text-muted-foreground">{group.name}</h3>}
          <ul className="-mx-1">
            {rowsOf(group, i).map(({ id, label, is_completed, isGone }) => (
              <li key={id} className={cx('group flex items-start rounded-md px-1 hover:bg-hover', isGone && 'invisible')}>
                <span className="relative mt-[7px] mr-2 flex">
                  {/* The checkbox stays mounted under the spinner, as it would otherwise lose the focus. */}
                  <Checkbox
                    aria-label={`Complete ${label}`}
                    checked={is_completed}
                    disabled={readOnly}
                    aria-disabled={busy.includes(id) || undefined}
                    className={cx(busy.includes(id) && 'opacity-0')}
                    onCheckedChange={() => void tick(id, !is_completed)}
                  />
                  {busy.includes(id) && <Spinner className="absolute inset-0 text-muted-foreground" />}
                </span>
                <span
                  dir="auto"
                  className={cx(
                    'min-w-0 flex-1 text-left select-text py-1 [overflow-wrap:anywhere]',
                    is_completed && 'text-muted-foreground line-through',
                  )}
                >
                  {label}
                </span>
                {!readOnly && (
                  <IconButton
                    label={`Delete ${label}`}
                    size="sm"
                    icon={<Trash2 />}
                    aria-disabled={busy.includes(id) || undefined}
                    onClick={() => void change(id, () => send('DELETE', `/${id}`))}
                    className="mt-0.5 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                  />
                )}
              </li>
            ))}
          </ul>
        </section>
      ))}
      {!readOnly && (
        <NewItem draftKey={`checklist task ${source} ${taskId}`} onAdd={title => send('POST', '', { title: title.trim() })} />
      )}
    </SectionCard>
  );
}
