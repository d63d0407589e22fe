// A tool of the bridge is named after what it does, as in "create_task". The verb decides whether an agent with read-only access
// gets the tool, and in which words the user is told of a call.

export type VerbForms = readonly [order: string, running: string, done: string];

interface Verb {
  /** Read-only access depends on this: a tool that changes anything must not be marked "read" or "search". */
  readonly does: 'read' | 'search' | 'create' | 'update' | 'delete';
  /** The words in which the user is told of a call. Without them, the tool's own word is shown. */
  readonly forms?: VerbForms;
}

const VERBS = {
  list: { does: 'search', forms: ['List', 'Listing', 'Listed'] },
  get: { does: 'read', forms: ['Read', 'Reading', 'Read'] },
  search: { does: 'search', forms: ['Search', 'Searching', 'Searched'] },
  create: { does: 'create', forms: ['Create', 'Creating', 'Created'] },
  add: { does: 'create', forms: ['Add', 'Adding', 'Added'] },
  update: { does: 'update', forms: ['Update', 'Updating', 'Updated'] },
  set: { does: 'update', forms: ['Set', 'Setting', 'Set'] },
  delete: { does: 'delete', forms: ['Delete', 'Deleting', 'Deleted'] },
  complete: { does: 'update', forms: ['Complete', 'Completing', 'Completed'] },
  start: { does: 'update', forms: ['Start', 'Starting', 'Started'] },
  assign: { does: 'update', forms: ['Assign', 'Assigning', 'Assigned'] },
  link: { does: 'update', forms: ['Link', 'Linking', 'Linked'] },
  rename: { does: 'update', forms: ['Rename', 'Renaming', 'Renamed'] },
  reorder: { does: 'update', forms: ['Reorder', 'Reordering', 'Reordered'] },
  decide: { does: 'update' },
  // "find_wiki_people" looks for people to mention or assign, so agents with read-only access do not get it.
  find: { does: 'update' },
  request: { does: 'update' },
  resolve: { does: 'update' },
  watch: { does: 'update' },
} as const satisfies Record<string, Verb>;

/** A tool whose verb is missing in the table does not compile. */
export type ToolName = `${keyof typeof VERBS}_${string}`;

const byWord: ReadonlyMap<string, Verb> = new Map(Object.entries(VERBS));

/** Undefined for tools of other programs, whose names may begin with anything. */
export const verbOf = (toolName: string): Verb | undefined => byWord.get(toolName.split('_', 1)[0]!);
