// @vitest-environment happy-dom
import { createEvent, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { KitProvider } from './provider.js';

test('a double or long press of Enter or Escape does nothing to the field that gets the focus in between, but a later one does', () => {
  render(
    <KitProvider>
      <button>Send answer</button>
      <input type="search" />
      <textarea aria-label="Message" defaultValue="Half a mess" />
    </KitProvider>,
  );
  const [button, search, message] = [screen.getByRole('button'), screen.getByRole('searchbox'), screen.getByRole('textbox')];
  /** Whether the press reaches the control. */
  function press(key: string, target: HTMLElement, timeStamp: number, repeat = false): boolean {
    const event = createEvent.keyDown(target, { key, repeat });
    Object.defineProperty(event, 'timeStamp', { value: timeStamp });
    return fireEvent(target, event);
  }
  expect(press('Enter', button, 0)).toBe(true);
  expect([press('Enter', message, 150), press('Enter', message, 900)]).toEqual([false, true]);
  press('Enter', button, 2000);
  expect([press('!', message, 2100), press('Enter', message, 2200)]).toEqual([true, true]);

  expect([press('Escape', button, 3000), press('Escape', search, 3100)]).toEqual([true, false]);
  expect([press('Escape', search, 4000), press('Escape', message, 4100)]).toEqual([true, false]);
  expect([press('Escape', message, 5000), press('Escape', message, 5100)], 'an agent may need two').toEqual([true, true]);
  expect([press('Escape', search, 6000), press('Escape', message, 6700, true)]).toEqual([true, false]);
});
