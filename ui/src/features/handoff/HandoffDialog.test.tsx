// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { readTaskDetail, type TaskDetail } from '../../api/task-detail.js';
import { KitProvider } from '../../kit/provider.js';
import { HandoffDialog } from './HandoffDialog.js';

const USERS = [
  { id: 7, name: 'Ann Lee' },
  { id: 8, name: 'Bo Ray' },
];
/**
 * The fake server reads this at each request, so a test can let it fail and recover while the
 * dialog is open.
 */
let isDown: boolean;

beforeEach(() => {
  isDown = false;
  fakeQv({
    'api:request': ({ query }: ApiRequest) => {
      if (isDown) return { ok: false, status: 503, data: { error: 'Come back later.' } };
      // The case counts here: "bo" finds nobody, while "Bo Ray" finds one person and an empty text
      // finds both.
      const users = USERS.filter(({ name }) => name.includes(String(query?.['q'])));
      return { ok: true, status: 200, data: { success: true, users } };
    },
  });
});
afterEach(cleanup);

/**
 * No agent is passed, so the dialog shows the fields for writing the handoff by hand.
 */
function openDialog(): void {
  const task: TaskDetail = { ...readTaskDetail({ id: 4, title: 'Fix login' }), source: 'qd' };
  render(<HandoffDialog open onOpenChange={() => {}} task={task} />, { wrapper: KitProvider });
}

function openPeople(): HTMLElement {
  openDialog();
  const people = screen.getByLabelText('Next person');
  fireEvent.click(people);
  return people;
}

test('after a failure, the people are loaded again when their list opens', async () => {
  isDown = true;
  const people = openPeople();
  await screen.findByText('Come back later.');
  // The list has to close first, because it is the next opening that asks the server again.
  fireEvent.keyDown(screen.getByPlaceholderText('Search by name'), { key: 'Escape' });
  isDown = false;
  fireEvent.click(people);
  await screen.findByRole('option', { name: 'Ann Lee' });
});

test('Enter chooses the person whose name was typed, even before the server has answered', async () => {
  const people = openPeople();
  await screen.findByRole('option', { name: 'Ann Lee' });
  const search = screen.getByPlaceholderText('Search by name');
  fireEvent.change(search, { target: { value: 'bo' } });
  // Nothing is awaited after the typing, so the choice has to come from the people loaded before.
  // The fake server would not find "bo" anyway.
  fireEvent.keyDown(search, { key: 'Enter' });
  expect(people.textContent).toBe('Bo Ray');
});

test('Enter chooses the person whom the server has found, and not the one who was chosen before', async () => {
  openDialog();
  const people = screen.getByLabelText('Next person');
  // The second round is the one that matters: Ann Lee is already chosen when Bo Ray is searched
  // for.
  for (const { name } of USERS) {
    fireEvent.click(people);
    const search = screen.getByPlaceholderText('Search by name');
    const before = people.textContent;
    fireEvent.change(search, { target: { value: name } });
    // Typing alone must not change the choice, nor hide the name of the person chosen before.
    expect(people.textContent).toBe(before);
    await screen.findByRole('option', { name });
    fireEvent.keyDown(search, { key: 'Enter' });
    expect(people.textContent).toBe(name);
  }
});
