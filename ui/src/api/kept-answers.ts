// The last answers to questions of views that come and go, such as the details pane. The next view that asks the same shows
// the last answer until the server has given a new one.

/** Enough for all that somebody goes back and forth between. */
const LIMIT = 200;

/** The one that was kept last stands at the end. */
const answers = new Map<string, unknown>();

export const keptAnswer = (question: string): unknown => answers.get(question);

export function keepAnswer(question: string, value: unknown): void {
  answers.delete(question);
  answers.set(question, value);
  const [oldest] = answers.keys();
  if (answers.size > LIMIT) answers.delete(oldest!);
}

/** For a change that is saved when its view has gone. */
export function changeKeptAnswer<T>(question: string, change: (value: T) => T): void {
  const kept = answers.get(question);
  if (kept !== undefined) answers.set(question, change(kept as T));
}
