/*
 * Plays scripted agent requests against a chat and checks three views of each card: the events for
 * the page, the answers that reach the agent, and the return values or errors of the chat's own
 * methods. A script usually asks, waits for the control response and then prints its result, so
 * the test has to answer the card in between. Events are looked up by type and a position that
 * counts from zero. The expected texts and limits repeat those of the cards module and have to
 * change with them.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ToolStep } from '../../../dev/agents/scripted-tool.js';
import { scriptedChat } from '../../../dev/scripted-chat.js';
import { recordOf } from '../../contract/values.js';

const asks = (id: string, tool: string, input: object = {}): ToolStep => ({
  print: { type: 'control_request', request_id: id, request: { subtype: 'can_use_tool', tool_name: tool, input } },
});
const RESULT: ToolStep = { print: { type: 'result' } };
const UNAVAILABLE = { behavior: 'deny', message: 'This tool is not available in the Quorvel chat.' };

/** The answers that the agent got, without the user's message. */
const decisions = ({ tool }: ReturnType<typeof scriptedChat>) =>
  tool
    .records()
    .slice(1)
    .map(({ response }) => recordOf(response)['response'] ?? recordOf(response)['error']);

// Covers two tools that this chat refuses, a question with nothing but a space, and a request of
// another subtype. Each gets its own answer, in the order of asking.
test('what a chat never allows is refused without a card', async () => {
  const other = { print: { type: 'control_request', request_id: 'd', request: { subtype: 'hook_callback' } } };
  const blank = asks('c', 'AskUserQuestion', { questions: [{ question: ' ' }] });
  const scene = scriptedChat('claude', asks('a', 'Bash'), asks('b', 'mcp__quorvel__create_task'), blank, other, RESULT);
  await scene.send();
  await scene.closed();
  const declined = { behavior: 'deny', message: 'The user declined to answer.' };
  expect(decisions(scene)).toEqual([UNAVAILABLE, UNAVAILABLE, declined, 'Unsupported request.']);
  expect(scene.all('prompt')).toEqual([]);
});

test('a card names its target, notifies the user, and accepts only a valid answer for its own chat', async () => {
  // The long title pushes the detail over 1500 characters, so it ends in three dots. The empty
  // task id leaves the project as the target.
  const request = asks('r1', 'mcp__quorvel__create_task', { task_id: '', project_id: 7, title: 'x'.repeat(2000), source: 'v4' });
  // The request is sent twice under one id, yet there is one notification and one decision,
  // because a request with an open card opens no second one.
  const scene = scriptedChat('claude', request, request, { until: 'control_response' }, RESULT);
  const { chat, nth, notices } = scene;
  await scene.send({ access: 'ask' });
  const detail = expect.stringMatching(/^.{1500}\.\.\.$/s) as string;
  expect(await nth('prompt')).toMatchObject({ target: 'Project 7', record: { kind: 'Project', id: '7' }, source: 'v4', detail });
  expect(notices).toMatchObject([{ title: 'Chat needs your answer', target: { view: 'home', chatId: 'c1' } }]);
  expect(chat.answerPrompt('c2', 'r1', { decision: 'allow' })).toBe(false);
  // An invalid decision throws before the card settles, so it is still pending on the next line.
  expect(() => chat.answerPrompt('c1', 'r1', { decision: 'maybe' })).toThrow('Choose allow, always or deny.');
  expect(chat.pendingPrompts()).toMatchObject([{ chatId: 'c1', promptId: 'r1', kind: 'approval' }]);
  expect(chat.answerPrompt('c1', 'r1', { decision: 'deny' })).toBe(true);
  // The first valid answer removed the card, so a later one finds nothing.
  expect(chat.answerPrompt('c1', 'r1', { decision: 'allow' })).toBe(false);
  await scene.closed();
  expect(decisions(scene)).toMatchObject([{ behavior: 'deny' }]);
});

test('"always" holds for one chat until it is forgotten, and equal request ids of two chats stay apart', async () => {
  const { chat, send, nth, all, closed } = scriptedChat('claude', asks('r1', 'Read'), { until: 'control_response' }, RESULT);
  await send();
  await nth('prompt');
  await send({ chatId: 'c2' });
  const { promptId } = await nth('prompt', 1);
  // The first chat's card still holds "r1", so the second card gets a generated id.
  expect(promptId).toMatch(/^p\d+-1$/);
  chat.answerPrompt('c1', 'r1', { decision: 'always' });
  chat.answerPrompt('c2', promptId, { decision: 'allow' });
  await closed();

  await send();
  await closed();
  // Still two, since the remembered "always" answered the first chat's repeated request without a
  // card.
  expect(all('prompt')).toHaveLength(2);
  // The second chat chose a plain "allow", which covers one request, so it is asked again.
  await send({ chatId: 'c2' });
  expect(await nth('prompt', 2)).toMatchObject({ chatId: 'c2' });
  chat.forgetChat('c1');
  await send();
  expect(await nth('prompt', 3)).toMatchObject({ chatId: 'c1' });
});

test('the agent gets the answers to its questions under their full text, even if it is long or unusual', async () => {
  const long = 'Which? '.repeat(100);
  // The first two questions have 700 and 705 characters and agree in the first 500, so the card
  // shows them as one. The name "__proto__" checks that an answer becomes an ordinary key.
  const questions = [{ question: long }, { question: `${long}again` }, { question: '__proto__' }];
  const scene = scriptedChat('claude', asks('q', 'AskUserQuestion', { questions }), { until: 'control_response' }, RESULT);
  await scene.send();
  const shown = long.slice(0, 500);
  expect(await scene.nth('prompt')).toMatchObject({ questions: [{ question: shown }, { question: '__proto__' }] });
  const answer = (...pairs: string[][]) => scene.chat.answerPrompt('c1', 'q', { answers: Object.fromEntries(pairs) });
  // One answer is missing, so this throws and leaves the card open for the complete answer.
  expect(() => answer([shown, 'This'])).toThrow('Answer every question.');
  answer([shown, ' This '], ['__proto__', 'That']);
  await scene.closed();
  // The key is the full question of 700 characters, not the 500 shown, and the answer has lost its
  // outer spaces.
  expect(scene.tool.input()).toContain(`"answers":{"${long}":"This","__proto__":"That"}`);
  expect(scene.all('prompt-closed')).toMatchObject([{ outcome: 'answered', answer: 'This; That' }]);
});

// The order differs by ending: only with a result does "done" come before the card closes.
test.each<[string, ToolStep[], string[]]>([
  ['the result', [RESULT], ['prompt', 'done', 'prompt-closed']],
  [
    'a withdrawal',
    [{ print: { type: 'control_cancel_request', request_id: 'r1' } }, RESULT],
    ['prompt', 'prompt-closed', 'done'],
  ],
  ['a crash', [{ exit: 1 }], ['prompt', 'prompt-closed', 'done']],
  ['Stop', [], ['prompt', 'prompt-closed', 'done']],
])('an open card expires at %s, and the agent gets no answer', async (ending, steps, order) => {
  const scene = scriptedChat('claude', asks('r1', 'Read'), ...steps);
  await scene.send();
  await scene.nth('prompt');
  if (ending === 'Stop') scene.chat.stopChat('c1');
  await scene.closed();
  expect(scene.events.map(({ type }) => type)).toEqual(order);
  expect(scene.all('prompt-closed')).toMatchObject([{ outcome: 'expired' }]);
  expect(decisions(scene)).toEqual([]);
});

test('a card that nobody answers is denied after ten minutes', async () => {
  // Only the timeout functions are faked, and they also advance with real time, so that other
  // waiting in the scene does not hang.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const scene = scriptedChat('claude', asks('r1', 'Read'), { until: 'control_response' }, RESULT);
  await scene.send();
  await scene.nth('prompt');
  // Nine minutes leave the card open, and the tenth reaches the limit.
  vi.advanceTimersByTime(9 * 60_000);
  expect(scene.all('prompt-closed')).toEqual([]);
  vi.advanceTimersByTime(60_000);
  await scene.closed();
  expect(decisions(scene)).toEqual([{ behavior: 'deny', message: 'No answer from the user in time, so this was denied.' }]);
});
