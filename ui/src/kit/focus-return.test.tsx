// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Select } from './select.js';
import { toast, Toaster } from './toaster.js';

afterEach(cleanup);

const options = [{ value: 'open', label: 'Open' }];
const search = { label: 'Search', onType: () => {}, note: 'Nothing found.' };

test.for([
  { list: 'plain', movesOn: false },
  { list: 'plain', movesOn: true },
  { list: 'searched', movesOn: false },
  { list: 'searched', movesOn: true },
])(
  'a select with a $list list gets the focus back after a choice, unless the user moves on ($movesOn)',
  async ({ list, movesOn }) => {
    let focusAtChoice: Element | null = null;
    render(
      <>
        <Select
          aria-label="State"
          options={options}
          value={undefined}
          onChange={() => {
            focusAtChoice = document.activeElement;
          }}
          {...(list === 'searched' && { search })}
        />
        <input aria-label="Next step" />
      </>,
    );
    const [field, next] = [screen.getByLabelText('State'), screen.getByLabelText('Next step')];
    fireEvent.click(field);
    fireEvent.click((await screen.findAllByRole('option'))[0]!);
    expect(document.activeElement, 'for a Tab that follows at once').toBe(field);
    expect(focusAtChoice, 'for a Tab after a choice that disables the select').toBe(field);
    if (movesOn) next.focus();
    await new Promise(resolve => setTimeout(resolve)); // the list's own timer was set before this one
    expect(screen.queryByRole('option')).toBeNull();
    expect(document.activeElement).toBe(movesOn ? next : field);
  },
);

test('a dismissed toast does not take the focus from where the user has moved on', async () => {
  render(
    <>
      <input aria-label="Before" />
      <input aria-label="Next step" />
      <Toaster />
    </>,
  );
  const [before, next] = [screen.getByLabelText('Before'), screen.getByLabelText('Next step')];
  act(() => void toast('Not saved', { cancel: { label: 'Dismiss', onClick: () => {} } }));
  const dismiss = await screen.findByText('Dismiss');
  fireEvent.focusIn(dismiss, { relatedTarget: before });
  fireEvent.click(dismiss);
  await waitFor(() => expect(screen.queryByText('Dismiss')).toBeNull());
  next.focus();
  act(() => void toast('Saved'));
  await screen.findByText('Saved');
  await act(async () => {});
  expect(document.activeElement).toBe(next);
});
