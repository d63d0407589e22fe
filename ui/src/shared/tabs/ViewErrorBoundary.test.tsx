// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { ViewErrorBoundary } from './ViewErrorBoundary.js';
import { lazyView } from './lazy-view.js';

test('a screen also loads in a window that draws no frames', async () => {
  // The callback is never called, so only the 250 ms timer can start the load. `lazyView` keeps
  // one first-frame promise for the whole module, so this test has to run before any other renders
  // a lazy screen.
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0);
  const Lazy = lazyView<object>(async () => () => 'In the background');
  render(<Lazy />);
  await screen.findByText('In the background');
  frames.mockRestore();
});

test('when a screen fails, the others keep working, and it can be tried again', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Rejects at every call until a later line queues one success.
  const load = vi.fn(() => Promise.reject<() => string>(new Error('Its code is missing.')));
  const Lazy = lazyView<object>(load);
  render(
    <>
      <ViewErrorBoundary>
        <Lazy />
      </ViewErrorBoundary>
      <p>The other tab</p>
    </>,
  );
  // The texts of the two paragraphs follow each other without a space in `textContent`.
  expect((await screen.findByRole('alert')).textContent).toContain('This view ran into a problem.Its code is missing.');
  expect(screen.getByText('The other tab')).toBeTruthy();
  expect(log).toHaveBeenCalledWith('View crashed', expect.any(Error), expect.any(String));

  load.mockResolvedValueOnce(() => 'Here it is');
  // Clearing the failure mounts the lazy screen anew, which calls `load` a second time. The async
  // `act` waits for that chain of promises.
  await act(async () => fireEvent.click(screen.getByText('Try again')));
  expect(screen.getByText('Here it is')).toBeTruthy();
  expect(screen.queryByRole('alert')).toBeNull();
});

test('a failure of the whole app offers to reload, and nothing else', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const Broken = () => {
    // Not an Error, so the boundary shows `String(error)`, here "broken".
    throw 'broken'; // oxlint-disable-line no-throw-literal
  };
  const { container } = render(
    <ViewErrorBoundary scope="app">
      <Broken />
    </ViewErrorBoundary>,
  );
  // The exact text also proves that there is no "Try again" button.
  expect(container.textContent).toBe('Quorvel ran into a problem.brokenReload');
});

test('a screen that failed is tried again with the next tab', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const Details = ({ tab }: { tab: string }) => {
    if (tab === 'broken') throw new Error('No details.');
    return tab;
  };
  const pane = (tab: string) => (
    <ViewErrorBoundary about={tab}>
      <Details tab={tab} />
    </ViewErrorBoundary>
  );
  const { container, rerender } = render(pane('broken'));
  expect(container.textContent).toContain('No details.');
  // The changed `about` clears the failure without a click.
  rerender(pane('tasks'));
  expect(container.textContent).toBe('tasks');
});
