// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { toast } from '../../kit/toaster.js';
import { readChecklist } from '../../api/task-detail.js';
import { TaskChecklist } from './TaskChecklist.js';

/**
 * Raw items and groups as the server would send them. The groups have no id, which the second test
 * depends on.
 */
const item = (id: number, label: string) => ({ id, label, is_completed: false });
const groups = [{ name: 'Before', items: [item(1, 'Plan'), item(2, 'Build')] }];
const checklist = readChecklist({ enabled: true, total: 2, groups });
/**
 * The same checklist with both items ticked, as the server would answer after the last change.
 */
const finished = readChecklist({
  ...checklist,
  done: 2,
  groups: [{ ...groups[0], items: groups[0]!.items.map(item => ({ ...item, is_completed: true })) }],
});

// Unmounts the first test's checklist, whose rows would otherwise be counted in the second.
afterEach(cleanup);

test('changes are saved one after the other; a saved tick stays, and what the server refuses is undone but keeps the typed text', async () => {
  const errors = vi.spyOn(toast, 'error').mockReturnValue(0);
  // Each request stays open until the test calls its answer, so the test decides when the server
  // replies. The act call lets React finish the renders that a reply causes.
  const sent: { request: ApiRequest; answer: (result: ApiResult) => Promise<void> }[] = [];
  fakeQv({
    'api:request': (request: ApiRequest) =>
      new Promise(resolve => sent.push({ request, answer: result => act(async () => resolve(result)) })),
  });
  const onChange = vi.fn();
  render(
    <KitProvider>
      <TaskChecklist taskId={4} source="v4" checklist={checklist} onChange={onChange} />
    </KitProvider>,
  );
  expect(screen.queryByText('Before')).toBeNull(); // a single group needs no heading

  fireEvent.click(screen.getByRole('checkbox', { name: 'Complete Plan' }));
  fireEvent.click(screen.getByRole('checkbox', { name: 'Complete Build' }));
  fireEvent.click(screen.getByRole('checkbox', { name: 'Complete Plan' })); // it is still being changed
  // Three clicks, but one request: Build waits for the answer to Plan, and the second click on
  // Plan was dropped because that item was busy.
  await vi.waitFor(() =>
    expect(sent.map(({ request }) => request)).toEqual([
      { method: 'PATCH', path: '/scrum/api/tasks/4/checklist-items/1', source: 'v4' },
    ]),
  );
  // A colleague had ticked it already, so the first request has removed the tick.
  await sent[0]!.answer({ ok: true, status: 200, data: { success: true, data: checklist } });
  await vi.waitFor(() => expect(sent[1]?.request.path).toBe('/scrum/api/tasks/4/checklist-items/2'));
  await sent[1]!.answer({ ok: true, status: 200, data: { success: true, data: finished } });
  // The first answer left Plan unticked although a tick was wanted, so the same PATCH goes out
  // again. It comes third because Build had joined the queue before that answer arrived.
  await vi.waitFor(() => expect(sent[2]?.request).toEqual(sent[0]!.request));
  await sent[2]!.answer({ ok: true, status: 200, data: { success: true, data: finished } });
  expect(onChange.mock.calls).toMatchObject([[checklist], [finished], [finished]]);

  const field = screen.getByRole<HTMLInputElement>('textbox');
  fireEvent.change(field, { target: { value: ' Ship ' } });
  fireEvent.submit(field);
  // The title is trimmed only for the request; the field gets its text back with the spaces after
  // the refusal.
  await vi.waitFor(() => expect(sent[3]?.request.body).toEqual({ title: 'Ship' }));
  await sent[3]!.answer({ ok: false, status: 403, data: { error: 'You may only read this task.' } });
  await vi.waitFor(() => expect(field.value).toBe(' Ship '));
  // Still three calls: a refused change does not reach onChange, and the server's own message is
  // shown as the error.
  expect([onChange.mock.calls.length, errors.mock.lastCall]).toEqual([3, ['You may only read this task.']]);
});

test('groups without ids show only their own items', () => {
  // Neither group has an id, so their earlier rows have to be matched by position. Matching null
  // with null would find the first group both times and list Plan and Build under After as well.
  const two = readChecklist({ total: 3, groups: [...groups, { name: 'After', items: [item(3, 'Ship')] }] });
  render(
    <KitProvider>
      <TaskChecklist taskId={5} source="v4" checklist={two} onChange={() => {}} />
    </KitProvider>,
  );
  expect(screen.getAllByRole('listitem').map(row => row.textContent)).toEqual(['Plan', 'Build', 'Ship']);
});
