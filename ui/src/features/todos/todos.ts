// The user's own list. The main process sends these calls to the desktop server, whatever project is current.
import { apiGet, requestApi } from '../../api/request.js';

export const TODO_MAX_LENGTH = 500;

export interface TodoItem {
  id: number;
  label: string;
  is_completed: boolean;
  completed_at: string | null;
  created: string;
  /** The order of open items. */
  position: number;
}

const PATH = '/scrum/api/todos';
export const listTodos = () => apiGet<TodoItem[]>(PATH);
export const addTodo = (label: string) => requestApi<TodoItem>({ method: 'POST', path: PATH, body: { label } });
export const updateTodo = (id: number, change: { is_completed: boolean } | { label: string }) =>
  requestApi<TodoItem>({ method: 'PATCH', path: `${PATH}/${id}`, body: change });
export const deleteTodo = (id: number) => requestApi<unknown>({ method: 'DELETE', path: `${PATH}/${id}` });

/** What is wrong with a text, in words for the user. */
export function validateTodo(text: string): string | null {
  const { length } = text.trim();
  if (length === 0) return 'Enter the to-do text.';
  return length > TODO_MAX_LENGTH ? `Keep the to-do under ${TODO_MAX_LENGTH} characters.` : null;
}

const byPosition = (a: TodoItem, b: TodoItem) => a.position - b.position;
const completedAt = ({ completed_at }: TodoItem) => completed_at ?? '';

/** Items that were ticked just now stay among the open ones for a moment. */
export function sortedTodos(items: readonly TodoItem[], lingering: ReadonlySet<number>) {
  const isOpen = ({ id, is_completed }: TodoItem) => !is_completed || lingering.has(id);
  return {
    open: items.filter(isOpen).sort(byPosition),
    completed: items
      .filter(item => !isOpen(item))
      .sort((a, b) => {
        const [one, other] = [completedAt(a), completedAt(b)];
        return one === other ? byPosition(a, b) : one > other ? -1 : 1;
      }),
  };
}
