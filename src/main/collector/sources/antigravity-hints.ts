// Antigravity's databases contain only a number for the model, and the folder only for the IDE. Its history and logs name both.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseRecord, textOf } from '../../../contract/values.js';
import { entriesOf, statsOf, textIn } from './files.js';

const LOG_WORKSPACE_PATTERN = /workspaceDirs=\[([^\]]*)\]/;
const LOG_MODEL_PATTERNS = [/model="([^"]+)"/, /Resolving model (\S+)/];
const LOG_CONVERSATION_PATTERN = /(?:Created|Streaming) conversation ([0-9a-f-]{36})/;

/** Both are by the conversation's id. */
interface ConversationHints {
  models: Map<string, string>;
  workspaces: Map<string, string>;
}

/** The first folder of a list with spaces between the folders, whose names may contain spaces as well. */
function logWorkspace(list: string): string {
  const words = list.split(' ');
  const candidates = words.map((_, i) => words.slice(0, words.length - i).join(' '));
  return candidates.find(folder => existsSync(folder)) ?? list;
}

/** A conversation gets the last model and folder that were logged before its first mention. */
function parseLog(text: string): ConversationHints {
  const hints: ConversationHints = { models: new Map(), workspaces: new Map() };
  let workspace: string | undefined;
  let model: string | undefined;
  for (const line of text.split('\n')) {
    const list = LOG_WORKSPACE_PATTERN.exec(line)?.[1]?.trim();
    if (list) workspace = logWorkspace(list);
    for (const pattern of LOG_MODEL_PATTERNS) model = pattern.exec(line)?.[1] ?? model;
    const id = LOG_CONVERSATION_PATTERN.exec(line)?.[1];
    if (id && model && !hints.models.has(id)) hints.models.set(id, model);
    if (id && workspace && !hints.workspaces.has(id)) hints.workspaces.set(id, workspace);
  }
  return hints;
}

export function createHintReader(appDirs: string[]) {
  const parsed = new Map<string, { mtime: number; hints: ConversationHints }>();

  function hintsOfLog(file: string): ConversationHints | undefined {
    const mtime = statsOf(file)?.mtimeMs;
    if (mtime === undefined) return undefined;
    if (parsed.get(file)?.mtime !== mtime) parsed.set(file, { mtime, hints: parseLog(textIn(file)) });
    return parsed.get(file)?.hints;
  }

  /** For a folder, the last history entry counts, else the first log; for a model, the last log. */
  return function collectHints(): ConversationHints {
    const models = new Map<string, string>();
    const workspaces = new Map<string, string>();
    for (const appDir of appDirs) {
      for (const line of textIn(join(appDir, 'history.jsonl')).split('\n')) {
        const { conversationId, workspace } = parseRecord(line) ?? {};
        if (textOf(conversationId) && textOf(workspace)) workspaces.set(textOf(conversationId), textOf(workspace));
      }
      const rotated = entriesOf(join(appDir, 'log')).map(({ name }) => join(appDir, 'log', name));
      for (const hints of [join(appDir, 'cli.log'), ...rotated].flatMap(log => hintsOfLog(log) ?? [])) {
        for (const [id, model] of hints.models) models.set(id, model);
        for (const [id, folder] of hints.workspaces) if (!workspaces.has(id)) workspaces.set(id, folder);
      }
    }
    return { models, workspaces };
  };
}
