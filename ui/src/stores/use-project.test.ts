// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { refreshProjects, renewProjects, useProject } from './use-project.js';
import { useWorkbench } from './workbench.js';

const project = { uniqId: 'a', name: 'Alpha', shortName: 'A', source: 'qd' } as const;

test('the project stays in sight when the lists of both servers arrive after its own record', async () => {
  const data = { success: true, data: { id: 11 } };
  fakeQv({ 'api:request': async () => ({ ok: true, status: 200, data }) });
  const { setProject, setProjects } = useWorkbench.getState();
  setProject(project);
  const seen: (number | undefined)[] = [];
  // Records the id at every render, so that a project that is gone for just one render is noticed,
  // too.
  renderHook(() => seen.push(useProject().project?.id));
  await act(async () => {});
  expect(seen.at(-1)).toBe(11);
  // From here on, only renders caused by the arriving list count.
  seen.length = 0;
  await act(async () => setProjects('qd', [{ ...project }]));
  expect(seen).not.toContain(undefined);
  // The counterpart: for another project, the record of the previous one must not stay in sight.
  await act(async () => setProject({ ...project, uniqId: 'b' }));
  expect(seen).toContain(undefined);
});

test('a project that could not be loaded is loaded again when its server has listed it', async () => {
  let up = false;
  const api = async () => (up ? { ok: true, status: 200, data: { id: 12 } } : { ok: false, status: 0, error: 'Timed out.' });
  fakeQv({ 'api:request': api });
  const { setProject, setProjects } = useWorkbench.getState();
  setProject({ ...project, uniqId: 'c' });
  const { result } = renderHook(useProject);
  await act(async () => {});
  expect(result.current).toMatchObject({ project: null, error: 'Timed out.' });
  up = true;
  // Nothing but the arrival of the list happens between the failure and the second attempt, so the
  // list has to cause it.
  await act(async () => setProjects('qd', [{ ...project, uniqId: 'c' }]));
  expect(result.current).toMatchObject({ project: { id: 12 }, error: null });
});

test('a server that does not answer delays no project of the other, and removes none', async () => {
  const v4Project = { ...project, uniqId: 'v', source: 'v4' } as const;
  const v4Trouble = (error: string): ApiResult => ({ ok: false, status: 0, error });
  let answerV4!: (answer: ApiResult) => void;
  // The test holds back the answer of v4 until it calls `answerV4`. The promise runs its function
  // at once, so the variable is set before it is used.
  let v4Answer = new Promise<ApiResult>(resolve => (answerV4 = resolve));
  // The latest project is the second in the list, so the check at the end would fail if simply the
  // first one were taken.
  const all = [{ ...project, uniqId: 'b' }, project];
  const data = { all, latest: { uniqId: project.uniqId } };
  let v4Listings = 0;
  fakeQv({
    'api:request': ({ source, path }: ApiRequest) => {
      if (source !== 'v4') return Promise.resolve({ ok: true, status: 200, data: { success: true, data } });
      // Other requests to v4 get the same answer, but only those for the list are counted.
      if (path.endsWith('/switcher')) v4Listings++;
      return v4Answer;
    },
  });
  const state = useWorkbench.getState;
  state().setProject(v4Project);
  const refreshed = refreshProjects();
  // Polls instead of awaiting `refreshed`, because v4 has not answered yet and the other list has
  // to be there without it.
  await expect.poll(() => state().projects).toEqual(all);
  expect(state().unlisted, 'what a list of projects still waits for').toEqual(['v4']);
  // Moves the clock five seconds ahead while the first request for v4's list is still open.
  // `renewProjects` must not send another one even then, so the count stays at 1.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 5000);
  renewProjects();
  answerV4(v4Trouble('Timed out.'));
  await refreshed;
  clock.mockRestore();
  expect(v4Listings).toBe(1);
  // A timeout does not say whether the project still exists, so it stays selected and v4 stays
  // unlisted.
  expect(state()).toMatchObject({ project: v4Project, unlisted: ['v4'] });

  // Unlike a timeout, "not-connected" settles the matter: v4 no longer counts as unlisted, and its
  // selected project has to go.
  v4Answer = Promise.resolve({ ok: false, status: 0, unsent: 'not-connected' });
  await refreshProjects(['v4']);
  expect(state(), 'the latest project takes the place of the one that is gone').toMatchObject({ project, unlisted: [] });
});

test('an empty answer is a failure that removes no project, while one without a list means that there are none', async () => {
  useWorkbench.getState().setProject(project);
  const answer = (data: unknown) =>
    fakeQv({ 'api:request': async () => ({ ok: true, status: 200, data: { success: true, data } }) });
  // The request itself succeeds here, with status 200. Only the missing data makes it a failure,
  // so the selected project stays.
  answer(null);
  await refreshProjects(['qd']);
  expect(useWorkbench.getState()).toMatchObject({ project, unlisted: ['qd'] });
  // An object without `all` is a valid answer with no projects, so the selection is cleared and
  // the server counts as listed.
  answer({ latest: null });
  await refreshProjects(['qd']);
  expect(useWorkbench.getState()).toMatchObject({ project: null, unlisted: [] });
});
