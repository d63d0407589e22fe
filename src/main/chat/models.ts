// The models that the user can choose. Codex has a list in its folder; for ACP agents, the app stores what each last reported.
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { ACP_CLIS, type AcpCli, type ChatModel, type ChatModelLists } from '../../contract/chat.js';
import { cut } from '../../contract/text.js';
import { MODEL_PATTERN } from '../../contract/tools.js';
import { listOf, numberOf, recordOf, textOf } from '../../contract/values.js';
import type { Settings } from '../settings.js';

const CODEX_MODELS_FILE = 'models_cache.json';
const MAX_CODEX_MODELS_BYTES = 1024 * 1024;
const CODEX_LISTED = 'list';
const MODELS_KEY = 'acpChatModels';
const MAX_MODELS = 60;
const MAX_MODEL_LABEL_CHARS = 120;

/** The models that a request can use. */
export const usableModels = (models: ChatModel[]) => models.filter(({ value }) => MODEL_PATTERN.test(value)).slice(0, MAX_MODELS);

/** Fails when the file cannot be read. */
export function codexModels(codexHome: string): ChatModel[] {
  const file = join(codexHome, CODEX_MODELS_FILE);
  if (statSync(file).size > MAX_CODEX_MODELS_BYTES) return [];
  const priorityOf = (model: Record<string, unknown>) => numberOf(model['priority']) ?? 0;
  return listOf(recordOf(JSON.parse(readFileSync(file, 'utf8')))['models'])
    .map(recordOf)
    .filter(({ visibility, slug }) => visibility === CODEX_LISTED && MODEL_PATTERN.test(textOf(slug)))
    .sort((a, b) => priorityOf(a) - priorityOf(b))
    .map(({ slug, display_name: name }) => ({ value: textOf(slug), label: textOf(name) || textOf(slug) }));
}

export function acpModels(settings: Settings): ChatModelLists['acp'] {
  const modelOf = ({ value, label }: Record<string, unknown>) => ({
    value: textOf(value),
    label: cut(textOf(label) || textOf(value), MAX_MODEL_LABEL_CHARS),
  });
  const saved = recordOf(settings.get(MODELS_KEY));
  const lists = ACP_CLIS.map(cli => [cli, usableModels(listOf(saved[cli]).map(recordOf).map(modelOf))]);
  return Object.fromEntries(lists) as ChatModelLists['acp'];
}

/** The lists of the other agents do not change. */
export function saveAcpModels(settings: Settings, cli: AcpCli, models: ChatModel[]): void {
  const saved = recordOf(settings.get(MODELS_KEY));
  if (JSON.stringify(saved[cli]) !== JSON.stringify(models)) settings.set({ [MODELS_KEY]: { ...saved, [cli]: models } });
}
