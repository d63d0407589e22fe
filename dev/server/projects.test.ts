/*
 * Checks the project list, the switcher, the charter and the actions that change a project, all
 * through HTTP calls. Two small helpers do most of the calls: one reads a page of a tab, the other
 * posts an action, and both act as Ann unless given another client. Changes are checked by reading
 * the lists or the charter again, not by the answer to the action alone.
 */
import { expect, test } from 'vitest';
import type { Client } from './client.js';
import type { ProjectCharter, ProjectRow, ProjectSummary } from './records.js';
import { ann, cy, server } from './test-server.js';

const list = async (tab = 'active', page = 1, client = ann) => {
  const path = `/projects/api/projects?tab=${tab}&page=${page}&pageLimit=500`;
  return (await client.get<{ projects: ProjectRow[] }>(path)).data.projects;
};
const act = (body: object, client = ann) => client.post<{ uniqId: string }>('/projects/api/projects/action', body);

test('the switcher opens with the first project, and people see only the projects they are in', async () => {
  const switcher = async (client: Client) =>
    (await client.get<{ all: ProjectSummary[]; latest: object }>('/projects/api/projects/switcher')).data;
  expect(await switcher(ann)).toMatchObject({
    all: [
      { uniqId: 'p-alpha', name: 'Alpha', shortName: 'ALP' },
      { uniqId: 'p-beta', shortName: '' },
    ],
    latest: { uniqId: 'p-alpha' },
  });
  // Cy is in one project, so the other is missing from the switcher and its charter is refused
  // with 403.
  expect((await switcher(cy)).all).toHaveLength(1);
  expect(await cy.get('/projects/api/project-charter?uniqId=p-beta')).toMatchObject({ status: 403 });
  expect((await cy.get('/projects/api/projects/options?for=createForm')).data).toEqual({ canCreate: false });
});

test('a project is created, changed and completed, and the lists follow', async () => {
  const sent = { action: 'create', name: 'Gamma', shortName: 'GAM', description: '', startDate: '2026-05-10', status: 2 };
  const { uniqId } = (await act(sent)).data;
  // The create answer is used for its unique id only. The later actions need the numeric id, which
  // comes from the list.
  const [row] = (await list()).filter(project => project.uniqId === uniqId);
  expect(row).toMatchObject({ startDateIso: '2026-05-10', endDateIso: null, status: 2, role: 'Owner' });
  const projectId = row?.id;
  await act({ action: 'patch', projectId, name: 'Delta', endDate: '2026-06-01' });
  const charter = (await ann.get<ProjectCharter>(`/projects/api/project-charter?uniqId=${uniqId}`)).data;
  expect(charter).toMatchObject({
    project: { name: 'Delta', startDate: '2026-05-10', endDate: '2026-06-01' },
    team: [{ id: 7, name: 'Ann Lee' }],
  });
  await act({ action: 'complete', projectId });
  expect((await list('completed')).map(project => project.name)).toEqual(['Delta']);
  // Setting a status takes the project out of the completed tab again.
  await act({ action: 'changeStatus', projectId, statusId: 1 });
  expect(await list('completed')).toEqual([]);
});

// Each row breaks one rule. "alp" clashes with Alpha's "ALP", so case does not count; a name of
// one space counts as empty; and February 30 has the right form but is no real day.
test.each([
  [{ action: 'create', name: 'Other', shortName: 'alp', description: '', status: 1 }, 409, 'This short name is already in use.'],
  [{ action: 'create', name: ' ', shortName: 'OTH', description: '', status: 1 }, 400, 'name must not be empty.'],
  [{ action: 'changeStatus', projectId: 11, statusId: 4 }, 400, 'statusId must be one of 1, 2, 3.'],
  [{ action: 'patch', projectId: 11, startDate: '2026-02-30' }, 400, 'startDate must be a date such as 2026-05-10.'],
  [{ action: 'complete', projectId: 99 }, 404, 'Project not found.'],
])('refuses %j', async (body, status, error) => {
  expect(await act(body)).toMatchObject({ status, error });
});

test('a long list comes in pages', async () => {
  // One more than the page limit of 500, so the second page holds a single project.
  server.grow('projects', 501);
  expect([await list(), await list('active', 2)].map(page => page.length)).toEqual([500, 1]);
  // The active tab also lists projects whose isActive is 0; the grown ones whose id ends in 0 are
  // such projects.
  expect((await list()).some(project => project.isActive === 0)).toBe(true);
});
