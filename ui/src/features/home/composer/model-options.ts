// The models of each agent in the model picker.
import { agentName } from '#contract/agent-tools.js';
import { CHAT_CLIS, isAcpCli, type ChatCli, type ChatModel } from '#contract/chat.js';
import { textOf } from '#contract/values.js';
import { fetchAgentProfiles } from '../../../api/agent-board.js';
import { useAnswer, useAnswerInSight } from '../../../api/answer.js';
import { list, record } from '../../../api/readers.js';
import { useTools } from '../../../api/tools.js';
import { CLAUDE_MODEL_OPTIONS, modelLabel } from '../../../shared/agents/models.js';
import { accountFor } from '../../../stores/chat/chat-store.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';

const DEFAULT_MODEL: ChatModel = { value: '', label: 'Default' };

export interface ModelOption extends ChatModel {
  cli: ChatCli;
  /** One of Codex's older models, which are in a folded part of the list. */
  legacy?: boolean;
}

interface ChatAgent {
  name: string;
  installed: boolean;
  /** The older ones are last. */
  options: ModelOption[];
}
export type ChatAgents = Record<ChatCli, ChatAgent>;

const readProfiles = list(record({ cli: textOf, model: textOf }));

/** If a list cannot be loaded, the built-in entries are used. The picker never shows an error. */
export function useModelOptions(): ChatAgents {
  const codexAccount = useHomeChat(state => accountFor(state, 'codex'));
  const reported = useHomeChat(state => state.acpModels);
  const kept = useAnswer(() => window.qv.chat.models(codexAccount), [codexAccount]).value;
  const profiles = useAnswerInSight(async () => readProfiles((await fetchAgentProfiles()).profiles), []).value ?? [];
  const tools = useTools();

  function modelsOf(cli: ChatCli): readonly Omit<ModelOption, 'cli'>[] {
    if (isAcpCli(cli)) return [DEFAULT_MODEL, ...(reported[cli] ?? kept?.acp[cli] ?? [])];
    if (cli === 'claude') return CLAUDE_MODEL_OPTIONS;
    const listed = kept?.[cli] ?? [];
    return listed.length > 0 ? listed.map((model, index) => ({ ...model, legacy: index > 0 })) : [DEFAULT_MODEL];
  }

  function agentOf(cli: ChatCli): ChatAgent {
    const options: ModelOption[] = modelsOf(cli).map(model => ({ ...model, cli }));
    for (const { cli: agent, model } of profiles)
      if (agent === cli && model && !options.some(({ value }) => value === model))
        options.push({ cli, value: model, label: modelLabel(model) });
    const tool = tools?.agents.find(({ id }) => id === cli);
    return {
      name: tool?.name ?? agentName(cli),
      installed: tool?.installed ?? !tools, // until the tools are known, none counts as missing
      options: [...options.filter(({ legacy }) => !legacy), ...options.filter(({ legacy }) => legacy)],
    };
  }

  return Object.fromEntries(CHAT_CLIS.map(cli => [cli, agentOf(cli)])) as ChatAgents;
}
