// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { DEFAULT_AUTOMATION_LIMITS, type AutomationDraft, type AutomationState } from '#contract/automations.js';
import type { AgentTool } from '#contract/tools.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { putDraft } from '../../stores/drafts.js';
import { useWorkbench } from '../../stores/workbench.js';
import { newAutomationDraft } from './automation-draft.js';
import { AutomationEditor } from './AutomationEditor.js';

test('an automation is saved with the server of its project, whichever project is current, and only with an installed agent', async () => {
  // The cast allows a tool with just these three fields.
  const tool = (id: string, installed: boolean) => ({ id, name: id, installed }) as AgentTool;
  const saved: AutomationDraft[] = [];
  fakeQv({
    'tools:list': () => ({ shells: [], agents: [tool('claude', false), tool('codex', true)], workspaces: [] }),
    'automations:save'(draft) {
      saved.push(draft);
      // An empty object will do as the new state, because the test looks only at the draft that
      // was sent.
      return {} as AutomationState;
    },
  });
  const [begun, current] = [
    { uniqId: 'p-a', name: 'Alpha', shortName: 'ALP', source: 'qd' },
    { uniqId: 'p-b', name: 'Beta', shortName: 'BET', source: 'v4' },
  ] as const;
  useWorkbench.setState({ projects: [begun, current] });
  const folders = { 'p-a': '/a', 'p-b': '/b' };
  const entered = { name: 'Count', prompt: 'Count', projectKey: 'p-a' };
  // The key has to equal the one that the editor builds for a new automation without a template;
  // otherwise the editor would not find this draft.
  const enter = (more = {}) => putDraft('automation new blank', { value: { ...entered, ...more }, from: {} });
  enter();
  // The initial draft is made for Beta, while the stored draft names Alpha's key but neither its
  // name nor its source.
  const initial = newAutomationDraft(null, current, folders);
  render(
    <AutomationEditor initial={initial} limits={DEFAULT_AUTOMATION_LIMITS} count={0} folders={folders} onClose={() => {}} />,
    { wrapper: KitProvider },
  );

  // No installed agent has been chosen yet, so the form must refuse to save.
  await screen.findByText('Choose an agent.');
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save' });
  expect(save.disabled).toBe(true);
  act(() => enter({ toolId: 'codex' }));
  // The button's form property leads to the form that it submits.
  fireEvent.submit(save.form!);
  // Saving is asynchronous, hence the wait. Name and source must be Alpha's, although Beta is
  // current.
  await vi.waitFor(() => expect(saved).toMatchObject([{ toolId: 'codex', projectName: 'Alpha', projectSource: 'qd' }]));
});
