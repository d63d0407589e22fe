// @vitest-environment happy-dom
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { Command, CommandInput, CommandItem, CommandList } from './command.js';

test('the search box has a name, and always names the entry that Enter takes', async () => {
  render(
    <Command label="Fruit">
      <CommandInput />
      <CommandList>
        {['Apple', 'Banana', 'Cherry'].map(name => (
          <CommandItem key={name} value={name} keywords={[name]}>
            {name}
          </CommandItem>
        ))}
      </CommandList>
    </Command>,
  );
  const box = screen.getByRole('combobox', { name: 'Fruit' });
  const told = () => document.getElementById(box.getAttribute('aria-activedescendant')!)?.textContent;
  await waitFor(() => expect(told()).toBe('Apple'));
  fireEvent.change(box, { target: { value: 'an' } });
  await waitFor(() => expect(told()).toBe('Banana'));
  fireEvent.keyDown(box, { key: 'ArrowDown' });
  fireEvent.change(box, { target: { value: '' } });
  fireEvent.keyDown(box, { key: 'End' });
  await waitFor(() => expect(told()).toBe('Cherry'));
  fireEvent.change(box, { target: { value: 'kiwi' } });
  await waitFor(() => expect(told()).toBeUndefined());
});
