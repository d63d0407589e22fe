// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { PullRequestView } from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { toast } from '../../kit/toaster.js';
import { useQaAutoStart } from './use-qa-auto-start.js';

test('each failed start of a QA agent is told once, in one notice for its task, which stays until a start succeeds', async () => {
  const profile = { id: 2, name: 'QA', cli: 'claude', is_active: true, is_builtin: true };
  const task = { id: 4, uniq_id: 'u', case_no: 4, title: 'Login', project: { uniq_id: 'p', name: 'Alpha', short_name: 'ALP' } };
  let reason = 'The disk is full.';
  const reports: (string | null)[] = [];
  const { push } = fakeQv({
    'api:request': ({ path }) => {
      const answers: Record<string, object> = { detail: task, 'agent-profiles': { profiles: [profile] } };
      const data = answers[path.split('/').at(-1)!] ?? { uuid: 'spin' };
      return { ok: true, status: 200, data: { success: true, data } };
    },
    'folder:get': () => '/shop',
    'taskgit:ensure-worktree': () => (reason ? Promise.reject(new Error(reason)) : { path: '/worktree', branch: 'fix' }),
    'tools:why-ask-first': () => null,
    'tools:start-problem': () => null,
    'qa:started': ({ error }) => reports.push(error) as never,
  });
  renderHook(useQaAutoStart);
  async function startFor(taskId: number, sha = 'a') {
    const told = reports.length;
    push('qa:start', { taskId, taskKey: `ALP-${taskId}`, profileId: 2, pr: { number: 9 } as PullRequestView, sha });
    await vi.waitFor(() => expect(reports).toHaveLength(told + 1));
  }
  const failures = () => toast.getToasts().flatMap(told => ('type' in told && told.type === 'error' ? [told] : []));

  await startFor(4);
  await startFor(5);
  reason = 'No network.';
  await startFor(4);
  expect(failures().map(({ title, duration }) => [title, duration])).toEqual(
    expect.arrayContaining([
      ['QA for ALP-4 not started: No network.', Infinity],
      ['QA for ALP-5 not started: The disk is full.', Infinity],
    ]),
  );
  expect(failures()).toHaveLength(2);

  toast.dismiss('qa-4');
  await startFor(4);
  expect(failures()).toHaveLength(1);
  await startFor(4, 'b');
  expect(failures()).toHaveLength(2);
  reason = '';
  await startFor(4);
  expect(reports.at(-1)).toBeNull();
  expect(failures().map(({ title }) => title)).toEqual(['QA for ALP-5 not started: The disk is full.']);
});
