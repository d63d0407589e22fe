// The models and efforts that an agent offers when it opens a session. The protocol has two ways to list models.
import type { ChatModel } from '../../../contract/chat.js';
import { listOf, recordOf, textOf } from '../../../contract/values.js';
import type { OutputRecord } from '../turn.js';

export interface SessionModels {
  models: ChatModel[];
  /** Empty if the agent does not say. */
  current: string;
  /** The configuration option that switches the model. Without one, session/set_model does. */
  modelOption: string | undefined;
  effort: { option: string; values: string[] } | undefined;
}

const modelsIn = (list: unknown, idMember: string): ChatModel[] =>
  listOf(list)
    .map(recordOf)
    .map(model => ({ value: textOf(model[idMember]), label: textOf(model['name']) || textOf(model[idMember]) }));

export function sessionModels(session: OutputRecord): SessionModels {
  const optionOf = (wanted: string) =>
    listOf(session['configOptions'])
      .map(recordOf)
      .find(({ category, options }) => category === wanted && Array.isArray(options));
  const [model, thought] = [optionOf('model'), optionOf('thought_level')];
  const { availableModels, currentModelId } = recordOf(session['models']);
  return {
    models: model ? modelsIn(model['options'], 'value') : modelsIn(availableModels, 'modelId'),
    current: textOf(model ? model['currentValue'] : currentModelId),
    modelOption: model && textOf(model['id']),
    effort: thought && {
      option: textOf(thought['id']),
      values: listOf(thought['options']).map(option => textOf(recordOf(option)['value'])),
    },
  };
}
