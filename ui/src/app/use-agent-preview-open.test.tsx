// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { Select } from '../kit/select.js';
import { HOME_TAB_ID } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';

const activeKind = () => {
  const { tabs, activeTabId } = useWorkbench.getState();
  return tabs.find(({ id }) => id === activeTabId)?.kind;
};
let openPreview: () => void;

beforeEach(() => {
  const main = fakeQv();
  openPreview = () => act(() => main.push('browser:open', { url: 'http://localhost:3000/', requestId: 'r1' }));
  useWorkbench.getState().activateTab(HOME_TAB_ID);
});

function Page() {
  useAgentPreviewOpen();
  return (
    <>
      <textarea aria-label="Message" />
      <Select aria-label="State" options={[{ value: 'qa', label: 'Ready for QA' }]} value="qa" onChange={() => {}} />
    </>
  );
}

test('an agent brings its preview to the front, unless the user is writing or choosing', async () => {
  render(<Page />);
  const message = screen.getByLabelText<HTMLTextAreaElement>('Message');
  message.focus();
  openPreview();
  expect(activeKind()).toBe('preview');

  useWorkbench.getState().activateTab(HOME_TAB_ID);
  message.value = 'Add a ta';
  message.setSelectionRange(8, 8);
  openPreview();
  expect(activeKind()).toBe('home');

  fireEvent.click(screen.getByLabelText('State'));
  (await screen.findByRole('option')).focus();
  openPreview();
  expect(activeKind()).toBe('home');
  expect(useWorkbench.getState().tabs.filter(({ kind }) => kind === 'preview')).toHaveLength(3);
});
