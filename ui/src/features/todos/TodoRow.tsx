/*
 * Renders one to-do as a list row with a checkbox, a label that is edited in place, a time and a
 * delete button. The row keeps no state of its own: the item, its sending state and the clock come
 * in as props, and each change goes out through `tick`, `rename` or `remove` with the whole item.
 */
import { Trash2 } from 'lucide-react';
import { Checkbox } from '../../kit/checkbox.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { InlineTextField } from '../../shared/fields/InlineTextField.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { timeAgo } from '../../shared/format/format-time.js';
import { validateTodo, type TodoItem } from './todos.js';
import type { Todos } from './use-todos.js';

function TodoTime({ item: { is_completed, completed_at, created }, now }: { item: TodoItem; now: number }) {
  // A completed item shows when it was done, an open one when it was added. If that gives no time,
  // the row has none, and the null check also keeps `toISOString` from throwing on an invalid
  // date.
  const time = parseServerTime(is_completed ? completed_at : created);
  if (time === null) return null;
  return (
    <time
      dateTime={new Date(time).toISOString()}
      title={`${is_completed ? 'Done' : 'Added'} ${new Date(time).toLocaleString()}`}
      className="flex-none text-sm leading-7 text-muted-foreground tabular-nums @max-[360px]:hidden"
    >
      {is_completed && 'Done '}
      {timeAgo(time, now)}
    </time>
  );
}

export interface TodoRowProps extends Pick<Todos, 'tick' | 'rename' | 'remove'> {
  item: TodoItem;
  /**
   * True while a change to this item is being sent, as tracked by the list's owner.
   */
  sending: boolean;
  /**
   * Passed in, so that all rows measure their age from the same moment.
   */
  now: number;
}

export function TodoRow({ item, sending, now, tick, rename, remove }: TodoRowProps) {
  const { label, is_completed } = item;
  return (
    <li className="group/todo flex items-start gap-1 rounded-md px-2 py-0.5 hover:bg-hover">
      <Checkbox
        aria-label={`Mark ${label} as ${is_completed ? 'not done' : 'done'}`}
        checked={is_completed}
        aria-disabled={sending} // unlike `disabled`, this keeps the focus
        className="mt-[7px]"
        onCheckedChange={() => void tick(item)}
      />
      <InlineTextField
        ariaLabel="To-do"
        value={label}
        validate={validateTodo}
        onSave={text => rename(item, text)}
        wrap
        // With several lines of text, the checkbox lines up with the first.
        className={cx(
          'flex-1 hover:bg-transparent [button&]:py-[3px] [&>.invisible]:py-[3px]',
          is_completed && 'text-muted-foreground line-through',
        )}
      />
      <TodoTime item={item} now={now} />
      <IconButton
        size="sm"
        label="Delete"
        aria-label={`Delete ${label}`}
        icon={<Trash2 />}
        onClick={() => void remove(item)}
        className="mt-0.5 opacity-0 group-hover/todo:opacity-100 focus-visible:opacity-100"
      />
    </li>
  );
}
