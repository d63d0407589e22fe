import { useEffect, useRef, useState } from 'react';
import { ChevronRight, CircleCheck, ListTodo } from 'lucide-react';
import { Count } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { EmptyState } from '../../kit/empty-state.js';
import { InlineError } from '../../kit/inline-error.js';
import { Progress } from '../../kit/progress.js';
import { Skeleton } from '../../kit/skeleton.js';
import { isTyped } from '../../shared/shortcuts/dispatch.js';
import { ToneCallout } from '../../shared/format/tone-widgets.js';
import { useNow } from '../../shared/format/use-now.js';
import { TodoAddBox } from './TodoAddBox.js';
import { TodoRow } from './TodoRow.js';
import { useTodos } from './use-todos.js';

const TODO_FOCUS_KEY = 'n';

/** The user's own checklist. */
export function TodosView() {
  const todos = useTodos();
  const { items, open, completed, error, loading, sending, clearing, reload, add, tick, rename, remove, clearCompleted } = todos;
  const [showsCompleted, setShowsCompleted] = useState(false);
  const now = useNow(60_000);
  const input = useRef<HTMLInputElement>(null);

  // The box promises this key, so it is the list's as long as that is in sight. Only in the pane beside it the key has its
  // usual meaning.
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey } = event;
      if (key.toLowerCase() !== TODO_FOCUS_KEY || ctrlKey || metaKey || altKey) return;
      if (isTyped(event) || !input.current?.checkVisibility()) return;
      const pane = (event.target as Element).closest('[role="tabpanel"]');
      if (pane && !pane.contains(input.current)) return;
      event.preventDefault();
      input.current.focus();
    };
    document.addEventListener('keydown', press);
    return () => document.removeEventListener('keydown', press);
  }, []);

  const rows = (of: typeof open) => (
    <ul>
      {of.map(item => (
        <TodoRow key={item.id} item={item} sending={sending.has(item.id)} now={now} {...{ tick, rename, remove }} />
      ))}
    </ul>
  );

  const total = items?.length ?? 0;
  const done = items?.filter(item => item.is_completed).length ?? 0;
  return (
    <div className="@container h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[720px] flex-col px-6 pb-8">
        <header className="sticky top-0 z-10 -mx-2 flex flex-col gap-3 bg-background px-2 pt-4 pb-3">
          <div className="flex h-7 items-center gap-3">
            <h1 className="text-lg font-semibold">To-dos</h1>
            <p className="truncate text-muted-foreground @max-[520px]:hidden">Personal, not linked to any task</p>
            {total > 0 && (
              <div className="ml-auto flex flex-none items-center gap-2 text-muted-foreground tabular-nums">
                {done} of {total} done
                <Progress label="Completed" value={(done / total) * 100} className="w-20" />
              </div>
            )}
          </div>
          <TodoAddBox input={input} onAdd={add} />
        </header>

        {error && (
          <InlineError message={`Could not load your to-dos: ${error}`} onRetry={reload} retrying={loading} className="mb-3" />
        )}
        {!items && !error && (
          <div aria-busy className="flex flex-col gap-2">
            {[0, 1, 2].map(row => (
              <Skeleton key={row} className="h-6" />
            ))}
          </div>
        )}
        {items && total === 0 && (
          <EmptyState
            icon={<ListTodo />}
            title="Nothing on your list"
            hint="Jot down anything you need to remember. Only you can see it, on every device you sign in to."
          />
        )}
        {total > 0 && (
          <section aria-labelledby="open-todos">
            <h2 id="open-todos" className="flex h-8 items-center gap-2 px-2 font-medium">
              Open <Count>{open.length}</Count>
            </h2>
            {open.length > 0 ? (
              rows(open)
            ) : (
              <ToneCallout tone="ok" icon={<CircleCheck />}>
                All done. Everything on your list is checked off.
              </ToneCallout>
            )}
          </section>
        )}
        {completed.length > 0 && (
          <section aria-label="Completed" className="mt-4">
            <header className="flex h-8 items-center gap-2">
              <button
                type="button"
                aria-expanded={showsCompleted}
                onClick={() => setShowsCompleted(!showsCompleted)}
                className="flex h-full items-center gap-2 rounded-md px-2 font-medium select-none"
              >
                <ChevronRight className={cx('text-muted-foreground transition-transform', showsCompleted && 'rotate-90')} />
                Completed <Count>{completed.length}</Count>
              </button>
              <Button kind="quiet" size="sm" busy={clearing} onClick={() => void clearCompleted()} className="ml-auto">
                Clear all
              </Button>
            </header>
            {showsCompleted && rows(completed)}
          </section>
        )}
      </div>
    </div>
  );
}
