import { useEffect, useRef, useState } from 'react';
import { useAnswer } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { addTodo, deleteTodo, listTodos, sortedTodos, updateTodo, validateTodo, type TodoItem } from './todos.js';

const TODO_LINGER_MS = 700;

const NONE: ReadonlySet<number> = new Set();
const withId = (ids: ReadonlySet<number>, id: number) => new Set([...ids, id]);
const withoutId = (ids: ReadonlySet<number>, id: number) => new Set([...ids].filter(other => other !== id));

export function useTodos() {
  const { value, error, loading, reload } = useAnswer(listTodos, []);
  /** Null until the first answer. */
  const [items, setItems] = useState<readonly TodoItem[] | null>(null);
  const [taken, setTaken] = useState(value);
  if (value !== taken) {
    setTaken(value);
    if (value) setItems(value);
  }
  /** Ticked, and not answered yet. */
  const [sending, setSending] = useState(NONE);
  const [lingering, setLingering] = useState(NONE);
  const [clearing, setClearing] = useState(false);

  const timers = useRef(new Set<ReturnType<typeof setTimeout>>());
  useEffect(() => {
    const pending = timers.current;
    return () => pending.forEach(clearTimeout);
  }, []);
  function linger(id: number) {
    setLingering(ids => withId(ids, id));
    const timer = setTimeout(() => {
      timers.current.delete(timer);
      setLingering(ids => withoutId(ids, id));
    }, TODO_LINGER_MS);
    timers.current.add(timer);
  }

  const replace = (item: TodoItem) => setItems(all => all && all.map(other => (other.id === item.id ? item : other)));

  /** False when the text has to stay where it was typed. */
  async function add(text: string): Promise<boolean> {
    const problem = validateTodo(text);
    if (problem) {
      toast.error(problem);
      return false;
    }
    try {
      const item = await addTodo(text.trim());
      if (items) setItems(all => all && [...all, item]);
      else reload(); // the others did not load
      return true;
    } catch (e) {
      toast.error(sentenceOf(e) || 'Could not add the to-do');
      return false;
    }
  }

  async function tick(item: TodoItem) {
    const { id } = item;
    if (sending.has(id)) return;
    const is_completed = !item.is_completed;
    setSending(ids => withId(ids, id));
    if (is_completed) linger(id);
    replace({ ...item, is_completed, completed_at: is_completed ? new Date().toISOString() : null });
    const saved = await saveWithToast(async () => replace(await updateTodo(id, { is_completed })));
    if (!saved) replace(item);
    setSending(ids => withoutId(ids, id));
  }

  /** The field that was typed in tells of a failure. */
  const rename = async ({ id }: TodoItem, label: string) => replace(await updateTodo(id, { label: label.trim() }));

  async function remove({ id }: TodoItem) {
    setItems(all => all && all.filter(other => other.id !== id));
    if (!(await saveWithToast(() => deleteTodo(id)))) reload();
  }

  async function clearCompleted() {
    setClearing(true);
    for (const { id } of items?.filter(item => item.is_completed) ?? []) await saveWithToast(() => deleteTodo(id));
    setClearing(false);
    reload();
  }

  return {
    items,
    ...sortedTodos(items ?? [], lingering),
    ...{ error, loading, sending, clearing, reload, add, tick, rename, remove, clearCompleted },
  };
}
export type Todos = ReturnType<typeof useTodos>;
