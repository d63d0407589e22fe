// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { KitProvider } from '../../../kit/provider.js';
import { DueTasksWidget } from './widget-contents.js';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('when the server fails later, the tasks stay below its error, and an empty list is not reported as empty', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-27T12:00') });
  const items = [{ id: 4, case_no: 4, title: 'Fix login', due_date: '2026-12-20' }];
  let answer = ({ path }: ApiRequest): ApiResult => ({
    ok: true,
    status: 200,
    data: { items: path.endsWith('overdue') ? items : [] },
  });
  fakeQv({ 'api:request': request => answer(request) });
  const widgets = (
    <>
      <DueTasksWidget kind="overdue" />
      <DueTasksWidget kind="upcoming" />
    </>
  );
  render(widgets, { wrapper: KitProvider });
  await screen.findByText('Nothing coming up.');

  answer = () => ({ ok: false, status: 500, data: { error: 'Down.' } });
  vi.advanceTimersByTime(15_000);
  fireEvent.focus(window);
  expect(await screen.findAllByText('Down.')).toHaveLength(2);
  expect(screen.getAllByText('Fix login')).toHaveLength(2);
  expect(screen.queryByText('Nothing coming up.')).toBeNull();
});
