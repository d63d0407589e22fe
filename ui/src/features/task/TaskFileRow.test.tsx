// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { toast } from '../../kit/toaster.js';
import { useWorkbench } from '../../stores/workbench.js';
import { readTaskFile, type TaskFile } from '../../api/task-detail.js';
import { TaskFileRow } from './TaskFileRow.js';

/**
 * Records the error messages in place of showing them. Nothing here clears the record between
 * tests, so the assertions look at the last call only.
 */
const errors = vi.spyOn(toast, 'error').mockReturnValue(0);
const calls: unknown[][] = [];
beforeEach(() => {
  // Emptied in place, because the handlers below and the assertions share this one array.
  calls.length = 0;
  fakeQv({
    'wb:open-external': async (...args: unknown[]) => void calls.push(['open', ...args]),
    'files:download': async (...args: unknown[]) => {
      calls.push(['download', ...args]);
      // Electron wraps an error from the main process in such a text. The test further down
      // expects only the sentence at its end to reach the user.
      throw new Error("Error invoking remote method 'files:download': Error: This file cannot be downloaded from here.");
    },
  });
});

/**
 * Replaces the row shown before, so a test can call this repeatedly and find only the latest
 * buttons. Returns their labels in order; the button with the file's name has no aria-label, so
 * its text is used.
 */
function show(file: Partial<TaskFile>): (string | null)[] {
  cleanup();
  render(
    <KitProvider>
      <TaskFileRow file={readTaskFile({ id: 9, ...file })} source="v4" taskKey="ALP-4" />
    </KitProvider>,
  );
  return screen.queryAllByRole('button').map(button => button.getAttribute('aria-label') ?? button.textContent);
}

test('the actions of a file depend on its place and its type', () => {
  const url = '/scrum/api/tasks/4/files/9/download';
  expect(show({ name: 'a.zip', url })).toEqual(['a.zip', 'Download a.zip']);
  expect(show({ name: 'old.png', file_name: 'a.png', url })).toEqual(['a.png', 'Preview a.png', 'Download a.png']);
  // The address is external despite the capitals in its scheme, so even an image gets no preview.
  // Without a name, the id stands in.
  expect(show({ url: 'HTTPS://files.test/a.png' })).toEqual(['File #9', 'Open File #9']);
  expect(show({ name: 'a.png' })).toEqual([]);
});

test('an external address opens in the browser, a file of the server is downloaded', async () => {
  show({ name: 'a.png', url: 'HTTPS://files.test/a.png' });
  fireEvent.click(screen.getByText('a.png'));
  show({ name: 'a.zip', url: '/a.zip' });
  fireEvent.click(screen.getByText('a.zip'));
  expect(calls).toEqual([
    ['open', 'HTTPS://files.test/a.png'],
    ['download', '/a.zip', 'v4', 'a.zip'],
  ]);
  // The message appears only after the rejected download has been caught, so the test has to wait
  // for it.
  await vi.waitFor(() => expect(errors).toHaveBeenLastCalledWith('This file cannot be downloaded from here.'), 20_000);
});

test('a text opens in a tab of its own, unless it is larger than 20 MB', () => {
  const preview = (size: number) => {
    show({ name: 'a.txt', url: '/a.txt', size });
    fireEvent.click(screen.getByRole('button', { name: 'Preview a.txt' }));
    return useWorkbench.getState().tabs.filter(tab => tab.title === 'ALP-4 a.txt').length;
  };
  // The limit is 20 × 1024 × 1024 = 20,971,520 bytes, and a file of exactly that size still opens.
  // The refused size comes first, because the tabs stay in the store between the two calls.
  expect(preview(20_971_521)).toBe(0);
  expect(errors).toHaveBeenLastCalledWith(expect.stringContaining('larger than 20 MB'));
  expect(preview(20_971_520)).toBe(1);
});
