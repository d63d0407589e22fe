// What a tool is, and how a family writes one:
//
// export const sprintTools = [ tool({ name: 'get_sprint', description: 'Get a sprint by its numeric id.', input: { sprint_id:
// text().describe('Sprint id') }, run: async ({ sprint_id }, client) => client.call({ path: `/scrum/api/sprints/${sprint_id}` }),
// }), ];
//
// Its kind comes from the first word of its name (contract/tool-verbs.ts). Every tool also takes `source`, but agents seldom give
// it: the router picks the server of `client` by an input called `task_id` or `project_id`, and screens reload the task that
// `task_id` names. A list is returned alone or as `items`, so that the router can join those of both servers.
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
