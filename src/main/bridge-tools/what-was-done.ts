// Notes what a tool writes, so that open screens show it, and an agent whose call fails knows that some of it may be done.
import { isAnswerLost } from '../../contract/answers.js';
import type { RecordChange } from '../../contract/bridge.js';
import type { ServerError, ServerRequest, ToolClient } from './client.js';

/** What a write changes, by its path: the record whose id is in brackets, or any of its kind. The first row that fits counts. */
const CHANGED_AT: readonly [path: RegExp, kind: RecordChange['kind']][] = [
  // A new subtask also changes its parent, and a task's subtasks follow it into a sprint. So these two concern all tasks.
  [/^\/scrum\/api\/tasks\/(\d+)(?!\d|\/subtask|\/sprint)/, 'task'],
  [/^\/scrum\/api\/todos/, 'to-do'],
  [/^\/test-lab\/api\/(?:cases|scenarios)/, 'test-case'],
  [/^\/test-lab/, 'defect'],
  [/^\/wiki/, 'wiki'],
  [/^/, 'task'], // a checklist, a sprint or anything new may be shown with any task
];

function changeAt(path: string): RecordChange {
  const [pattern, kind] = CHANGED_AT.find(([pattern]) => pattern.test(path))!;
  return { kind, id: Number(pattern.exec(path)![1]) || undefined };
}

/** Adds to `changed` what is written through the returned client, or may have been because no answer came. */
export function notingChanges(client: ToolClient, changed: RecordChange[]): ToolClient {
  const noting = async <Answer>({ method = 'GET', path }: ServerRequest, answer: Promise<Answer>): Promise<Answer> => {
    const [outcome] = await Promise.allSettled([answer]);
    const mayBeDone = outcome.status === 'fulfilled' || isAnswerLost(outcome.reason as ServerError);
    if (method !== 'GET' && mayBeDone) changed.push(changeAt(path));
    return answer;
  };
  return {
    ...client,
    api: request => noting(request, client.api(request)),
    list: request => noting(request, client.list(request)),
    call: request => noting(request, client.call(request)),
    lab: request => noting(request, client.lab(request)),
  };
}
