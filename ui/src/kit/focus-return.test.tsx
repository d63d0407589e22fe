// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Combobox } from './combobox.js';
import { Select } from './select.js';

afterEach(cleanup);

const options = [{ value: 'qa', label: 'Ready for QA' }];

test.for([
  { name: 'Select', Field: Select, movesOn: false },
  { name: 'Select', Field: Select, movesOn: true },
  { name: 'Combobox', Field: Combobox, movesOn: false },
  { name: 'Combobox', Field: Combobox, movesOn: true },
])('$name takes the focus back after a choice, unless the user has moved on ($movesOn)', async ({ Field, movesOn }) => {
  render(
    <>
      <Field aria-label="State" options={options} value={undefined} onChange={() => {}} />
      <input aria-label="Next step" />
    </>,
  );
  const [field, next] = [screen.getByLabelText('State'), screen.getByLabelText('Next step')];
  fireEvent.click(field);
  fireEvent.click(await screen.findByRole('option'));
  if (movesOn) next.focus();
  await new Promise(resolve => setTimeout(resolve)); // the list's own timer was set before this one
  expect(screen.queryByRole('option')).toBeNull();
  expect(document.activeElement).toBe(movesOn ? next : field);
});
