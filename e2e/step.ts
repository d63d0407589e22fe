import { afterEach } from 'vitest';

let current = '';

/** Says what a long test does next. If the test fails there, its report begins with this name. */
export const step = (name: string): void => void (current = name);

afterEach(({ task }) => {
  const [error] = task.result?.errors ?? [];
  if (error && current) error.message = `${current}: ${error.message}`;
  current = '';
});
