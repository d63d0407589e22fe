import type { HandoffState } from '#contract/handoff-text.js';
import { oneLine, promptData } from '#contract/prompt-data.js';
import type { Source } from '../../api/source.js';
import type { WikiPerson } from '../../api/wiki-records.js';

interface Request {
  task: { id: number; source: Source };
  state: HandoffState;
  person: Pick<WikiPerson, 'id' | 'name'> | undefined;
  extra: string;
  agentName: string;
}

/** The text, in one line, that asks the agent in a terminal to write the handoff. */
export function handoffInstruction({ task, state, person, extra, agentName }: Request): string {
  const to = person ? `, to_user "${person.id}" (${promptData(person.name)})` : '';
  const sentences = [
    `Hand this task off now with create_handoff: task_id "${task.id}", source "${task.source}", state "${state}"${to}, agent ${promptData(agentName)}.`,
    'Summarize what you did and how it was tested, the branch and pull request, open questions, and one clear next step.',
    extra.trim() && `Also: ${oneLine(extra)}`,
  ];
  return sentences.filter(Boolean).join(' ');
}
