// @vitest-environment happy-dom
import { useState } from 'react';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { TaskDiffResult } from '#contract/taskgit.js';
import type { ToolCatalogue } from '#contract/tools.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { KitProvider } from '../../../kit/provider.js';
import { addContextChip, contextChips } from '../../../stores/chat/context-chips.js';
import { useDrafts, writeDraft } from '../../../stores/drafts.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { formatReviewNotes, newReviewNote, type ReviewNote } from './review-notes.js';
import { TaskChangesView } from './TaskChangesView.js';
import { useLineNotes } from './use-line-notes.js';

const task = { id: 4, uniq_id: 'u4', title: 'Login', project: { uniq_id: 'p' }, source: 'v4' } as TaskDetail;
const note = (text: string, code = 'code') => newReviewNote({ path: 'a.ts', changeKey: 'I3', line: 3, code }, text);
/**
 * Three notes of 1000 characters each, told apart by their letter, so that size decides how many
 * fit into the chat.
 */
const notes = ['a', 'b', 'c'].map(letter => note(letter.repeat(1000)));
/**
 * Fills the chat's context with a chip of the given length.
 */
const queue = (length: number) => addContextChip({ source: 'diff', label: '', text: 'x'.repeat(length) });

/**
 * No files are needed to test the notes panel, but the branch name turns up in the texts expected
 * below.
 */
const noChanges: TaskDiffResult = {
  mode: 'working',
  branch: 'login',
  base: null,
  files: [],
  diff: '',
  truncated: false,
  unavailable: null,
};

/**
 * The fakes must be in place before rendering, since the view asks for its data then. Waiting for
 * the text about no changes makes sure that the diff answer has arrived.
 */
async function showPanel() {
  const agents = ['claude', 'gemini'].map(id => ({ id, name: id, installed: true }));
  fakeQv({
    'tools:list': () => ({ agents }) as ToolCatalogue,
    'tools:start-problem': () => null,
    'folder:get': () => '/work',
    'taskgit:diff': () => noChanges,
    'api:request': () => ({ ok: true, status: 200, data: { success: true, data: task } }),
  });
  const onLeave = vi.fn();
  const identity = { taskUniqId: 'u4', caseNo: 4, title: 'Login' };
  // Holds the notes in real state, so notes that are sent disappear from the panel as they would
  // in the dialog.
  function Changes() {
    const [left, setLeft] = useState<readonly ReviewNote[]>(notes);
    return <TaskChangesView {...{ task, identity, onLeave }} notes={left} setNotes={setLeft} cwd="/work" initialMode="working" />;
  }
  render(<Changes />, { wrapper: KitProvider });
  await screen.findByText('No uncommitted changes.');
  return onLeave;
}

// The draft store outlives a test, so a half-written note would otherwise show up in the next one.
beforeEach(() => {
  cleanup();
  useDrafts.setState({ drafts: {} });
});

test('a note quotes its path and the start of its line unchanged, and its own lines are indented', () => {
  const odd = newReviewNote({ path: 'a  b\nc', changeKey: 'I3', line: 3, code: 'if  (x)\r' }, 'Odd');
  // The first code line has 301 characters: two spaces and 299 x. The quote keeps 298 x, which
  // with the two dropped spaces make 300. In the second note the line break in the path becomes a
  // space and the trailing carriage return goes, while double spaces stay.
  expect(formatReviewNotes([note('One\ntwo', `  ${'x'.repeat(299)}`), odd], 'Notes:')).toBe(
    `Notes:\n\n1. a.ts:3\n   > ${'x'.repeat(298)}...\n   One\n   two\n2. a  b c:3\n   > if  (x)\n   Odd`,
  );
});

test('with fifty notes no further one can be added, not even a half-written one', () => {
  // This draft belongs to the task with source v4 and id 4, so the editor is open without a click
  // on a line.
  writeDraft('half-written notes task v4 4', [{ path: 'b.ts', changeKey: 'I1', line: 1, code: '', text: 'Half' }], []);
  // Renders just the widget of the line that has the draft; no diff is needed.
  function Editor({ notes }: { notes: ReviewNote[] }) {
    const { widgetsByPath } = useLineNotes({ task, notes, setNotes: vi.fn() }, new Map());
    return widgetsByPath.get('b.ts')?.['I1'];
  }
  const fifty = Array.from({ length: 50 }, () => note('x'));
  // Starts with 49 notes, so the half-written one may still become the fiftieth. With 50 the same
  // open editor must refuse it.
  const { rerender } = render(<Editor notes={fifty.slice(1)} />);
  const add = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Add note' });
  expect(add().disabled).toBe(false);
  rerender(<Editor notes={fifty} />);
  expect(add().disabled).toBe(true);
});

test('notes for which the chat has no room stay in the list', async () => {
  await showPanel();
  queue(9500);
  fireEvent.click(screen.getByRole('button', { name: 'Send to chat' }));
  // Chip 0 is the filler. Beside its 9500 characters two notes fit, so the text ends with the b
  // note and counts one as truncated.
  expect(contextChips()[1]).toMatchObject({
    label: '2 review notes',
    text: expect.stringMatching(/^Code review notes on login \(#4\):.*b\n\n\[truncated 1 note\]$/s),
  });
  // Only the c note is left. A getBy query throws when it finds nothing, so it serves as the
  // check.
  screen.getByRole('heading', { name: '1 review note' });
  // This time not even one note fits, and it must not get lost.
  fireEvent.click(screen.getByRole('button', { name: 'Send to chat' }));
  screen.getByText(notes[2]!.text);
});

test("an agent that accepts a prompt gets the notes in the task's checkout, and the dialog closes to show it", async () => {
  const onLeave = await showPanel();
  const menu = screen.getByRole<HTMLButtonElement>('button', { name: 'Send to agent terminal' });
  // The button can't be used at first, so the test waits before opening the menu.
  await waitFor(() => expect(menu.disabled).toBe(false));
  fireEvent.keyDown(menu, { key: 'Enter' });
  // Finding a single item is itself a check: two agents are installed, and this query fails if
  // both are offered.
  fireEvent.click(await screen.findByRole('menuitem'));
  await waitFor(() => expect(onLeave).toHaveBeenCalled());
  // Unlike in the chat test, all three notes are handed over and none stays in the panel.
  expect(screen.queryByText('review note', { exact: false })).toBeNull();
  // The last tab is the one just opened. Its prompt must reach the third note, and the s flag lets
  // the pattern run across line breaks.
  expect(useWorkbench.getState().tabs.at(-1)).toMatchObject({
    title: 'claude review #4',
    params: {
      toolId: 'claude',
      cwd: '/work',
      taskId: 4,
      source: 'v4',
      prompt: expect.stringMatching(/^Address .* on branch login for task #4 "Login"\. .*3\. a\.ts:3\n {3}> code\n {3}c+$/s),
    },
  });
});
