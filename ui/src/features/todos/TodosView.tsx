/*
 * Shows the to-do list with its progress, the box for new items, and the open and completed items
 * in separate sections. All data and actions come from `useTodos`, and the view adds only whether
 * the completed section is unfolded, the current time and the N shortcut. The add box stands
 * outside `ViewState`, so it is there while the list loads, fails or is empty. Both sections draw
 * their rows through the same helper.
 */
import { useEffect, useRef, useState } from 'react';
import { CircleCheck, ListTodo } from 'lucide-react';
import { Callout } from '../../kit/callout.js';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { Disclosure } from '../../kit/disclosure.js';
import { EmptyState } from '../../kit/empty-state.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { Progress } from '../../kit/progress.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { ViewState } from '../../kit/view-state.js';
import { View, ViewHeader } from '../../kit/view.js';
import { isTyped } from '../../shared/shortcuts/dispatch.js';
import { useNow } from '../../shared/format/use-now.js';
import { TodoAddBox } from './TodoAddBox.js';
import { TodoRow } from './TodoRow.js';
import { useTodos } from './use-todos.js';

const TODO_FOCUS_KEY = 'n';
const column = 'mx-auto w-full max-w-[720px] px-4';

/** The user's own checklist. */
export function TodosView() {
  const todos = useTodos();
  const { items, open, completed, error, loading, sending, clearing, reload, add, tick, rename, remove, clearCompleted } = todos;
  const [showsCompleted, setShowsCompleted] = useState(false);
  const now = useNow(60_000);
  // Shared with the add box, which attaches it to its field, so that the shortcut can reach the
  // field.
  const input = useRef<HTMLInputElement>(null);

  // The box shows N as its shortcut, so N focuses it while the list is in sight, unless the user is in the other pane.
  useEffect(() => {
    // Reads the field through the ref at each press, so one listener registered on mount stays
    // correct across renders.
    const press = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey } = event;
      // Lower-casing lets N work with Shift or Caps Lock too. Combinations with Ctrl, Meta or Alt
      // are left to the browser and to other shortcuts.
      if (key.toLowerCase() !== TODO_FOCUS_KEY || ctrlKey || metaKey || altKey) return;
      // Leaves the key alone if another handler has taken it, if it counts as typed text, or if
      // the field is absent or not visible.
      if (event.defaultPrevented || isTyped(event) || !input.current?.checkVisibility()) return;
      // A press inside a tab panel counts only if that panel also holds the field. A press outside
      // any panel, such as on the page body, is accepted.
      const pane = (event.target as Element).closest('[role="tabpanel"]');
      if (pane && !pane.contains(input.current)) return;
      // Without this the same key press would also type an "n" into the field that is about to get
      // the focus.
      event.preventDefault();
      input.current.focus();
    };
    document.addEventListener('keydown', press);
    // Must be given the same function that was added, or the listener would outlive the view.
    return () => document.removeEventListener('keydown', press);
  }, []);

  // Used for both sections. `sending` is looked up by id, so only the rows with a change under way
  // are marked.
  const rows = (of: typeof open) => (
    <ul>
      {of.map(item => (
        <TodoRow key={item.id} item={item} sending={sending.has(item.id)} now={now} tick={tick} rename={rename} remove={remove} />
      ))}
    </ul>
  );

  // Both counts are 0 until the list has loaded. The header shows progress only for a total above
  // 0, which also avoids dividing by zero: 3 done of 4 gives 75.
  const total = items?.length ?? 0;
  const done = items?.filter(item => item.is_completed).length ?? 0;
  return (
    <View>
      <ViewHeader
        title="To-dos"
        count={<span className="@max-[520px]:hidden">Personal, not linked to any task</span>}
        actions={
          total > 0 && (
            <span className="flex items-center gap-2 text-sm text-muted-foreground tabular-nums">
              {done} of {total} done
              <Progress label="Completed" value={(done / total) * 100} className="w-20 @max-[320px]:hidden" />
            </span>
          )
        }
      />
      <div className={cx(column, 'flex-none pt-4 pb-2')}>
        <TodoAddBox input={input} onAdd={add} />
      </div>
      <ViewState
        value={items}
        error={error && `Could not load your to-dos: ${error}`}
        loading={loading}
        reload={reload}
        placeholder={
          <div className={column}>
            <RowsPlaceholder rows={3} />
          </div>
        }
        empty={
          total === 0 && (
            <EmptyState
              icon={<ListTodo />}
              title="Nothing on your list"
              hint="Jot down anything you need to remember. Only you can see it, on every device you sign in to."
            />
          )
        }
      >
        <ScrollArea className="flex-1">
          <div className={cx(column, 'pb-8')}>
            <section aria-labelledby="open-todos">
              <h2 id="open-todos" className="flex h-8 items-center gap-1.5 px-2 font-medium">
                Open <span className="font-normal text-muted-foreground tabular-nums">{open.length}</span>
              </h2>
              {open.length > 0 ? (
                rows(open)
              ) : (
                <Callout tone="ok" icon={<CircleCheck />}>
                  All done. Everything on your list is checked off.
                </Callout>
              )}
            </section>
            {completed.length > 0 && (
              <Disclosure
                title="Completed"
                count={completed.length}
                open={showsCompleted}
                onOpenChange={setShowsCompleted}
                className="mt-4 *:first:pl-2"
                trailing={
                  <Button kind="quiet" size="sm" busy={clearing} onClick={() => void clearCompleted()}>
                    Clear all
                  </Button>
                }
              >
                {rows(completed)}
              </Disclosure>
            )}
          </div>
        </ScrollArea>
      </ViewState>
    </View>
  );
}
