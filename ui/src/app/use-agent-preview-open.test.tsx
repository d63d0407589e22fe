// @vitest-environment happy-dom
import { act, fireEvent, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { useWorkbench } from '../stores/workbench.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';

test("an agent's preview comes to the front, unless the user has just pressed a key or is in an input, a begun text or an embedded page", () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { push } = fakeQv();
  renderHook(useAgentPreviewOpen);
  const isInFront = () => {
    const { activateTab, tabs: before } = useWorkbench.getState();
    activateTab('home');
    act(() => push('browser:open', { url: 'http://localhost:5173/', requestId: 'r', leftBehind: [] }));
    const { tabs, activeTabId } = useWorkbench.getState();
    expect(tabs).toHaveLength(before.length + 1);
    return activeTabId === tabs.at(-1)!.id;
  };
  expect(isInFront()).toBe(true);
  fireEvent.keyDown(document.body, { key: 'a' });
  expect(isInFront()).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(isInFront()).toBe(true);

  for (const [html, expected] of [
    ['<input>', false],
    ['<qv-view tabindex="0"></qv-view>', false],
    ['<div contenteditable="true" tabindex="0"></div>', false],
    ['<textarea placeholder="Ask">Half a sen</textarea>', false],
    ['<textarea placeholder="Ask"></textarea>', true],
    ['<div class="xterm"><textarea>ls</textarea></div>', true],
  ] as const) {
    document.body.innerHTML = html;
    document.querySelector<HTMLElement>('input, textarea, [tabindex]')!.focus();
    expect(isInFront(), html).toBe(expected);
  }

  const { tabs: before, activeTabId: inSight } = useWorkbench.getState();
  const left = before.at(-2)!.id;
  act(() => push('browser:open', { url: 'http://localhost:3000/', requestId: 'next', leftBehind: [inSight, left] }));
  const { tabs, activeTabId } = useWorkbench.getState();
  expect([tabs.length, activeTabId]).toEqual([before.length, left]);
  expect(tabs.at(-2)).toMatchObject({ params: { url: 'http://localhost:3000/', agentRequest: 'next' } });
});
