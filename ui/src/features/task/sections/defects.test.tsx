// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { KitProvider } from '../../../kit/provider.js';
import { launchTaskAgent } from '../../agent-work/launch-task-agent.js';
import { defectLabel, humanizeDefectValue, isOpenDefect, readDefect } from './defects.js';
import { TaskDefectsSection } from './TaskDefectsSection.js';

vi.mock('../../agent-work/launch-task-agent.js', () => ({ launchTaskAgent: vi.fn(), profileWithId: (id: number) => ({ id }) }));
const launch = vi.mocked(launchTaskAgent);

const DEFECTS = [
  { id: 7, defect_no: 3, title: 'Blank page', severity: 'minor', status: 'in_progress', description: '<p>White.</p>' },
  { id: 9, severity: 'Critical' },
  { id: 8, defect_no: 4, title: 'Typo', status: ' CLOSED ' },
];
const profile = (id: number, name: string, cli: string, kind = 'agent') => ({ id, name, cli, kind, is_active: true });

let allowed: boolean;
beforeEach(() => {
  allowed = true;
  launch.mockReset();
  const answers: Record<string, object> = {
    '/test-lab/api/links/workitem-defects': { success: true, defects: DEFECTS },
    '/test-lab/api/defects/detail/7': {
      success: true,
      defect: { ...DEFECTS[0], steps_to_reproduce: 'Open it.', expected: '', actual: 'Nothing.' },
    },
    '/agent-board/api/agent-profiles': {
      success: true,
      data: {
        profiles: [
          profile(1, 'Gemini', 'gemini'),
          profile(2, 'Tester', 'claude', 'qa_agent'),
          profile(3, 'Codex', 'codex'),
          profile(4, 'Claude', 'claude'),
        ],
      },
    },
  };
  fakeQv({
    'tools:icons': async () => ({}),
    'tools:list': async () => ({
      shells: [],
      workspaces: [],
      agents: ['claude', 'codex'].map(id => ({ id, name: id, installed: true, path: id, bin: id, vendor: '' })),
    }),
    'api:request': async ({ path, query }: ApiRequest) => {
      if (path.endsWith('/task-agent-rights')) {
        const rights = Object.fromEntries(
          String(query!['ids'])
            .split(',')
            .map(id => [id, allowed]),
        );
        return { ok: true, status: 200, data: { success: true, data: rights } };
      }
      return answers[path] ? { ok: true, status: 200, data: answers[path] } : { ok: false, status: 500, error: 'Broken.' };
    },
  });
});
afterEach(cleanup);

const button = (name: string) => screen.findByRole('button', { name });
const show = (id: number) =>
  render(
    <KitProvider>
      <TaskDefectsSection task={{ id, source: 'qd', title: 'Fix login' } as TaskDetail} />
    </KitProvider>,
  );
const enabled = async (name: string) => {
  await waitFor(async () => expect((await button(name)).hasAttribute('disabled')).toBe(false));
  return button(name);
};

test('defects are listed newest first, and the agent that fixes them is told the open ones', async () => {
  show(4);
  await screen.findByText('2 open / 3');
  expect(screen.getAllByRole('listitem').map(row => row.textContent)).toEqual([
    '#9Untitled defectCriticalNew',
    'BUG-4Typo CLOSED ',
    'BUG-3Blank pageMinorIn progressWhite.',
  ]);
  fireEvent.click(await enabled('Fix with agent'));
  await screen.findByRole('dialog', { name: 'Fix 2 defects with an agent' });
  expect(screen.getByRole('combobox', { name: 'Agent' }).textContent).toBe('Claude');

  launch.mockRejectedValueOnce(new Error('Link a code folder first.'));
  fireEvent.click(await button('Start'));
  await waitFor(() => expect(launch).toHaveBeenCalledOnce());
  expect(launch.mock.lastCall![0]).toMatchObject({
    purpose: 'fix',
    choose: { id: 4 },
    defects: [
      { id: 9, defect_no: '#9', title: 'Defect 9', severity: 'Critical', status: null, description: null },
      {
        ...{ id: 7, defect_no: 'BUG-3', title: 'Blank page', severity: 'minor', status: 'in_progress' },
        description: '<p>White.</p>\nSteps to reproduce: Open it.\nActual: Nothing.',
      },
    ],
  });
  fireEvent.click(await enabled('Start')); // the dialog has stayed open
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());

  fireEvent.click(await button('Run QA'));
  expect((await screen.findByRole('combobox', { name: 'Agent' })).textContent).toBe('Tester');

  // While that agent is starting, a closed dialog cannot start another one.
  let end = () => {};
  launch.mockReturnValueOnce(new Promise((_, fail) => (end = () => fail(new Error('The disk is full.')))));
  fireEvent.click(await button('Start'));
  fireEvent.click(await button('Cancel'));
  expect(launch.mock.lastCall![0].makeFinal!()).toBe(false);
  const isBusy = async (name: string) => (await button(name)).getAttribute('aria-busy') === 'true';
  expect([await isBusy('Run QA'), await isBusy('Fix with agent')]).toEqual([true, true]);
  end();
  await waitFor(async () => expect(await isBusy('Run QA')).toBe(false));
});

test('a user who may not assign agents to the task can start none on it', async () => {
  allowed = false;
  show(5);
  for (const name of ['Run QA', 'Fix with agent']) {
    await screen.findByRole('group', { name }); // says why
    expect((await button(name)).hasAttribute('disabled')).toBe(true);
  }
});

test('statuses and numbers are shown as people write them', () => {
  const states = ['Fixed', ' CLOSED ', 'duplicate', 'retest', 'reopened', 'new', null];
  expect(states.map(status => isOpenDefect(readDefect({ status })))).toEqual([false, false, false, false, true, true, true]);
  expect([{ id: 5 }, { id: 5, defect_no: 7 }].map(defect => defectLabel(readDefect(defect)))).toEqual(['#5', 'BUG-7']);
  expect(humanizeDefectValue('in_progress_now')).toBe('In progress now');
});
