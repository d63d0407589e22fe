// The user's own list. It is always on the desktop server, whatever project is current.
import { SOURCE_DESKTOP, type ApiRequest } from '#contract/data.js';
import { lengthProblem } from '#contract/text.js';
import { anyText, flagOf, integer, record, textOrNull } from '../../api/readers.js';
import { apiList, requireRecord, requestApi } from '../../api/request.js';
import { sendFieldEdit } from '../../stores/field-edits.js';

export const TODO_MAX_LENGTH = 500;

const readTodo = record({
  id: integer,
  label: anyText,
  is_completed: flagOf,
  completed_at: textOrNull,
  created: anyText,
  /** The order of open items. */
  position: integer,
});
export type TodoItem = ReturnType<typeof readTodo>;

const PATH = '/scrum/api/todos';
const read = (answer: unknown) => readTodo(requireRecord(answer));
const changeOf = (id: number, body: object): ApiRequest => ({
  method: 'PATCH',
  path: `${PATH}/${id}`,
  body,
  source: SOURCE_DESKTOP,
});

export const listTodos = () => apiList(PATH, SOURCE_DESKTOP, readTodo);
export const addTodo = async (label: string) =>
  read(await requestApi({ method: 'POST', path: PATH, body: { label }, source: SOURCE_DESKTOP }));
export const tickTodo = async (id: number, is_completed: boolean) => read(await requestApi(changeOf(id, { is_completed })));
export const renameTodo = async (id: number, label: string) =>
  read(await sendFieldEdit(`todo ${SOURCE_DESKTOP} ${id}`, changeOf(id, { label }), label));
export const deleteTodo = (id: number) => requestApi({ method: 'DELETE', path: `${PATH}/${id}`, source: SOURCE_DESKTOP });

/** What is wrong with a text, in words for the user. */
export function validateTodo(text: string): string | null {
  return text.trim() ? lengthProblem('the to-do', text, TODO_MAX_LENGTH) : 'Enter the to-do text.';
}

const byPosition = (a: TodoItem, b: TodoItem) => a.position - b.position;
const completedAt = ({ completed_at }: TodoItem) => completed_at ?? '';

/** Sorts each item by the version that `placeOf` returns, which may be from before the newest ticks. */
export function sortedTodos(items: readonly TodoItem[], placeOf: (item: TodoItem) => TodoItem) {
  const byCompletion = (a: TodoItem, b: TodoItem) => completedAt(placeOf(b)).localeCompare(completedAt(placeOf(a)));
  return {
    open: items.filter(item => !placeOf(item).is_completed).sort(byPosition),
    completed: items.filter(item => placeOf(item).is_completed).sort((a, b) => byCompletion(a, b) || byPosition(a, b)),
  };
}
