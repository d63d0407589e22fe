// The key of a draft names its field and ends with the record and its server: "comment task qd 4". Three kinds of drafts have a
// mark before that. This format must not change, since users have stored drafts with such keys.

const withoutMark = (key: string) => key.slice(key.indexOf(' ') + 1);

/** `record` is the record with its server, such as "task qd 4". */
export const isOfRecord = (key: string, record: string): boolean => key.endsWith(` ${record}`);

/** For a draft that belongs to one state of its record, such as the newest commit: "@a1b2c3 commit task qd 4". */
export const stateKey = (state: string | undefined, key: string): string => `@${state} ${key}`;
export const isSameInOtherState = (key: string, other: string): boolean =>
  other !== key && other.startsWith('@') && withoutMark(other) === withoutMark(key);

/** For what was taken out of the field `key` and is not saved yet, with its time: "+1767225600000 checklist task qd 4". */
export const entryKey = (enteredAt: number, key: string): string => `+${enteredAt} ${key}`;
export const isEntryOf = (entry: string, key: string): boolean => entry.startsWith('+') && withoutMark(entry) === key;

/** For an edit that the server has not confirmed yet: "field /scrum/api/tasks/4/title task qd 4". */
export const fieldEditKey = (path: string, record: string): string => `field ${path} ${record}`;
export const isFieldEdit = (key: string): boolean => key.startsWith('field ');
