// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { KitProvider } from './provider.js';

afterEach(cleanup);

test('a finger does not press a button that shows only now, and a double tap neither, but the next tap and the mouse do', () => {
  let pressed = 0;
  render(
    <KitProvider>
      <button onClick={() => pressed++}>Delete</button>
    </KitProvider>,
  );
  const button = screen.getByText('Delete');
  button.style.opacity = '0';
  function press(detail = 1, pointerType = 'touch'): number {
    fireEvent.pointerDown(button, { pointerType });
    button.style.opacity = '1'; // a tap moves the pointer there before it clicks
    fireEvent(button, new PointerEvent('click', { bubbles: true, detail, pointerType }));
    return pressed;
  }
  expect([press(), document.activeElement]).toEqual([0, button]);
  expect([press(2), press()]).toEqual([0, 1]);
  button.style.opacity = '0';
  expect(press(1, 'mouse')).toBe(2);
});
