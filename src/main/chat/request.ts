// Reads the page's request for a turn: refuses it with a sentence, or converts it so that its types are true.
import { agentHas, agentName } from '../../contract/agent-tools.js';
import {
  accessProblem,
  CHAT_CLIS,
  CHAT_EFFORTS,
  CHAT_ID_PATTERN,
  isAcpCli,
  isChatCli,
  MAX_PROMPT_CHARS,
  WRONG_PROMPT_LENGTH,
  type ChatAccess,
  type ChatCli,
} from '../../contract/chat.js';
import { isSource, type Source } from '../../contract/data.js';
import { MODEL_PATTERN, RESUME_ID_PATTERN } from '../../contract/tools.js';
import { listOf, recordOf, textOf } from '../../contract/values.js';
import { contextBlocks, historyBlock } from './blocks.js';

const IMAGE_ONLY_PROMPT = 'Look at the attached image(s) and help with what they show.';

export interface TurnRequest {
  chatId: string;
  cli: ChatCli;
  /** The conversation so far, for a new session. */
  history: string;
  context: string;
  message: string;
  access: ChatAccess;
  // Each of these texts is empty if the request has no usable value.
  model: string;
  effort: string;
  resume: string;
  account: string;
  project: { uniqId: string; name: string; source: Source | null };
  fork: boolean;
  /** The images are checked only when they are saved. */
  images: unknown;
}

/** The protocols accept different session ids. */
const ACP_SESSION_PATTERN = /^(?!-)[A-Za-z0-9_.:-]{1,128}$/;
const sessionPattern = (cli: ChatCli) => (isAcpCli(cli) ? ACP_SESSION_PATTERN : RESUME_ID_PATTERN);

/** Joins all texts that are not empty, as paragraphs. */
export const joinTexts = (...texts: string[]) => texts.filter(Boolean).join('\n\n');

/** The effort, if Claude Code and Codex know it. Other agents have lists of their own. */
export const knownEffort = ({ effort }: TurnRequest) => CHAT_EFFORTS.find(known => known === effort);

export function readRequest(sent: unknown): TurnRequest {
  const { chatId, cli, text, access, model, effort, resume, fork, history, project, images, context, account } = recordOf(sent);
  if (!CHAT_ID_PATTERN.test(textOf(chatId))) throw new Error('Invalid chat id.');
  if (!isChatCli(cli)) throw new Error(`Chat supports ${new Intl.ListFormat('en-GB').format(CHAT_CLIS.map(agentName))}.`);
  const blocks = contextBlocks(context);
  const conversation = historyBlock(history);
  const message = textOf(text).trim() || (listOf(images).length > 0 ? IMAGE_ONLY_PROMPT : '');
  if ((!message && !blocks) || message.length > MAX_PROMPT_CHARS) throw new Error(WRONG_PROMPT_LENGTH);
  if (fork === true && !(agentHas(cli, 'forks') && textOf(resume))) throw new Error('Only a Claude Code session can be forked.');
  const problem = accessProblem(cli, textOf(access));
  if (problem) throw new Error(problem);

  const { uniqId, name, source } = recordOf(project);
  return {
    chatId: textOf(chatId),
    cli,
    history: conversation,
    context: blocks,
    message,
    access: access === 'read' || access === 'ask' ? access : 'full',
    model: MODEL_PATTERN.test(textOf(model)) ? textOf(model) : '',
    effort: textOf(effort),
    resume: sessionPattern(cli).test(textOf(resume)) ? textOf(resume) : '',
    account: textOf(account),
    project: { uniqId: textOf(uniqId), name: textOf(name), source: isSource(source) ? source : null },
    fork: fork === true,
    images,
  };
}
