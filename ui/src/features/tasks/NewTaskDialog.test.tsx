// @vitest-environment happy-dom
import { fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { Member } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { KitProvider } from '../../kit/provider.js';
import { NewTaskDialog } from './NewTaskDialog.js';

test('Enter chooses a person from a long list; only in a field of the form it creates the task', async () => {
  const created: unknown[] = [];
  fakeQv({
    'api:request': async ({ method, body }: ApiRequest) => {
      if (method === 'POST') created.push(body);
      return { ok: true, status: 200, data: { success: true, data: { id: 9, uniq_id: 't9', case_no: 9, title: 'Half a task' } } };
    },
  });
  const people = Array.from({ length: 12 }, (_, i): Member => {
    const name = `Person ${i + 1}`;
    return { user_id: i + 1, name, raw_name: name, short_name: '', photo: null };
  });
  const project = { id: 11, uniqId: 'p', source: 'v4', task_type: 2 } as unknown as ProjectDetail;
  const lists = { types: [], members: people, sprints: [] };
  const nothing = () => {};
  render(
    <KitProvider>
      <NewTaskDialog open onOpenChange={nothing} project={project} onCreated={nothing} onOpenTask={nothing} {...lists} />
    </KitProvider>,
  );
  const title = await screen.findByRole('textbox', { name: 'Title' });
  fireEvent.change(title, { target: { value: 'Half a task' } });

  fireEvent.click(screen.getByRole('combobox', { name: 'Assignee' }));
  const search = within(await screen.findByRole('dialog', { name: 'Search' })).getByRole('combobox');
  fireEvent.change(search, { target: { value: 'Person 12' } });
  await waitFor(() => expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual(['Person 12']));
  fireEvent.keyDown(search, { key: 'Enter' });
  await waitFor(() => expect(screen.getByRole('combobox', { name: 'Assignee' }).textContent).toBe('Person 12'));
  expect(created).toEqual([]);

  fireEvent.keyDown(title, { key: 'Enter' });
  await waitFor(() => expect(created).toMatchObject([{ title: 'Half a task', assign_to: 12 }]));
});
