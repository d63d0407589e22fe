// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { WorkbenchInfo } from '#contract/shell.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { useWorkbench } from '../stores/workbench.js';
import { closeForeignTabs } from './close-foreign-tabs.js';

test('a change of server closes the tabs of its records, and keeps those of v4, plain shells and dev servers', async () => {
  const startOn = (serverOrigin: string) => {
    fakeQv({ 'wb:info': () => ({ serverOrigin }) as WorkbenchInfo });
    return closeForeignTabs();
  };
  const openTabs = () => useWorkbench.getState().tabs.map(({ title }) => title);
  const { openTab } = useWorkbench.getState();
  openTab({ kind: 'task', title: 'Task', params: { taskId: 4, source: 'qd' } });
  openTab({ kind: 'task', title: 'v4 task', params: { taskId: 4, source: 'v4' } });
  openTab({ kind: 'terminal', title: 'Shell', params: { toolId: 'bash', cwd: '/code' } });
  openTab({ kind: 'terminal', title: 'Agent', params: { toolId: 'claude', taskId: 4, source: 'qd' } });
  openTab({ kind: 'web', title: 'Profile', params: { path: '/settings/my-profile' } });
  openTab({ kind: 'wiki-page', title: 'Wiki page', params: { docId: 4 } });
  openTab({ kind: 'wiki', params: { node: 'space:4', source: 'qd' } });
  openTab({ kind: 'settings', params: { section: 'agents' } });
  const previews = {
    'Dev server': { projectKey: 'alpha', source: 'qd' },
    'Dev server of a task': { taskId: 4, taskSource: 'qd' },
    'Dev server of a v4 task': { taskId: 4, taskSource: 'v4' },
    Attachment: { mode: 'file', filePath: '/files/4', source: 'qd' },
    'File of a task': { mode: 'file', path: 'src/a.ts', projectKey: 'alpha' },
  } as const;
  for (const [title, params] of Object.entries(previews)) openTab({ kind: 'preview', title, params });
  const all = openTabs();
  await startOn('https://one.test');
  await startOn('https://one.test');
  expect(openTabs()).toEqual(all);
  await startOn('https://two.test');
  expect(openTabs()).toEqual(['Home', 'v4 task', 'Shell', 'Settings', 'Dev server', 'Dev server of a v4 task']);
});
