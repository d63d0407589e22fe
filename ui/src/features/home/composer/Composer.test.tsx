// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatRequest } from '#contract/chat.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { KitProvider } from '../../../kit/provider.js';
import { toast } from '../../../kit/toaster.js';
import { addContextChip } from '../../../stores/chat/context-chips.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { useDrafts } from '../../../stores/drafts.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { Composer } from './Composer.js';
import { insertIntoMessage } from './use-message-text.js';

/**
 * Replaces the error toasts, so that the tests can read their messages through told() and nothing
 * is really displayed.
 */
const errors = vi.spyOn(toast, 'error').mockReturnValue(0);
/**
 * Replaces the default wait of Testing Library, which is one second, for steps that may take
 * longer on a busy machine.
 */
const PATIENCE = { timeout: 15_000 };
let sent: ChatRequest[];
/**
 * Each file search stays open until a test calls its answer, so the tests decide in which order
 * the answers arrive.
 */
let fileSearches: { query: string; answer: (files: string[]) => void }[];

const box = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
/**
 * Replaces the whole text of the box; it does not append to it.
 */
const type = (value: string) => fireEvent.change(box(), { target: { value } });
const press = (key: string, more = {}) => fireEvent.keyDown(box(), { key, ...more });
/**
 * Compares just the first child of each option, so a hint after the name does not matter. Without
 * a menu, the list is empty.
 */
const options = () => screen.queryAllByRole('option').map(option => option.firstChild!.textContent);
const told = () => errors.mock.calls.map(([message]) => message);

beforeEach(() => {
  [sent, fileSearches] = [[], []];
  errors.mockClear();
  // The stores live outside the component and would carry the state of one test into the next.
  useHomeChat.setState(useHomeChat.getInitialState());
  useDrafts.setState({ drafts: {} });
  useWorkbench.setState({ project: { uniqId: 'p-alpha', name: 'Alpha', shortName: 'ALP', source: 'qd' }, projects: [] });
  // Must be in place before the render, so that requests made while mounting already reach it.
  fakeQv({
    'chat:send': request => (sent.push(request), { ok: true }),
    'chat:files': (_, query) =>
      new Promise(resolve => fileSearches.push({ query, answer: files => resolve({ folder: true, files }) })),
    'chat:models': () => ({
      codex: ['a', 'b', 'c'].map(value => ({ value, label: `Model ${value}` })),
      acp: { opencode: [], gemini: [], qwen: [] },
    }),
  });
  render(<Composer />, { wrapper: KitProvider });
});
afterEach(cleanup);

test('Enter sends, unless it is meant for a new line or an input method', () => {
  type(' Hello ');
  press('Enter', { shiftKey: true });
  // An Enter during composition confirms the input method's text, so it must not send a
  // half-written message.
  press('Enter', { isComposing: true });
  expect(sent).toEqual([]);
  press('Enter');
  expect([sent.map(({ text }) => text), box().value]).toEqual([['Hello'], '']);
});

test('commands are listed, picked and run without anything being sent', () => {
  const agentCommands = ['review', 'reset'].map(name => ({ name, description: '', hint: null }));
  // The agent's own commands join the built-in ones: "/re" finds the built-in "/read" as well as
  // both of these.
  act(() => useHomeChat.setState({ acpCommands: { claude: agentCommands } }));
  type('/re');
  expect(options()).toEqual(['/read', '/review', '/reset']);
  press('Escape');
  expect(options()).toEqual([]);
  // The command is completed and given its level with the keys of the menu alone. Running it
  // empties the box.
  type('/eff');
  press('Tab');
  press('ArrowUp');
  press('Enter');
  expect([useHomeChat.getState().effort, box().value]).toEqual(['high', '']);
  // "$&" would mean the matched text in a JavaScript replacement string. It has to come out
  // unchanged when the template is filled.
  type('/plan $& DEV-12');
  press('Enter');
  expect(box().value).toMatch(/^Create an implementation plan .* Task: \$& DEV-12$/);
  expect(sent).toEqual([]);
  // With text behind it, "/new" does not count as a command, so this goes out as an ordinary
  // message.
  type('/new later');
  press('Enter');
  expect(sent).toHaveLength(1);
});

test('a mention shows the answer to the latest query, and keeps the text after the caret', async () => {
  // An @ inside a word, as in a mail address, opens no menu.
  type('ab@cd');
  expect(screen.queryByRole('listbox')).toBeNull();
  // "see @" has 5 characters, so the caret stands right behind the query and " now" remains after
  // it.
  const write = (query: string) =>
    fireEvent.change(box(), { target: { value: `see @${query} now`, selectionStart: 5 + query.length } });
  for (const [count, query] of ['lo', 'log'].entries()) {
    write(query);
    await waitFor(() => expect(fileSearches).toHaveLength(count + 1), PATIENCE);
  }
  // The answers arrive in reverse order: the late one for "lo" must not replace the one for "log".
  await act(async () => fileSearches[1]!.answer(['login.ts']));
  await act(async () => fileSearches[0]!.answer(['lock.ts']));
  // At Enter, a Korean input method takes back the last syllable, and inserts it again.
  for (const query of ['', 'log']) write(query);
  press('Enter');
  expect([box().value, box().selectionStart]).toEqual(['see @login.ts  now', 14]);
});

test('while answers are slow, mentions that no longer fit are not offered, and the chosen one stays chosen', async () => {
  async function mention(query: string, files: string[]) {
    fireEvent.change(box(), { target: { value: `@${query}`, selectionStart: 1 + query.length } });
    // Read before the new search is answered, so it holds what the menu shows in the meantime.
    const offered = options();
    await waitFor(() => expect(fileSearches.at(-1)?.query).toBe(query), PATIENCE);
    await act(async () => fileSearches.at(-1)!.answer(files));
    return offered;
  }
  await mention('lo', ['lock.ts', 'log.ts']);
  // Of the two earlier files, "log.ts" fits the longer query and "lock.ts" does not, so the old
  // answer is narrowed down until the new one comes.
  expect(await mention('log', ['log.ts', 'login.ts'])).toEqual(['log.ts']);
  press('ArrowDown');
  const late = { id: 1, uniqId: 'p-log', name: 'Logistics', shortName: 'LOG', source: 'qd' } as const;
  // The new project moves "login.ts" from the second place to the third. Enter must still take it,
  // so the choice has to follow the item and not its position.
  act(() => void useWorkbench.setState({ projects: [late] }));
  expect(options()).toEqual(['Logistics', 'log.ts', 'login.ts']);
  press('Enter');
  expect(box().value).toBe('@login.ts ');

  // The pointer moves over the box until the search is answered, while the menu has nothing to
  // show. Enter must work right after the answer all the same.
  const moving = setInterval(() => fireEvent.pointerMove(box()), 50);
  await mention('ca', ['cart.ts']);
  clearInterval(moving);
  press('Enter');
  expect([box().value, sent], 'an empty menu does not wait for the pointer').toEqual(['@cart.ts ', []]);
});

test('tasks of the own project are offered first, also by their number, and nothing is "not found" while a search goes on', async () => {
  // The titles are all equal and contain "#12", so a match in the title cannot explain the order;
  // the key and the project must.
  const item = (id: number, key: string, project_name: string) => ({ id, key, title: 'Fix #12', project_name });
  const tasks = [item(1, '#12', 'Beta'), item(2, 'ALP-3', 'Alpha'), item(3, 'ALP-12', 'Alpha')];
  // Holds back the wiki search alone, so that one search is still going on when the others have
  // found nothing.
  let answerWiki = () => {};
  const wiki = new Promise<void>(resolve => (answerWiki = resolve));
  fakeQv({
    async 'api:request'({ path, query }) {
      if (path.startsWith('/wiki/')) await wiki;
      const found = /^#12?$/.test(String(query?.['q'])) ? tasks : [];
      // A search limited to a project finds ALP-12 alone; the general one finds all three tasks,
      // with the foreign one first.
      return { ok: true, status: 200, data: query?.['project'] ? tasks.slice(2) : found };
    },
    'chat:files': () => ({ folder: true, files: [] }),
  });
  act(() => void useWorkbench.setState(({ project }) => ({ projects: [project!] })));
  type('@#1');
  await waitFor(() => expect(options()).toEqual(['ALP-3 Fix #12', 'ALP-12 Fix #12', '#12 Fix #12']), PATIENCE);
  type('@#12');
  expect(options()).not.toContain('#12 Fix #12'); // until the own one is found
  // ALP-12 leads because its number is exactly 12, and ALP-3 follows as a task of the same
  // project. Beta's task comes last although its key is the typed text.
  await waitFor(() => expect(options()).toEqual(['ALP-12 Fix #12', 'ALP-3 Fix #12', '#12 Fix #12']), PATIENCE);

  type('@none');
  // The status text is beside the list and not in it, so the parent is read.
  const status = () => screen.getByRole('listbox').parentElement!.textContent;
  await waitFor(() => expect(options()).toEqual([]), PATIENCE);
  expect(status()).toContain('Searching...');
  answerWiki();
  await waitFor(() => expect(status()).toContain('No matches.'), PATIENCE);
});

test('of dropped files, four images are attached and every other one is refused with its reason', async () => {
  // One PDF and five PNG files: the PDF is refused for its type, four images fit, and the fifth
  // exceeds the limit. That makes two messages.
  const files = ['application/pdf', ...Array<string>(5).fill('image/png')].map(type => new File(['x'], 'shot', { type }));
  fireEvent.drop(box(), { dataTransfer: { types: ['Files'], files } });
  expect(await screen.findAllByAltText('shot', {}, PATIENCE)).toHaveLength(4);
  expect(told()).toEqual(['Images must be PNG, JPEG, GIF or WebP.', 'Attach at most 4 images.']);
  // Images alone are enough to send; the text may be empty.
  press('Enter');
  expect(sent).toMatchObject([{ text: '', images: Array.from({ length: 4 }, () => ({ type: 'image/png', data: btoa('x') })) }]);
});

test('after a choice, and when the user attaches an image, the message box has the focus', async () => {
  const access = screen.getByRole('button', { name: /^Access/ });
  access.focus();
  fireEvent.keyDown(access, { key: 'Enter' });
  fireEvent.click(await screen.findByRole('menuitemradio', { name: /^Read only/ }, PATIENCE));
  await waitFor(() => expect(document.activeElement).toBe(box()), PATIENCE);

  const attach = screen.getByRole('button', { name: 'Attach images' });
  attach.focus();
  fireEvent.click(attach);
  expect(document.activeElement).toBe(box());
});

test('a refused message stays in the box', () => {
  // The spaces at the seam shrink to one, and the trailing one goes: "Hello there".
  type('Hello   ');
  act(() => insertIntoMessage(undefined, ' there '));
  // Nine chips are one more than the limit of eight.
  for (let chip = 0; chip < 9; chip++) act(() => addContextChip({ source: 'file', label: 'a.ts', text: 'a' }));
  press('Enter');
  // The chips are still too many, but the access is checked before them, so the second refusal
  // names Codex.
  act(() => useHomeChat.setState({ cli: 'codex', access: 'ask' }));
  press('Enter');
  expect(told()).toEqual([expect.stringMatching(/^Attach at most 8 context/), expect.stringMatching(/^Codex cannot ask/)]);
  expect([box().value, sent]).toEqual(['Hello there', []]);
});

test('a model is picked by a digit from the box or the panel, also a folded one, or by its name', async () => {
  const model = () => useHomeChat.getState().model;
  press('2', { ctrlKey: true });
  expect(model()).toBe('claude-opus-5-5');
  // The key event still reaches the box, but without the focus the digit must not change the
  // model.
  box().blur();
  press('3', { ctrlKey: true });
  expect(model()).toBe('claude-opus-5-5');

  const openPanel = () => fireEvent.click(screen.getByRole('button', { name: /^Agent and model/ }));
  act(() => useHomeChat.getState().setAgent('codex', ''));
  openPanel();
  await screen.findByText('2 models', {}, PATIENCE);
  expect(screen.queryByRole('button', { name: /is not installed$/ })).toBeNull(); // this is not known yet
  // Sent to the window and not to the box: while the panel is open, the digits work without the
  // box having the focus.
  fireEvent.keyDown(window, { key: '3', ctrlKey: true });
  expect(model()).toBe('c');
  openPanel();
  // This name is not in the list. It is taken as typed, without the spaces around it.
  fireEvent.change(screen.getByLabelText('Search models'), { target: { value: ' my-model ' } });
  fireEvent.keyDown(screen.getByLabelText('Search models'), { key: 'Enter' });
  expect(model()).toBe('my-model');
});
