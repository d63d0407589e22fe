// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { ExactText } from './exact-text.js';

test('a path cannot be disguised as another one, neither in its line nor in its tooltip', () => {
  render(<ExactText>{'bin/\u202egpj.exe'}</ExactText>);
  expect(screen.getByTitle('bin/<U+202E>gpj.exe').textContent).toBe('bin/<U+202E>gpj.exe');
});
