/*
 * Keeps a personal to-do list for each caller. Reading and creating go through own, which filters
 * by user and sorts by position; changing and deleting go through ownTodo, which turns away the
 * items of others. To-dos pass through shown on their way out, which takes the owner's id off.
 */
import { Refusal } from '../core/refusal.js';
import { del, get, patch, post, type Call, type Family } from '../core/route.js';
import type { Id, Todo } from '../records.js';

/** Everybody's own short list. */
export const todos: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [
    get('/scrum/api/todos', call => own(call).map(shown)),
    post('/scrum/api/todos', create),
    patch('/scrum/api/todos/#id', change),
    del('/scrum/api/todos/#id', call => call.world.todos.remove(ownTodo(call).id)),
  ],
};

type Stored = Todo & { user_id: Id };

const shown = ({ user_id: _user, ...todo }: Stored): Todo => todo;

const own = ({ world, person }: Call) =>
  world.todos.where(todo => todo.user_id === person.id).sort((one, other) => one.position - other.position);

function ownTodo(call: Call & { ids: { id: Id } }): Stored {
  const todo = call.world.todos.need(call.ids.id);
  // Other people's items are reported as missing, not as forbidden.
  if (todo.user_id !== call.person.id) throw new Refusal(404, 'To-do not found.');
  return todo;
}

function create(call: Call): Todo {
  const { body, world, person, clock } = call;
  // One past the highest position, as own sorts ascending: 1, 2, 5 gives 6, and an empty list
  // gives 1.
  const position = (own(call).at(-1)?.position ?? 0) + 1;
  const label = body.line('label', 500);
  return shown(
    world.todos.add({ user_id: person.id, label, is_completed: false, completed_at: null, created: clock.iso(), position }),
  );
}

function change(call: Call & { ids: { id: Id } }): Todo {
  const { body, clock } = call;
  const todo = ownTodo(call);
  if (body.has('label')) todo.label = body.line('label', 500);
  if (body.has('is_completed')) {
    todo.is_completed = body.flag('is_completed');
    // Follows the flag: sending true again sets a new time, and false clears it.
    todo.completed_at = todo.is_completed ? clock.iso() : null;
  }
  return shown(todo);
}
