// @vitest-environment happy-dom
import { act, fireEvent, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { useWorkbench } from '../stores/workbench.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';

test("an agent's preview comes to the front, unless the user has just pressed a key or is in an input or an embedded page", () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { push } = fakeQv();
  renderHook(useAgentPreviewOpen);
  const isInFront = () => {
    const { activateTab, tabs: before } = useWorkbench.getState();
    activateTab('home');
    act(() => push('browser:open', { url: 'http://localhost:5173/', requestId: 'r' }));
    const { tabs, activeTabId } = useWorkbench.getState();
    expect(tabs).toHaveLength(before.length + 1);
    return activeTabId === tabs.at(-1)!.id;
  };
  expect(isInFront()).toBe(true);
  fireEvent.keyDown(document.body, { key: 'a' });
  expect(isInFront()).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(isInFront()).toBe(true);

  for (const name of ['input', 'qv-view']) {
    const field = document.createElement(name);
    field.tabIndex = 0;
    document.body.append(field);
    field.focus();
    expect(isInFront(), name).toBe(false);
  }
});
