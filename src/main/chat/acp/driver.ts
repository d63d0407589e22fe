// A turn of an agent that speaks the Agent Client Protocol.
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import { sentenceOf } from '../../../contract/channel.js';
import { STOPPED, type AcpCli } from '../../../contract/chat.js';
import { recordOf, textOf } from '../../../contract/values.js';
import { killTree } from '../../../system/process-tree.js';
import type { Settings } from '../../settings.js';
import type { Driver, TurnPlan } from '../driver.js';
import { textWithInstructions } from '../instructions.js';
import { errorText, tokenCount } from '../readers.js';
import type { ChatTurn, OutputRecord } from '../turn.js';
import { ACP_AGENTS, type AgentStart } from './agents.js';
import { connect, INVALID_PARAMS, METHOD_NOT_FOUND, type RequestId } from './connection.js';
import { readTextFile } from './read-file.js';
import { AcpSession } from './session.js';
import { createToolCalls } from './tool-calls.js';
import { agentCommands, updateEvent } from './updates.js';

/** The time that the agent has to save its session. Some agents do not exit when their input closes. */
const ACP_EXIT_GRACE_MS = 500;
const OK_STOPS = ['end_turn', 'max_tokens', 'max_turn_requests'];
/**
 * The test ignores case and matches inside words, so "Unauthorized" counts through "auth".
 */
const ABOUT_SIGNING_IN = /auth|api key|login|sign in/i;

/** OpenCode takes every text that begins with a slash for a command, even a path, and does not reply if it knows no such command. */
const asPlainText = (text: string) => (text.trimStart().startsWith('/') ? `The user writes:\n${text}` : text);

async function promptBlocks(cli: AcpCli, plan: TurnPlan, sessionId: string): Promise<object[]> {
  const { request, images } = plan;
  // If "a" was to be resumed but the agent opened "b", this is empty, so the text is built as for
  // a session that resumes nothing.
  const resume = request.resume === sessionId ? sessionId : '';
  const text = textWithInstructions({ ...plan, request: { ...request, resume } });
  // The files are read at the same time, yet the pictures keep their order. One that cannot be
  // read makes the whole prompt fail.
  const pictures = (images?.files ?? []).map(async ({ file, type: mimeType }) =>
    ACP_AGENTS[cli].takesLinks
      ? { type: 'resource_link', uri: pathToFileURL(file).href, name: basename(file), mimeType }
      : { type: 'image', mimeType, data: await readFile(file, 'base64') },
  );
  return [{ type: 'text', text: ACP_AGENTS[cli].hasLooseCommands ? asPlainText(text) : text }, ...(await Promise.all(pictures))];
}

/** Null if the turn has ended normally. */
function stopError(name: string, reason: string): string | null {
  if (OK_STOPS.includes(reason)) return null;
  if (reason === 'cancelled') return STOPPED;
  // An unknown reason such as "paused" is an error that shows the reason, so a new one is not
  // taken for a normal end.
  return reason === 'refusal' ? `${name} refused to answer.` : `${name} stopped (${reason}).`;
}

function runAcpTurn(cli: AcpCli, turn: ChatTurn, plan: TurnPlan, settings: Settings): void {
  // The agent can have files read from these folders. With neither a code folder nor images, the
  // list is empty.
  const readRoots = [plan.codeFolder, plan.images?.folder].filter(root => typeof root === 'string');
  /** Since the last refusal, the agent has not written or begun anything. */
  let endsInRefusal = false;
  const toolCalls = createToolCalls(turn, plan, () => (endsInRefusal = true));
  const connection = connect(turn, { onRequest, onNotification });
  const session = new AcpSession(turn, plan, connection);

  function onRequest(id: RequestId, method: string, params: OutputRecord): void {
    const answer = (result: object) => connection.answer(id, result);
    // A failed request is answered with an error as well, so the agent is not left waiting for a
    // reply.
    const refuse = (error: unknown) => connection.refuse(id, INVALID_PARAMS, sentenceOf(error));
    if (method === 'session/request_permission') toolCalls.onPermission(id, params, answer).catch(refuse);
    else if (method === 'fs/read_text_file') readTextFile(params, readRoots).then(answer, refuse);
    else connection.refuse(id, METHOD_NOT_FOUND, `${method} is not available in the Quorvel chat.`);
  }

  function onNotification(method: string, params: OutputRecord): void {
    if (method !== 'session/update') return;
    const update = recordOf(params['update']);
    const kind = update['sessionUpdate'];
    // This comes before the check for loading, so a list of commands that arrives while the
    // session loads is kept.
    if (kind === 'available_commands_update') {
      const commands = ACP_AGENTS[cli].hasLooseCommands ? [] : agentCommands(update['availableCommands']);
      return turn.emit({ type: 'commands', cli, commands });
    }
    // While an earlier session loads, the protocol has the agent send its old messages again.
    // Passed on, they would appear as part of the new reply.
    if (session.isLoading) return;
    // An update of an existing call does not clear the flag: it can merely report how the refused
    // call ended, which is no sign that the agent goes on.
    if (kind === 'tool_call' || kind === 'agent_message_chunk') endsInRefusal = false;
    if (kind === 'tool_call' || kind === 'tool_call_update') return toolCalls.onUpdate(update);
    const event = updateEvent(update);
    if (event) turn.emit(event);
  }

  async function converse(): Promise<string | null> {
    // The session must be open before it can be configured, and both must be done before the
    // prompt, which needs the session's id and would otherwise run with the wrong settings.
    await session.configure(await session.open(), cli, settings);
    const prompt = await promptBlocks(cli, plan, session.id);
    // Opening the session and reading the images take time in which the turn can end. The prompt
    // is then not sent at all.
    if (turn.isOver) return STOPPED;
    // This call settles only when the agent has finished its turn. The reply itself arrives
    // meanwhile through onNotification.
    const { usage, stopReason } = await connection.call('session/prompt', { sessionId: session.id, prompt });
    const { outputTokens, cachedReadTokens } = recordOf(usage);
    if (typeof outputTokens === 'number')
      turn.emit({ type: 'usage', inputTokens: null, outputTokens, cacheRead: tokenCount(cachedReadTokens), contextWindow: null });
    // A missing reason counts as a normal end.
    const error = stopError(turn.name, textOf(stopReason) || 'end_turn');
    // Qwen Code does that. Without this message, the unfinished reply would look complete.
    if (!error && endsInRefusal) return `${turn.name} ended its reply when this was refused. Send a message to go on.`;
    return error;
  }

  function failureText(failure: unknown): string {
    // The advice depends on the plain message, before errorText gets it.
    const message = sentenceOf(failure);
    const advice = ABOUT_SIGNING_IN.test(message) ? ` Sign in with \`${ACP_AGENTS[cli].login}\` in a terminal first.` : '';
    return errorText(message) + advice;
  }

  function finish(error: string | null): void {
    if (turn.isDone) return; // the process has ended first
    // Open questions are closed before the turn is reported as done. Only then does the agent's
    // input close, and what still runs after the grace period is killed with its child processes.
    // The timer does not keep the app running.
    plan.cards.closePrompts(turn);
    turn.emit({ type: 'done', ok: error === null, error, ...(session.id && { sessionId: session.id }) });
    turn.child.stdin.end();
    setTimeout(killTree, ACP_EXIT_GRACE_MS, turn.child).unref();
  }

  turn.stopping.on(() => {
    // Without an id there is no session to cancel, and converse checks for the end of the turn
    // before it sends the prompt. A running prompt is answered with "cancelled", which stopError
    // turns into STOPPED.
    if (session.id && !turn.isDone) connection.notify('session/cancel', { sessionId: session.id });
  });
  // A failure becomes its text before finish gets it, so finish runs after success and failure
  // alike, with null only for success.
  void converse().catch(failureText).then(finish);
}

export function acpDriver(
  cli: AcpCli,
  plan: TurnPlan,
  { settings, ...start }: { settings: Settings } & Omit<AgentStart, 'codeFolder'>,
): Driver {
  // The arguments and the environment are made at once, along with any policy file they name, so
  // the files exist before the agent starts. The conversation begins only when drive is called.
  const { args, env } = ACP_AGENTS[cli];
  const agentStart = { ...start, codeFolder: plan.codeFolder };
  return {
    args: args(agentStart),
    env: env(agentStart),
    drive: turn => runAcpTurn(cli, turn, plan, settings),
  };
}
