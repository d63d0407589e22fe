// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { useState, type Dispatch, type SetStateAction } from 'react';
import { expect, test } from 'vitest';
import { takeOutSent } from './typed-since.js';

test('a key that is pressed just as the sent text goes does not bring it back', () => {
  let setText!: Dispatch<SetStateAction<string>>;
  function Field() {
    const [text, set] = useState('Sent');
    setText = set;
    return <input value={text} onChange={event => set(event.target.value)} />;
  }
  render(<Field />);
  const field = screen.getByRole<HTMLInputElement>('textbox');
  fireEvent.change(field, { target: { value: 'Sent, ne' } });
  act(() => {
    takeOutSent('Sent', setText);
    fireEvent.change(field, { target: { value: `${field.value}xt` } });
  });
  expect(field.value).toBe(', next');
});
