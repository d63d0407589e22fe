/*
 * Shows the action items of a wiki page, open ones first, with a form below for those who may
 * edit. A change goes to the server first: ticking an item then patches it in the loaded list,
 * adding one loads the list again, and removing one only hides its row. The group a row belongs to
 * comes from usePlaces, while its checkbox and the reported count come from the item itself.
 */
import { useEffect, useId, useRef, useState, type FormEvent } from 'react';
import { Trash2 } from 'lucide-react';
import { lengthProblem } from '#contract/text.js';
import type { Source } from '../../../api/source.js';
import { usePlaces } from '../../../api/user-busy.js';
import type { WikiActionItem } from '../../../api/wiki-records.js';
import { deleteWikiActionItem, saveWikiActionItem, setWikiActionItemDone, wikiActionItems } from '../../../api/wiki-teamwork.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { cx } from '../../../kit/cx.js';
import { DateField } from '../../../kit/date-field.js';
import { IconButton } from '../../../kit/icon-button.js';
import { TextField } from '../../../kit/text-field.js';
import { ViewState } from '../../../kit/view-state.js';
import { UnsavedEntries, UnsureNote } from '../../../shared/fields/DraftNotes.js';
import { useEntries } from '../../../shared/fields/use-entries.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { formatDueDate } from '../../../shared/format/dates.js';
import { dotted, PanelNote, PanelPlaceholder } from './panel-parts.js';
import { PersonSelect } from './PersonSelect.js';
import { usePanelList, type PanelPage } from './use-panel-list.js';

/**
 * Stands for nobody in the select, whose values are text. The form turns it into null before it
 * saves.
 */
const NO_ASSIGNEE = 'nobody';
const MAX_TEXT_CHARS = 500;

interface ActionRowProps {
  item: WikiActionItem;
  source: Source;
  /**
   * Decides about the Remove button only; the checkbox is there without it.
   */
  canEdit: boolean;
  /** Called when the server has saved the change. */
  onDone: (isDone: boolean) => void;
}

/**
 * Both actions change what is shown only after the server has agreed, so a failed request leaves
 * the row as it was. The new state is the opposite of is_done, not what the checkbox reports.
 */
function ActionRow({ item: { id, text, is_done, assignee, due_date }, source, canEdit, onDone }: ActionRowProps) {
  // Ticking and removing share one saver, whereas a comment has one for each of its actions.
  const [, save] = useSaving();
  // A removed row leaves a gap until the list is loaded again, so that the next click does not hit another row.
  const [isRemoved, setIsRemoved] = useState(false);
  // Links the checkbox to the item's text, because its own label says only what a click does, not
  // to which item.
  const textId = useId();
  // Without a due date the second fact is falsy, instead of a "Due" with nothing after it.
  const facts = dotted(assignee, due_date && `Due ${formatDueDate(due_date)}`);
  return (
    <li className={cx('group flex items-start gap-2 px-3 py-1.5 hover:bg-hover', isRemoved && 'invisible')}>
      <Checkbox
        className="mt-[3px]"
        aria-label={is_done ? 'Mark as open' : 'Mark as done'}
        aria-describedby={textId}
        checked={is_done}
        onCheckedChange={() => save(() => setWikiActionItemDone(id, !is_done, source).then(() => onDone(!is_done)))}
      />
      <div className="min-w-0 flex-1 select-text">
        <p id={textId} dir="auto" className={is_done ? 'text-muted-foreground line-through' : undefined}>
          {text}
        </p>
        {facts && <p className="text-sm text-muted-foreground">{facts}</p>}
      </div>
      {canEdit && (
        <IconButton
          size="xs"
          className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
          label="Remove"
          aria-label="Remove action item"
          icon={<Trash2 />}
          onClick={() => save(() => deleteWikiActionItem(id, source).then(() => setIsRemoved(true)))}
        />
      )}
    </li>
  );
}

/**
 * What the form holds before it is sent. The assignee is the select's text, either a user id or
 * NO_ASSIGNEE, and the text is not trimmed yet.
 */
interface ActionEntry {
  text: string;
  assignee: string;
  dueDate: string | null;
}
const NO_ACTION: ActionEntry = { text: '', assignee: NO_ASSIGNEE, dueDate: null };

function ActionForm({ docId, source, onAdded }: { docId: number; source: Source; onAdded: () => void }) {
  // The key names the source as well as the page, so the same page id on the other server has
  // entries of its own.
  const { value, setValue, add, isUnsure, unsaved } = useEntries(`action page ${source} ${docId}`, NO_ACTION, save);
  const field = useRef<HTMLInputElement>(null);
  async function save({ text, assignee, dueDate }: ActionEntry): Promise<void> {
    // The select gives "42" for user 42, which becomes the number 42 here; NO_ASSIGNEE becomes
    // null.
    const assigneeId = assignee === NO_ASSIGNEE ? null : Number(assignee);
    await saveWikiActionItem({ docId, text: text.trim(), assigneeId, dueDate }, source);
    // A failed save throws before this line, so the list is loaded again only when there is
    // something new in it.
    onAdded();
  }
  function submit(event: FormEvent): void {
    event.preventDefault();
    // Spaces alone count as empty, by the same test that disables the button.
    if (!value.text.trim()) return;
    field.current!.focus(); // the button is disabled once the field is empty, and would lose the focus
    add();
  }
  return (
    <form className="grid grid-cols-2 gap-2 border-t p-3" onSubmit={submit}>
      <div className="col-span-2 empty:hidden">
        <UnsureNote shown={isUnsure} what="the item" />
      </div>
      <TextField
        ref={field}
        className="col-span-2"
        aria-label="New action item"
        placeholder="New action item"
        problem={lengthProblem('the action item', value.text, MAX_TEXT_CHARS)}
        value={value.text}
        onChange={event => setValue({ ...value, text: event.target.value })}
      />
      <PersonSelect
        aria-label="Assignee"
        source={source}
        nobody={{ value: NO_ASSIGNEE, label: 'No assignee' }}
        value={value.assignee}
        onChange={assignee => setValue({ ...value, assignee })}
      />
      <DateField
        aria-label="Due date"
        placeholder="Due date"
        value={value.dueDate}
        onChange={dueDate => setValue({ ...value, dueDate })}
      />
      <Button type="submit" kind="primary" className="col-span-2 justify-self-end" disabled={!value.text.trim()}>
        {unsaved.some(entry => entry.isSending) ? 'Adding...' : 'Add'}
      </Button>
      {/* Only what has failed, and below the form: a row for each item that is being saved would move the buttons under the pointer. */}
      <div className="col-span-2 empty:hidden">
        <UnsavedEntries entries={unsaved.filter(entry => !entry.isSending)} textOf={({ text }) => text} />
      </div>
    </form>
  );
}

interface WikiActionsPanelProps extends PanelPage {
  canEdit: boolean;
  /** Called with the number of open items. */
  onCount: (count: number) => void;
}

export function WikiActionsPanel({ docId, source, reloads, canEdit, onCount }: WikiActionsPanelProps) {
  const items = usePanelList(wikiActionItems, { docId, source, reloads });
  // Decides the group of a row. It can differ from the item's current is_done, so a ticked row may
  // still stand among the open ones.
  const placeOf = usePlaces(items.value);
  const open = items.value?.filter(item => !placeOf(item).is_done) ?? [];
  const done = items.value?.filter(item => placeOf(item).is_done) ?? [];
  // Counts by the item's own state and not by the groups: with three open items, ticking one gives
  // 2 even if its row has not moved.
  const openCount = items.value?.filter(item => !item.is_done).length ?? 0;
  // Reports 0 while nothing is loaded. It also runs when onCount is a new function, so a caller
  // that passes a fresh one on each render is called each time.
  useEffect(() => onCount(openCount), [onCount, openCount]);
  // Copies the one item that changed and keeps the other objects and the order of the list.
  const showDone = (id: number, is_done: boolean) =>
    items.patch(list => list.map(item => (item.id === id ? { ...item, is_done } : item)));
  return (
    <ViewState {...items} placeholder={<PanelPlaceholder />}>
      {items.value?.length === 0 ? (
        <PanelNote>No action items on this page.</PanelNote>
      ) : (
        <ul className="py-1.5">
          {[...open, ...done].map(item => (
            <ActionRow key={item.id} item={item} source={source} canEdit={canEdit} onDone={isDone => showDone(item.id, isDone)} />
          ))}
        </ul>
      )}
      {canEdit && <ActionForm docId={docId} source={source} onAdded={items.reload} />}
    </ViewState>
  );
}
