// Which fields the page's readers look for in the servers' answers, and do not find. Its readers fill in what is missing, so the
// app never complains: here every look at an answer is noted.

/** Looked at to tell a failure from an answer, or by JavaScript itself. */
const NOT_NEEDED = ['success', 'error', 'message', 'then', 'toJSON'];

/** Status options alone have a color, and comments have one date or the other. */
const NOT_IN_ALL = /filterOptions\.(assignee|task_type)\[\]\.color$|comments\[\]\.created$/;

export interface AnswerFields {
  /** The same answer, which notes what is looked for in it. */
  watch(answer: unknown, request: string): unknown;
  /** Fields that no answer had, as "/path: rows[].field". One that some records have may be missing in others. */
  missing(): string[];
  /** Lists without an entry in any answer: nothing can be said about their fields. */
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
