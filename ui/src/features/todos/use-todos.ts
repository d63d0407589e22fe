import { useRef, useState } from 'react';
import { useAnswerInSight } from '../../api/answer.js';
import { saveKeepingRows, usePlaces } from '../../api/user-busy.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { addTodo, deleteTodo, listTodos, sortedTodos, tickTodo, renameTodo, validateTodo, type TodoItem } from './todos.js';

type Tick = Pick<TodoItem, 'id' | 'is_completed' | 'completed_at'>;

const NONE: ReadonlySet<number> = new Set();
const withId = (ids: ReadonlySet<number>, id: number) => new Set([...ids, id]);
const withoutId = (ids: ReadonlySet<number>, id: number) => new Set([...ids].filter(other => other !== id));

export function useTodos() {
  const { value, error, loading, reload, patch } = useAnswerInSight(listTodos, [], { isAbout: ({ kind }) => kind === 'to-do' });
  // Changes that the server has not confirmed yet are applied on top of the list, so that a reload does not undo them on screen.
  const [ticked, setTicked] = useState<readonly Tick[]>([]);
  const [deleting, setDeleting] = useState(NONE);
  const items = value
    ?.filter(({ id }) => !deleting.has(id))
    .map(item => ({ ...item, ...ticked.find(({ id }) => id === item.id) }));
  const sending = new Set(ticked.map(({ id }) => id));
  const placeOf = usePlaces(value);
  const [clearing, setClearing] = useState(false);
  /** Items that were opened again while the completed ones are being cleared. */
  const reopened = useRef(new Set<number>());

  /** Takes from an answer only the fields that it is about, as the others may have been changed since. */
  const change = (id: number, fields: Partial<TodoItem>) =>
    patch(all => all.map(item => (item.id === id ? { ...item, ...fields } : item)));
  const drop = (id: number) => patch(all => all.filter(other => other.id !== id));

  async function add(text: string): Promise<void> {
    const problem = validateTodo(text);
    if (problem) throw new Error(problem);
    const item = await addTodo(text.trim());
    if (items) patch(all => [...all.filter(({ id }) => id !== item.id), item]);
    else reload(); // the rest of the list has not loaded
  }

  async function tick(item: TodoItem) {
    const { id } = item;
    if (sending.has(id)) return;
    const is_completed = !item.is_completed;
    const shown = { id, is_completed, completed_at: is_completed ? new Date().toISOString() : null };
    setTicked(now => [...now, shown]);
    if (!is_completed) reopened.current.add(id);
    await saveWithToast(async () => {
      const { completed_at } = await saveKeepingRows(() => tickTodo(id, is_completed));
      change(id, { is_completed, completed_at });
    });
    setTicked(now => now.filter(other => other !== shown));
  }

  /** A failure is left to the inline field, which shows it and opens again with the text. */
  async function rename({ id }: TodoItem, text: string) {
    const { label } = await renameTodo(id, text.trim());
    change(id, { label });
  }

  async function remove({ id }: TodoItem) {
    setDeleting(ids => withId(ids, id));
    if (await saveWithToast(() => deleteTodo(id))) drop(id);
    else reload();
    setDeleting(ids => withoutId(ids, id));
  }

  /** Deletes what is shown as done, unless it has been opened again, here or on another computer. */
  async function clearCompleted() {
    setClearing(true);
    reopened.current.clear();
    const shown = new Set(items?.filter(item => item.is_completed).map(({ id }) => id));
    let current: readonly TodoItem[] = [];
    await saveWithToast(async () => {
      current = await listTodos();
    });
    for (const { id, is_completed } of current) {
      const isDone = shown.has(id) && is_completed && !reopened.current.has(id);
      if (isDone && (await saveWithToast(() => deleteTodo(id)))) drop(id);
    }
    setClearing(false);
    reload();
  }

  return {
    items,
    ...sortedTodos(items ?? [], placeOf),
    error,
    loading,
    sending,
    clearing,
    reload,
    add,
    tick,
    rename,
    remove,
    clearCompleted,
  };
}
export type Todos = ReturnType<typeof useTodos>;
