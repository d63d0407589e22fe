// @vitest-environment happy-dom
import { fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { Member } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { KitProvider } from '../../kit/provider.js';
import { draftOf, putDraft } from '../../stores/drafts.js';
import { useSentKeys } from '../../stores/sent-drafts.js';
import { NewTaskDialog, useFormOfProject } from './NewTaskDialog.js';

/**
 * The bodies of the POST requests in the order they were sent, which the tests compare with what
 * the user typed.
 */
const created: unknown[] = [];
beforeEach(() => {
  // Emptied in place, since the tests and the fake API share this one array.
  created.length = 0;
  fakeQv({
    'api:request': async ({ method, body }: ApiRequest) => {
      // Requests of other kinds get the same answer but leave no trace here.
      if (method === 'POST') created.push(body);
      return { ok: true, status: 200, data: { success: true, data: { id: 9, uniq_id: 't9', case_no: 9, title: 'Half a task' } } };
    },
  });
});

/**
 * The ids run from 1 to 12 and match the names, so Person 12 must be sent as 12.
 */
const people = Array.from({ length: 12 }, (_, i): Member => {
  const name = `Person ${i + 1}`;
  return { user_id: i + 1, name, raw_name: name, short_name: '', photo: null };
});
/**
 * The source and the id give the draft key 'new task project v4 11', and the task type lets a task
 * be created although the list of types is empty.
 */
const project = { id: 11, uniqId: 'p', source: 'v4', task_type: 2 } as unknown as ProjectDetail;
const nothing = () => {};
const dialogWith = (members: Member[], onOpenChange: (open: boolean) => void = nothing) => (
  <KitProvider>
    <NewTaskDialog
      open
      onOpenChange={onOpenChange}
      project={project}
      lists={{ types: [], members, sprints: [] }}
      onCreated={nothing}
      onOpenTask={nothing}
    />
  </KitProvider>
);

test('a chosen person who has left the project since is neither shown nor sent', async () => {
  // Neither choice is on offer below: only persons 1 to 3 are left, and there are no sprints.
  const draft = { value: { title: 'The next one', assignee: '12', sprint: '5' }, from: {} };
  putDraft('new task project v4 11', draft);
  render(dialogWith(people.slice(0, 3)));
  const title = await screen.findByRole('textbox', { name: 'Title' });
  expect(screen.getByRole('combobox', { name: 'Assignee' }).textContent).toBe('Project default');
  expect(screen.getByRole('combobox', { name: 'Sprint' }).textContent).toBe('Backlog');
  fireEvent.keyDown(title, { key: 'Enter' });
  await waitFor(() => expect(created).toHaveLength(1));
  // The whole body is compared, so an assignee or a sprint that slipped through would fail here.
  // The round trip through JSON drops undefined properties, as sending would.
  expect(JSON.parse(JSON.stringify(created))).toEqual([
    { project_id: 11, title: 'The next one', description: '', priority: '1' },
  ]);
});

test('Enter chooses a person from a long list, and creates the task only in a field of the form', async () => {
  render(dialogWith(people));
  const title = await screen.findByRole('textbox', { name: 'Title' });
  fireEvent.change(title, { target: { value: 'Half a task' } });

  fireEvent.click(screen.getByRole('combobox', { name: 'Assignee' }));
  // This Enter bubbles up to the dialog, whose key handler must leave it alone.
  fireEvent.keyDown(await screen.findByRole('option', { name: 'Person 12' }), { key: 'Enter' });
  await waitFor(() => expect(screen.getByRole('combobox', { name: 'Assignee' }).textContent).toBe('Person 12'));
  // Checked before the second Enter, as a task created too early could not be told apart
  // afterwards.
  expect(created).toEqual([]);

  fireEvent.keyDown(title, { key: 'Enter' });
  await waitFor(() => expect(created).toMatchObject([{ title: 'Half a task', assign_to: 12 }]));
});

test('a change of project resets the form, but a task that is being created is still created', () => {
  // One hook lives through both rounds, so each round leaves the project that the round before has
  // entered: 11 to 12, then 12 to 13.
  const { rerender } = renderHook(useFormOfProject, { initialProps: project });
  for (const [id, keys] of [
    [11, []],
    [12, ['new task project v4 12']],
  ] as const) {
    // An earlier try got no answer.
    putDraft(`new task project v4 ${id}`, { value: { title: 'A long thought' }, from: {}, isSent: true });
    // With no key listed, the draft of project 11 is discarded although it is marked as sent. With
    // its key listed, the draft of project 12 stays.
    useSentKeys.setState({ keys });
    rerender({ ...project, id: id + 1 });
    expect(draftOf(`new task project v4 ${id}`) !== undefined).toBe(keys.length > 0);
  }
});

test('after a restart, a typed text is still there, but choices alone are not', () => {
  const key = 'new task project v4 11';
  // Each call mounts a new hook, which has no last project yet and so takes the project for the
  // first one after a start. The null before it stands for the time when no project is known.
  const keptAfterStart = (value: object) => {
    putDraft(key, { value, from: {} });
    renderHook(useFormOfProject, { initialProps: null as ProjectDetail | null }).rerender(project);
    return draftOf(key)?.value;
  };
  const choices = { assignee: '8', dueDate: '2026-12-30' };
  expect(keptAfterStart(choices)).toBeUndefined();
  // The description alone is enough to keep the whole draft, choices included.
  expect(keptAfterStart({ ...choices, description: 'Half a thought' })).toMatchObject(choices);
});

test('the dialog stays open for a title that was typed while the last task was being created', async () => {
  const closed = vi.fn();
  render(dialogWith([], closed));
  const title = await screen.findByRole<HTMLInputElement>('textbox', { name: 'Title' });
  // All three events come before the answer of the server, so the last change happens while the
  // task is being sent. The button is called 'Creating' until then, and its usual name shows that
  // the sending is over.
  const enter = async (text: string, typedMeanwhile: string) => {
    fireEvent.change(title, { target: { value: text } });
    fireEvent.keyDown(title, { key: 'Enter' });
    fireEvent.change(title, { target: { value: typedMeanwhile } });
    await waitFor(() => expect(screen.getByRole('button', { name: 'Create task' })).toBeTruthy());
  };
  await enter('The first', 'The next');
  expect([title.value, closed.mock.calls]).toEqual(['The next', []]);
  // The same text again is no change, so nothing new is left to write and the dialog may close.
  await enter('The next', 'The next');
  await waitFor(() => expect(closed).toHaveBeenCalledWith(false));
  expect(created).toMatchObject([{ title: 'The first' }, { title: 'The next' }]);
});
