// What a tool is, and how a family writes one:
//
//   export const sprintTools = [
//     tool({
//       name: 'get_sprint',
//       description: 'Get a sprint by its numeric id.',
//       input: { sprint_id: text().describe('Sprint id') },
//       run: async ({ sprint_id }, client) => client.call({ path: `/scrum/api/sprints/${sprint_id}` }),
//     }),
//   ];
//
// Its kind comes from its name, every tool also takes `source`, and the router has picked the server of `client`.
import { z } from 'zod';
import type { ToolKind } from '../../contract/bridge.js';
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../contract/data.js';
import type { ToolClient } from './client.js';
import { tellingWhatWasDone } from './what-was-done.js';

export interface ToolDefinition {
  readonly name: string;
  readonly kind: ToolKind;
  /** For agents. Its first line is what find_tools shows. */
  readonly description: string;
  readonly input: z.ZodObject;
  /** Answers JSON. Fails with one sentence for the agent. */
  run(input: Record<string, unknown>, client: ToolClient): Promise<unknown>;
}

/** Read-only callers rest on this: what changes anything must not be called list, get or search. */
export function toolKind(name: string): ToolKind {
  if (/^(list|get|search)_/.test(name)) return 'read';
  if (name.endsWith('comment')) return 'comment';
  if (name.startsWith('delete_')) return 'delete';
  return /^(create|add)_/.test(name) ? 'create' : 'update';
}

export const source = z.enum([SOURCE_DESKTOP, SOURCE_V4]).optional().describe('Server, usually optional');

export function tool<S extends z.ZodRawShape>(written: {
  name: string;
  description: string;
  input: S;
  run(input: z.infer<z.ZodObject<S>>, client: ToolClient): Promise<unknown>;
}): ToolDefinition {
  const kind = toolKind(written.name);
  const run: ToolDefinition['run'] = written.run;
  return {
    ...written,
    kind,
    input: z.object({ ...written.input, source }),
    run: kind === 'read' ? run : tellingWhatWasDone(run),
  };
}

const PROBLEMS_SHOWN = 20;

/** The message of an input that its schema refuses: one "path: message" for each problem. */
export function problemsOf({ issues }: z.ZodError): string {
  const shown = issues.slice(0, PROBLEMS_SHOWN).map(issue => `${issue.path.join('.')}: ${issue.message}`);
  if (issues.length > shown.length) shown.push(`and ${issues.length - shown.length} more`);
  return shown.join('; ');
}

const SAFE_INTEGER = Number.MAX_SAFE_INTEGER;
const schemas = new WeakMap<z.ZodObject, JsonSchema>();
export type JsonSchema = { type: 'object'; [member: string]: unknown };

/** The JSON schema is cached for each tool, since making it takes longer than most calls. */
export function jsonSchemaOf(input: z.ZodObject): JsonSchema {
  let schema = schemas.get(input);
  if (!schema) {
    const { $schema: _, ...made } = z.toJSONSchema(input, {
      io: 'input',
      // Every whole number would carry these bounds, and agents pay for each word of a schema.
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
