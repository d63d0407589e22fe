// @vitest-environment happy-dom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { HandoffDialog } from './HandoffDialog.js';

test('after a failure, the people are asked for again when their list opens', async () => {
  let isDown = true;
  fakeQv({
    'api:request': () =>
      isDown
        ? { ok: false, status: 503, data: { error: 'Come back later.' } }
        : { ok: true, status: 200, data: { success: true, users: [{ id: 7, name: 'Ann Lee' }] } },
  });
  const task = { id: 4, key: 'ALP-4', title: 'Fix login', source: 'qd' } as const;
  render(<HandoffDialog open onOpenChange={() => {}} task={task} />, { wrapper: KitProvider });
  const people = await screen.findByLabelText('Next person');
  fireEvent.click(people);
  await screen.findByText('Come back later.');
  fireEvent.click(people);
  isDown = false;
  fireEvent.click(people);
  await screen.findByRole('option', { name: 'Ann Lee' });
});
