// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ToolCatalogue } from '#contract/tools.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { loadTools } from '../api/tools.js';
import { toast } from '../kit/toaster.js';
import { useWorkbench } from '../stores/workbench.js';
import { NewTabMenu } from './NewTabMenu.js';
import { openShell } from './open-shell.js';

const path = '/bin/x';
const agent = (id: string, name: string, installed = true) => ({ id, name, installed, path, bin: id, vendor: `${name} Inc.` });
const catalogue: ToolCatalogue = {
  shells: [
    { id: 'fish', name: 'Fish', installed: false, path: null },
    { id: 'bash', name: 'Bash', installed: true, path },
  ],
  agents: [agent('claude', 'Claude Code'), agent('codex', 'Codex'), agent('amp', 'Amp', false), agent('droid', 'Droid', false)],
  workspaces: [
    { id: 'herdr', name: 'herdr', vendor: '', mode: 'terminal', installed: true, path },
    { id: 'orca', name: 'Orca', vendor: '', mode: 'external', installed: true, path },
  ],
};
const account = (id: string, label: string) => ({ id, label, kind: 'codex' as const, dir: `/${id}` });

const detect = vi.fn(() => Promise.resolve(catalogue));
let folder: () => Promise<string | null>;
const launched = vi.fn(() => Promise.resolve({ name: 'Orca' }));
beforeEach(() => {
  cleanup();
  launched.mockClear();
  folder = () => Promise.resolve('/code/alpha');
  fakeQv({
    'tools:list': detect,
    'tools:icons': () => Promise.resolve({}),
    'accounts:list': () => ({
      accounts: [account('a', 'Work'), account('b', 'Home')],
      limits: { maxAccounts: 10, maxLabel: 40 },
    }),
    'folder:get': () => folder(),
    'tools:launch-external': launched,
  });
});

async function choose(name: RegExp) {
  const onDone = vi.fn();
  await act(async () => render(<NewTabMenu onDone={onDone} />));
  const known = folder;
  folder = () => new Promise(() => {}); // choosing an agent must not wait for this, since the user goes on typing
  await act(async () => fireEvent.click(screen.getByRole('option', { name })));
  folder = known;
  expect(onDone).toHaveBeenCalledOnce();
  cleanup();
  const { tabs, activeTabId } = useWorkbench.getState();
  const { title, params } = tabs.find(tab => tab.id === activeTabId)!;
  return { title, params };
}

const type = (value: string) => act(async () => fireEvent.change(screen.getByRole('combobox'), { target: { value } }));

test('lists what is installed, each agent followed by its saved accounts, and says so while it looks for them', async () => {
  let find = () => {};
  detect.mockReturnValueOnce(new Promise(resolve => (find = () => resolve(catalogue))));
  await act(async () => render(<NewTabMenu onDone={() => {}} />));
  await type('claude');
  screen.getByText('Looking for agents...');
  await act(async () => find());
  screen.getByRole('option', { name: /Claude Code/ });
  await type('xyz');
  screen.getByText('Nothing found.');
  await type('');
  expect(screen.getAllByRole('option').map(option => option.textContent)).toEqual([
    ...['New Terminal: BashCtrlT', 'New Browser Tab', 'Open Preview (local dev server)'],
    ...['Tasks', 'Board', 'Agent Board'],
    ...['Claude CodeClaude Code Inc.', 'CodexCodex Inc.', 'Codex (Work)Account', 'Codex (Home)Account'],
    '2 more agents supported',
    ...['herdrIn a tab', 'OrcaOwn window'],
    ...['Re-scan installed tools', 'Agent settings...'],
  ]);
  expect(screen.getByRole('option', { name: '2 more agents supported' }).getAttribute('aria-disabled')).toBe('true');
});

test('finds entries by the words that are typed, the best one first', async () => {
  await act(async () => render(<NewTabMenu onDone={() => {}} />));
  const find = async (value: string) => {
    await type(value);
    return screen.getAllByRole('option').map(option => option.textContent);
  };
  expect(await find('cod')).toEqual([
    'CodexCodex Inc.',
    'Codex (Work)Account',
    'Codex (Home)Account',
    'Claude CodeClaude Code Inc.',
  ]);
  expect(await find('account home')).toEqual(['Codex (Home)Account']);
  expect(await find('cl')).toEqual(['Claude CodeClaude Code Inc.']);
  expect(await find('cdx')).toEqual(['CodexCodex Inc.', 'Codex (Work)Account', 'Codex (Home)Account']);
});

test('a terminal starts where the user works: in the folder of the active one, or else in the code of the project', async () => {
  useWorkbench.getState().setProject({ uniqId: 'p1', name: 'Alpha', shortName: 'A', source: 'qd' });
  expect(await choose(/Codex \(Home\)/)).toEqual({
    title: 'Codex (Home)',
    params: { toolId: 'codex', cwd: '/code/alpha', account: 'b' },
  });
  folder = () => Promise.resolve('/elsewhere');
  expect((await choose(/Bash/)).params).toEqual({ toolId: 'bash', cwd: '/code/alpha' });
  useWorkbench.getState().activateTab('home');
  await choose(/Orca/);
  expect(launched).toHaveBeenCalledWith('orca', '/elsewhere');
});

test("while the project's code is on a disk that is not connected, only a shell starts", async () => {
  useWorkbench.getState().setProject({ uniqId: 'p1', name: 'Alpha', shortName: 'A', source: 'qd' });
  useWorkbench.getState().activateTab('home');
  folder = () => Promise.reject(new Error('Connect its disk.'));
  for (const name of [/Claude Code/, /Codex \(Home\)/, /herdr/, /Orca/]) expect((await choose(name)).title).toBe('Home');
  expect(toast.getHistory().map(told => 'title' in told && told.title)).toEqual(
    Array.from({ length: 4 }, () => 'Connect its disk.'),
  );
  expect(launched).not.toHaveBeenCalled();
  expect((await choose(/Bash/)).params).toEqual({ toolId: 'bash' });
});

test('"New terminal" does not wait for another search, as the user already types for the terminal', async () => {
  await loadTools();
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date'] });
  detect.mockReturnValueOnce(new Promise(() => {}));
  useWorkbench.getState().activateTab('home');
  await openShell();
  const { tabs, activeTabId } = useWorkbench.getState();
  expect(tabs.find(tab => tab.id === activeTabId)).toMatchObject({ title: 'Bash', params: { toolId: 'bash' } });
  vi.useRealTimers();
});
