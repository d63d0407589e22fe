// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AllHandlers } from '#contract/channels.js';
import type { PromptAnswer, TurnEvent } from '#contract/chat.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { KitProvider } from '../../../kit/provider.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { MessageList } from './MessageList.js';

/**
 * What the faked chat:answer handler received, in the order of sending.
 */
let answers: PromptAnswer[];
/**
 * The result of that handler. It is read at the time of the call, so a test can set it to false
 * after rendering to make its answer come too late.
 */
let stillWaits: boolean;

const Newest = () => <MessageList chat={useHomeChat(({ chats }) => chats[0]!)} onFork={() => {}} />;
const button = (name: string | RegExp) => screen.queryByRole<HTMLButtonElement>('button', { name });
/**
 * The async act also waits for the promises that the click started, so the card has its new state
 * before the next line of the test.
 */
const click = (name: string | RegExp) => act(async () => void fireEvent.click(button(name)!));
/**
 * The events go to the active chat and are applied within one act, so the assertions after it see
 * the state after the last of them.
 */
function applyEvents(...events: TurnEvent[]) {
  const { apply, activeId } = useHomeChat.getState();
  act(() => events.forEach(event => apply({ chatId: activeId!, ...event })));
}

// The store outlives a single test, so each one starts a new chat. The fake has to be installed
// before the message is sent, and sending it starts the turn to which the events belong.
beforeEach(() => {
  [answers, stillWaits] = [[], true];
  fakeQv({ 'chat:send': () => ({ ok: true }), 'chat:answer': (_chat, _prompt, answer) => (answers.push(answer), stillWaits) });
  useHomeChat.getState().newChat();
  useHomeChat.getState().send('Hello', null);
  render(<Newest />, { wrapper: KitProvider });
});
afterEach(cleanup);

test('the steps of a finished reply are folded above its answer, and no spinner in them goes on turning', async () => {
  // ToolSearch is not counted. That leaves two finished get_task calls and one running shell call,
  // hence "2 of 3" below.
  const calls = ['get_task', 'ToolSearch', 'get_task', 'shell'].map((name, id): TurnEvent => ({
    type: 'tool',
    id: String(id),
    name,
    status: name === 'shell' ? 'running' : 'done',
  }));
  applyEvents({ type: 'notice', text: 'Retried.' });
  applyEvents({ type: 'text', delta: 'Looking.' }, ...calls, { type: 'text', delta: 'All is well.' }, { type: 'thinking' });
  expect(button(/^Read 2 tasks and ran a command/)!.textContent).toMatch(/2 of 3$/);
  expect(button('Fork from here')).toBeNull();

  // The turn ends while the shell call still has the status "running", and no later event finishes
  // it.
  applyEvents({ type: 'done', ok: false, error: 'Stopped.' });
  const texts = ['Retried.', 'Looking.', 'Thinking', 'All is well.', 'Stopped.'];
  expect(texts.filter(text => screen.queryByText(text))).toEqual(['All is well.', 'Stopped.']);
  expect(button('Fork from here')).not.toBeNull();
  // Two clicks are needed, since the rows exist only while both the steps and their group are
  // open.
  await click(/^Worked for/);
  await click(/^Read 2 tasks/);
  expect(screen.queryByText('Running a command')).not.toBeNull();
  expect(document.querySelector('.animate-spin')).toBeNull();
});

test('a question card is sent once every question has an answer, and a typed text replaces the choices', async () => {
  const options = ['A', 'B'].map(label => ({ label, description: '' }));
  // With a plain assignment, the key "__proto__" would set the prototype of the answers object and
  // be missing from its JSON.
  const questions = [
    { question: 'Which?', header: '', options, multiSelect: true },
    { question: '__proto__', header: '', options: [], multiSelect: false },
  ];
  applyEvents({ type: 'prompt', promptId: 'p', kind: 'question', questions });
  const write = (at: number, value: string) => fireEvent.change(screen.getAllByRole('textbox')[at]!, { target: { value } });
  // B is clicked before A, and the answer keeps that order.
  await click('B');
  await click('A');
  expect(button('Send answer')!.disabled).toBe(true);
  write(1, ' Soon ');
  await click('Send answer');
  // No event has closed the card, so it can be sent a second time. The picks B and A are still
  // there, but the typed text wins.
  write(0, 'Neither');
  await click('Send answer');
  expect(answers.map(answer => JSON.stringify(answer))).toEqual([
    '{"answers":{"Which?":"B, A","__proto__":"Soon"}}',
    '{"answers":{"Which?":"Neither","__proto__":"Soon"}}',
  ]);
});

test('an answer stays in sight and can be copied until the agent has received it', async () => {
  const ask = (promptId: string) =>
    applyEvents({
      type: 'prompt',
      promptId,
      kind: 'question',
      questions: [{ question: 'Why?', header: '', options: [], multiSelect: false }],
    });
  const fields = () => screen.getAllByRole<HTMLInputElement>('textbox');
  const write = (value: string) => fireEvent.change(fields().at(-1)!, { target: { value } });
  ask('given');
  write('Because');
  applyEvents({ type: 'prompt-closed', promptId: 'given', outcome: 'answered', answer: 'Because' });
  ask('late');
  write('For two reasons: first');
  // From here the agent no longer takes answers, so the text of the second card must remain in its
  // field.
  stillWaits = false;
  await click('Send answer');
  expect(fields().map(({ value }) => value)).toEqual(['', 'For two reasons: first']);

  ask('newest');
  // Both "late" and "newest" now hold an unsent text. When the turn ends, only the newer card
  // stays outside the folded steps.
  write('As I said');
  const field = fields().at(-1)!;
  field.focus();
  applyEvents({ type: 'done', ok: false, error: 'Killed.' });
  expect(fields()).toEqual([field]);
  // The field still has the focus, so the card was not mounted anew when the steps were folded.
  expect([document.activeElement, field.readOnly, field.disabled]).toEqual([field, true, false]);
});

test('a card names the task that a call changes, if the call names its server and the task can be read', async () => {
  const project = { short_name: '' };
  const request = vi.fn<AllHandlers['api:request']>(({ path }) =>
    path.includes('/51/')
      ? { ok: true, status: 200, data: { id: 51, case_no: 3, title: 'Move \u202Ethe handbook', project } }
      : { ok: false, status: 404 },
  );
  fakeQv({ 'api:request': request });
  const card = { type: 'prompt', kind: 'approval', tool: 'mcp__quorvel__update_task', description: '', detail: '' } as const;
  // Only the first card can show a title: the second names no server, and the task of the third is
  // answered with 404.
  applyEvents(
    { ...card, promptId: 'a', target: 'Task 51', record: { kind: 'Task', id: '51' }, source: 'v4' },
    { ...card, promptId: 'b', target: 'Task 51', record: { kind: 'Task', id: '51' } },
    { ...card, promptId: 'c', target: 'Task 52', record: { kind: 'Task', id: '52' }, source: 'qd' },
  );
  await screen.findByText('Task #3 Move <U+202E>the handbook');
  expect([screen.queryAllByText('Task 51'), screen.queryAllByText('Task 52')].map(({ length }) => length)).toEqual([1, 1]);
  // The second card must not cause a request, so there are two requests for three cards.
  expect(request.mock.calls.map(([{ path, source }]) => `${source} ${path}`)).toEqual([
    'v4 /scrum/api/tasks/51/detail',
    'qd /scrum/api/tasks/52/detail',
  ]);
});

test('a card whose answer came too late says so', async () => {
  stillWaits = false;
  applyEvents({
    type: 'prompt',
    promptId: 'p',
    kind: 'approval',
    tool: 'mcp__quorvel__create_task',
    description: '',
    target: null,
    detail: '',
  });
  await click('Always for this chat');
  // The handler did get the decision, but its false result closes the card as expired.
  expect(answers).toEqual([{ decision: 'always' }]);
  expect(screen.getByRole('group', { name: 'Approval: create task' }).textContent).toContain('No longer waiting');
});
