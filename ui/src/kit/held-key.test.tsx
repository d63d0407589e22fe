// @vitest-environment happy-dom
import { createEvent, fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { KitProvider } from './provider.js';

test('a double press of Enter on a button does not send the message that gets the focus, but a later one does', () => {
  render(
    <KitProvider>
      <button>Send answer</button>
      <textarea aria-label="Message" defaultValue="Half a mess" />
    </KitProvider>,
  );
  const [button, message] = [screen.getByRole('button'), screen.getByRole('textbox')];
  /** Whether the press reaches the control. */
  function press(key: string, target: HTMLElement, timeStamp: number): boolean {
    const event = createEvent.keyDown(target, { key });
    Object.defineProperty(event, 'timeStamp', { value: timeStamp });
    return fireEvent(target, event);
  }
  expect(press('Enter', button, 0)).toBe(true);
  expect([press('Enter', message, 150), press('Enter', message, 900)]).toEqual([false, true]);
  press('Enter', button, 2000);
  expect([press('!', message, 2100), press('Enter', message, 2200)]).toEqual([true, true]);
});
