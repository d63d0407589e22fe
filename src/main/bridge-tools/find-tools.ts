// The search of find_tools, by which agents without the list of all tools find one by a few keywords.
import type { ToolKind } from '../../contract/bridge.js';
import { jsonSchemaOf, type JsonSchema, type ToolDefinition } from './tool.js';

const FIND_DEFAULT_LIMIT = 5;
export const FIND_MAX_LIMIT = 10;
const FIND_DESCRIPTION_CHARS = 160;

export type Searchable = Pick<ToolDefinition, 'name' | 'kind' | 'description' | 'input'>;
export interface FoundTool {
  name: string;
  kind: ToolKind;
  description?: string;
  input?: JsonSchema;
}

const firstLine = (t: Searchable) => (t.description.split('\n')[0] ?? '').slice(0, FIND_DESCRIPTION_CHARS);
/** Lets "sprints" find "sprint". */
const stemOf = (word: string) => (word.length > 3 ? word.replace(/s$/, '') : word);

/** Returns the best matches with their schemas. A query without words lists the names of all tools. */
export function findTools(tools: readonly Searchable[], query = '', limit?: number): FoundTool[] {
  const stems = query
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .map(stemOf);
  if (stems.length === 0) return tools.map(({ name, kind }) => ({ name, kind }));

  const cap = Math.min(Math.max(Number(limit) || FIND_DEFAULT_LIMIT, 1), FIND_MAX_LIMIT);
  const score = (t: Searchable) => {
    const [name, line] = [t.name.toLowerCase(), firstLine(t).toLowerCase()];
    return stems.reduce((sum, stem) => sum + (name.includes(stem) ? 3 : 0) + (line.includes(stem) ? 1 : 0), 0);
  };
  return tools
    .map(t => ({ tool: t, score: score(t) }))
    .filter(found => found.score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, cap)
    .map(({ tool: t }) => ({ name: t.name, kind: t.kind, description: firstLine(t), input: jsonSchemaOf(t.input) }));
}
