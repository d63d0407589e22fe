import { useRef, useState, type KeyboardEvent } from 'react';
import { searchWorkItems } from '../../api/agent-board.js';
import type { WorkItem } from '../../api/agent-board-records.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';
import { InlineError } from '../../kit/inline-error.js';
import { List, ListRow } from '../../kit/list.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { SearchField } from '../../kit/search-field.js';
import { Segmented } from '../../kit/segmented.js';
import { useSearch } from '../../shared/search/use-search.js';
import { TaskTypeIcon } from '../../shared/tasks/task-badges.js';

const WORK_ITEM_MIN_CHARS = 2;
const WORK_ITEM_DEBOUNCE_MS = 250;
const KINDS = [
  { value: 'any', label: 'Any' },
  { value: 'task', label: 'Task' },
  { value: 'story', label: 'Story' },
  { value: 'epic', label: 'Epic' },
];

interface LinkWorkItemDialogProps {
  open: boolean;
  title: string;
  onOpenChange: (open: boolean) => void;
  /** The caller creates the link and closes the dialog. */
  onPick: (item: WorkItem) => void;
}

/** Finds the task, story or epic to which sessions will be linked. The search text is kept for the next time. */
export function LinkWorkItemDialog({ open, title, onOpenChange, onPick }: LinkWorkItemDialogProps) {
  const [kind, setKind] = useState('any');
  const [text, setText] = useState('');
  const q = text.trim();
  const tooShort = q.length < WORK_ITEM_MIN_CHARS;
  const find = () => searchWorkItems({ q, ...(kind !== 'any' && { kind }) });
  const { hits, error, searching, emptyText } = useSearch(tooShort ? '' : `${kind} ${q}`, find, WORK_ITEM_DEBOUNCE_MS);

  const results = useRef<HTMLDivElement>(null);
  function enterResults(event: KeyboardEvent): void {
    if (event.key !== 'ArrowDown') return;
    event.preventDefault();
    results.current?.querySelector('button')?.focus();
  }
  const hint = tooShort
    ? `Type at least ${WORK_ITEM_MIN_CHARS} characters.`
    : !error && !searching && emptyText('No matching work items.');

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title={title}
        description="Link these agent sessions to a task, story or epic so they show on its AI thread and board."
        className="[--width:560px] [overflow-wrap:anywhere]"
      >
        <Segmented aria-label="Kind" options={KINDS} value={kind} onChange={setKind} className="self-start" />
        <SearchField
          label="Search by title or key, e.g. ABC-14"
          value={text}
          onChange={setText}
          onKeyDown={enterResults}
          className="my-2 flex-none"
        />
        <ScrollArea aria-busy={searching} className="h-64 flex-none rounded-md border">
          {error && <InlineError className="m-2" message={error} />}
          {hint && <p className="py-10 text-center text-muted-foreground">{hint}</p>}
          <List ref={results}>
            {hits?.map(item => (
              <ListRow
                key={item.id}
                mark={<TaskTypeIcon shortName={item.type_short_name} />}
                title={
                  <span className="flex items-baseline gap-2">
                    <span className="flex-none font-mono text-sm text-muted-foreground">{item.key}</span>{' '}
                    <span className="flex-1 truncate">{item.title}</span>{' '}
                    <span className="max-w-32 truncate text-sm text-muted-foreground">{item.project_name}</span>
                  </span>
                }
                onOpen={() => onPick(item)}
              />
            ))}
          </List>
        </ScrollArea>
      </DialogContent>
    </Dialog>
  );
}
