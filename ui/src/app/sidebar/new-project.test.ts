// @vitest-environment happy-dom
import { render } from '@testing-library/react';
import { createElement } from 'react';
import { expect, test } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { refreshProjects } from '../../stores/use-project.js';
import { KitProvider } from '../../kit/provider.js';
import { draftOf, putDraft } from '../../stores/drafts.js';
import { useWorkbench } from '../../stores/workbench.js';
import { NewProjectDialog } from './NewProjectDialog.js';
import { createProject, deriveShortName, newProjectProblem } from './new-project.js';

test.each([
  ['Mobile App Redesign', 'MAR'],
  ['Website', 'WEBSI'],
  ['my-cool project', 'MCP'],
  ['Q3 2025 roadmap', 'Q2R'],
  ['one two three four five six', 'OTTFF'],
  [' ?! ', ''],
])('the short name of "%s" begins as "%s"', (name, shortName) => {
  expect(deriveShortName(name)).toBe(shortName);
});

test.each([
  ['  ', 'X', 'Enter a project name.'],
  ['x'.repeat(101), 'X', 'The name can be at most 100 characters.'],
  ['Name', '   ', 'Enter a short name.'],
  ['Name', 'X'.repeat(11), 'The short name can be at most 10 characters.'],
  [` ${'x'.repeat(100)} `, ` ${'X'.repeat(10)} `, null],
])('a project "%s", "%s": %s', (name, shortName, problem) => {
  expect(newProjectProblem(name, shortName)).toBe(problem);
});

test('a new project becomes the current one, even if its server does not list it yet', async () => {
  const alpha = { uniqId: 'a', name: 'Alpha', shortName: 'A', source: 'qd' } as const;
  const answer = async ({ path }: ApiRequest): Promise<ApiResult> => {
    const data = path.endsWith('/action') ? { uniqId: 'new' } : { all: [alpha] };
    return { ok: true, status: 200, data: { success: true, data } };
  };
  fakeQv({ 'api:request': answer });
  useWorkbench.getState().setProject(alpha);
  await createProject({ name: 'New', shortName: 'N', description: '', source: 'qd' });
  expect(useWorkbench.getState().project?.uniqId).toBe('new');
});

test('a new project stays when an older list arrives', async () => {
  const alpha = { uniqId: 'a', name: 'Alpha', shortName: 'A', source: 'qd' } as const;
  const created = { uniqId: 'new', name: 'New', shortName: 'N' };
  let answerFirst!: () => void;
  const first = new Promise<void>(resolve => (answerFirst = resolve));
  let lists = 0;
  const answer = async ({ path }: ApiRequest): Promise<ApiResult> => {
    if (path.endsWith('/action')) return { ok: true, status: 200, data: { success: true, data: created } };
    const isFirst = ++lists === 1;
    if (isFirst) await first;
    return { ok: true, status: 200, data: { success: true, data: { all: isFirst ? [alpha] : [alpha, created] } } };
  };
  fakeQv({ 'api:request': answer });
  const early = refreshProjects(['qd']);
  await createProject({ name: 'New', shortName: 'N', description: '', source: 'qd' });
  answerFirst();
  await early;
  const { project, projects } = useWorkbench.getState();
  expect([project?.uniqId, projects.map(({ uniqId }) => uniqId)]).toEqual(['new', ['a', 'new']]);
});

test.each([
  [{ source: 'v4' }, false],
  [{ source: 'v4', name: 'Harbour map' }, true],
])('the dialog opens with %j from another day: %s', (value, isKept) => {
  putDraft('new project', { value, from: {} });
  render(createElement(KitProvider, null, createElement(NewProjectDialog, { open: true, onOpenChange: () => {} })));
  expect(draftOf('new project') !== undefined).toBe(isKept);
});
