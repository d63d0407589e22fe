// Notes which fields the app's readers look for in the servers' answers and do not find. The readers themselves replace a missing
// field by a default, so the app never complains.

/** Read to tell an error from an answer, or by JavaScript itself. */
const NOT_NEEDED = ['success', 'error', 'message', 'then', 'toJSON'];

/** Only status options have a color, and comments have either of two dates. */
const NOT_IN_ALL = /filterOptions\.(assignee|task_type)\[\]\.color$|comments\[\]\.created$/;

export interface AnswerFields {
  /** Returns the same answer, and notes which of its fields are read. */
  watch(answer: unknown, request: string): unknown;
  /** Fields that no answer had, as "/path: rows[].field". A field that some records have does not count. */
  missing(): string[];
  /** Lists that were empty in every answer, so that nothing is known about their fields. */
  empty(): string[];
}

/** Records by id, and those in a list, have one place together. */
const placeOf = (parent: string, name: string, isList: boolean) => {
  if (isList) return `${parent}[]`;
  const own = /^\d+$/.test(name) ? '<id>' : name;
  return parent.endsWith(': ') ? parent + own : `${parent}.${own}`;
};

export function answerFields(): AnswerFields {
  const missing = new Set<string>();
  const found = new Set<string>();
  const empty = new Set<string>();
  const filled = new Set<string>();

  function watched(value: unknown, place: string): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const isList = Array.isArray(value);
    if (isList) (value.length > 0 ? filled : empty).add(place);
    return new Proxy(value, {
      get(target, name) {
        const field: unknown = Reflect.get(target, name);
        if (typeof name === 'symbol' || typeof field === 'function') return field;
        const own = placeOf(place, name, isList);
        if (!isList && !NOT_NEEDED.includes(name)) (field === undefined ? missing : found).add(own);
        return watched(field, own);
      },
    });
  }

  return {
    watch: (answer, request) => watched(answer, `${request}: `),
    missing: () => [...missing].filter(place => !found.has(place) && !NOT_IN_ALL.test(place)),
    empty: () => [...empty].filter(place => !filled.has(place)),
  };
}
