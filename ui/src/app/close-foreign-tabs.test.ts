// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { WorkbenchInfo } from '#contract/shell.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { useWorkbench } from '../stores/workbench.js';
import { closeForeignTabs } from './close-foreign-tabs.js';

test('tabs stay as long as the server does', async () => {
  const startOn = (serverOrigin: string) => {
    fakeQv({ 'wb:info': () => ({ serverOrigin }) as WorkbenchInfo });
    return closeForeignTabs();
  };
  const openTabs = () => useWorkbench.getState().tabs.map(({ kind }) => kind);
  useWorkbench.getState().openTab({ kind: 'task', title: 'Fix login', params: { taskId: 4 } });
  await startOn('https://one.test');
  await startOn('https://one.test');
  expect(openTabs()).toEqual(['home', 'task']);
  await startOn('https://two.test');
  expect(openTabs()).toEqual(['home']);
});
