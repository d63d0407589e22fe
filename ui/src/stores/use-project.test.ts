// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { refreshProjects, useProject } from './use-project.js';
import { useWorkbench } from './workbench.js';

const project = { uniqId: 'a', name: 'Alpha', shortName: 'A', source: 'qd' } as const;

test('the project stays in sight when the lists of both servers come later than its own record', async () => {
  const data = { success: true, data: { id: 11 } };
  fakeQv({ 'api:request': async () => ({ ok: true, status: 200, data }) });
  const { setProject, setProjects } = useWorkbench.getState();
  setProject(project);
  const seen: (number | undefined)[] = [];
  renderHook(() => seen.push(useProject().project?.id));
  await act(async () => {});
  expect(seen.at(-1)).toBe(11);
  seen.length = 0;
  await act(async () => setProjects([{ ...project }], null));
  expect(seen).not.toContain(undefined);
  await act(async () => setProject({ ...project, uniqId: 'b' }));
  expect(seen).toContain(undefined);
});

test('a project that could not be read is read again when its server has listed it', async () => {
  let up = false;
  const api = async () => (up ? { ok: true, status: 200, data: { id: 12 } } : { ok: false, status: 0, error: 'Timed out.' });
  fakeQv({ 'api:request': api });
  const { setProject, setProjects } = useWorkbench.getState();
  setProject({ ...project, uniqId: 'c' });
  const { result } = renderHook(useProject);
  await act(async () => {});
  expect(result.current).toMatchObject({ project: null, error: 'Timed out.' });
  up = true;
  await act(async () => setProjects([{ ...project, uniqId: 'c' }], null));
  expect(result.current).toMatchObject({ project: { id: 12 }, error: null });
});

test('a project of v4 production gives way to one of the desktop server when v4 production does not answer', async () => {
  const api = async ({ source }: ApiRequest) =>
    source === 'v4'
      ? { ok: false, status: 0, error: 'Timed out.' }
      : { ok: true, status: 200, data: { success: true, data: { all: [project] } } };
  fakeQv({ 'api:request': api });
  useWorkbench.getState().setProject({ ...project, uniqId: 'v', source: 'v4' });
  await refreshProjects();
  expect(useWorkbench.getState().project?.uniqId).toBe('a');
});
