// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useProject } from './use-project.js';
import { useWorkbench } from './workbench.js';

test('the project stays in sight when the lists of both servers come later than its own record', async () => {
  const data = { success: true, data: { id: 11 } };
  window.qv = { api: async () => ({ ok: true, status: 200, data }) } as unknown as typeof window.qv;
  const { setProject, setProjects } = useWorkbench.getState();
  const project = { uniqId: 'a', name: 'Alpha', shortName: 'A', source: 'qd' } as const;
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
