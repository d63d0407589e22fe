// Keeps the last answers for views that come and go, such as the details pane. The next view with the same question shows the
// last answer until the server has sent a new one.

/** Enough for all the views between which a user switches. */
const LIMIT = 200;

/** The last one that was kept is at the end. */
const answers = new Map<string, unknown>();

export const keptAnswer = (question: string): unknown => answers.get(question);

export function keepAnswer(question: string, value: unknown): void {
  answers.delete(question);
  answers.set(question, value);
  const [oldest] = answers.keys();
  if (answers.size > LIMIT) answers.delete(oldest!);
}

/** For a change that is saved after its view has closed. */
export function changeKeptAnswer<T>(question: string, change: (value: T) => T): void {
  const kept = answers.get(question);
  if (kept !== undefined) answers.set(question, change(kept as T));
}
