// What a tool is, and how a family writes one. This would be a new family, in the file todos.ts:
//
//     import { text } from './inputs.js';
//     import { tool } from './tool.js';
//
//     export const todoTools = [
//       tool({
//         name: 'add_todo',
//         description: "Add a to-do to the user's own list.",
//         input: { label: text(1, 500).describe('What there is to do') },
//         run: async ({ label }, client) => client.api({ method: 'POST', path: '/scrum/api/todos', body: { label } }),
//       }),
//     ];
//
// Agents have its tools as soon as `buildCatalog` (catalog.ts) lists `todoTools`. Open screens load again what a tool has written:
// the path of its request tells them (what-was-done.ts). What is easily missed:
//
// - Read-only agents may call every tool whose name begins with "get", "list" or "search", so none of these may write.
// - Look up everything before the first write, since agents repeat a call that has failed.
// - A long text of which agents correct a word is given by `showText` and saved by `saveText` (known-texts.ts).
// - The servers' answers have several forms: `api`, `list`, `call` and `lab` (client.ts) each read one of them.
// - Agents name a task or a project by its number or its uniq id. Where a path needs the number, use `client.taskId(task_id)`.
// - Before a change, the user may be asked for consent, and reads the tool's name and its inputs (summary.ts). So the name has to be
//   true for all inputs: `set_todo_done`, not `complete_todo`, if it can also open a to-do again. An id is shown only if its input is
//   in `TARGET_FIELDS`.
// - `client` is the server that has the record in `task_id` or `project_id` (router.ts). With only another id, such as `sprint_id`,
//   the agent is asked to pass `source`, an input that every tool has. If only the desktop server has such records, as with a
//   `todo_id`, or if the id means the same on both, as in `type_id`, add the name of the input to `NON_RECORD_KEYS`.
// - Without an id that names the server, a tool writes to the desktop server, but reads from both. Return a list alone or as `items`,
//   so that the router can join the two. It cannot read from the desktop server only: a list of to-dos would have each one twice.
// - The paths of the servers, with their inputs and answers, are in dev/server/families.
// - A test is a row of `testCalls` (dev/tool-table.ts) in the family's test file. Its last function can add records, such as
//   `({ world }) => void world.todos.add({ user_id: 7, ... })`; user 7 is the agent's. That server stands alone, so only the app with
//   v4 connected shows that a name is missing in `NON_RECORD_KEYS`.
import { z } from 'zod';
import type { ToolKind } from '../../contract/bridge.js';
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../contract/data.js';
import { verbOf, type ToolName } from '../../contract/tool-verbs.js';
import type { ToolClient } from './client.js';

export interface ToolDefinition {
  readonly name: string;
  readonly kind: ToolKind;
  /** The description for agents. Its first line is what find_tools shows. */
  readonly description: string;
  readonly input: z.ZodObject;
  /** Returns a value for JSON. Fails with one sentence for the agent. */
  run(input: Record<string, unknown>, client: ToolClient): Promise<unknown>;
}

export function toolKind(name: string): ToolKind {
  const does = verbOf(name)?.does ?? 'update';
  if (does === 'read' || does === 'search') return 'read';
  return name.endsWith('comment') ? 'comment' : does;
}

export const source = z.enum([SOURCE_DESKTOP, SOURCE_V4]).optional().describe('Server, usually optional');

export function tool<S extends z.ZodRawShape>(written: {
  name: ToolName;
  description: string;
  input: S;
  run(input: z.infer<z.ZodObject<S>>, client: ToolClient): Promise<unknown>;
}): ToolDefinition {
  return { ...written, kind: toolKind(written.name), input: z.object({ ...written.input, source }) };
}

/** The message for an input that does not match its schema, with "path: message" for each problem. */
export const problemsOf = ({ issues }: z.ZodError): string =>
  issues.map(issue => `${issue.path.join('.')}: ${issue.message}`).join('; ');

/** Gemini CLI gives this input to all tools. It obeys it by itself, but also sends it to them. */
const OWN_INPUT_OF_GEMINI = 'wait_for_previous';

/** Names the inputs that a tool does not have. They are dropped, and its answer alone would look as if they had counted. */
export function unusedInputs({ name, input }: Pick<ToolDefinition, 'name' | 'input'>, given: object = {}): string {
  const unknown = Object.keys(given).filter(key => !Object.hasOwn(input.shape, key) && key !== OWN_INPUT_OF_GEMINI);
  return unknown.length > 0 ? `Not used, since ${name} has no such input: ${unknown.join(', ')}` : '';
}

const SAFE_INTEGER = Number.MAX_SAFE_INTEGER;
const schemas = new WeakMap<z.ZodObject, JsonSchema>();
export type JsonSchema = { type: 'object'; [member: string]: unknown };

/** Creating a JSON schema takes longer than most calls, so each tool's is cached. */
export function jsonSchemaOf(input: z.ZodObject): JsonSchema {
  let schema = schemas.get(input);
  if (!schema) {
    const { $schema: _, ...made } = z.toJSONSchema(input, {
      io: 'input',
      // Otherwise every whole number would have these bounds, and agents pay for each word of a schema.
      override({ jsonSchema }) {
        if (jsonSchema.maximum === SAFE_INTEGER) delete jsonSchema.maximum;
        if (jsonSchema.minimum === -SAFE_INTEGER) delete jsonSchema.minimum;
        delete jsonSchema.propertyNames; // Gemini's API refuses a whole request for this keyword
      },
    });
    schemas.set(input, (schema = made as JsonSchema));
  }
  return schema;
}
