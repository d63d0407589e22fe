/*
 * Checks the task calls over HTTP as one signed-in person: single tasks and their parts, changes
 * to many tasks, the backlog and the sprint board. Most tests write through one call and read the
 * result through another, so a change counts only if it was really stored. Some prepare the server
 * directly, by growing its data, locking tasks or editing the live records. The expected ids and
 * counts rest on the small start data, with tasks 1 to 8 in project 11, and hold only if a test
 * does not see the changes of an earlier one.
 */
import { describe, expect, test } from 'vitest';
import type { Backlog, Checklist, Comment, SprintBoard, TaskDetail, TaskFile, TaskRow } from './records.js';
import { ann, server } from './test-server.js';

/**
 * Gives only the data, so tests that expect a failure call the client directly to see the status
 * and error.
 */
const detail = async (id: number) => (await ann.get<TaskDetail>(`/scrum/api/tasks/${id}/detail`)).data;
/**
 * The given fields come last and replace the defaults. The whole answer is returned, because some
 * tests expect a refusal.
 */
const create = (fields: object) =>
  ann.post<TaskRow>('/scrum/api/tasks', { project_id: 11, title: 'New', description: '', ...fields });

describe('one task', () => {
  test('shows the whole of task 4', async () => {
    // Only the named fields are compared, but the arrays must have exactly the length shown.
    // Despite its name, `estimated_hours` is read in seconds: 5400 is an hour and a half.
    expect(await detail(4)).toMatchObject({
      uniq_id: 'qd-task-4',
      project: { uniq_id: 'p-alpha', short_name: 'ALP' },
      parent: { id: 3 },
      subtasks: [{ id: 5, legend: 1 }],
      dependencies: [{ type: 'FS', task_id: 6, case_no: 6 }],
      checklist: { enabled: true, total: 3, done: 1 },
      comments: [{ author_name: 'Bo' }, { author_name: 'Ann' }],
      estimated_hours: 5400,
      filesTotal: 1,
      labels: [{ id: 1 }],
    });
    expect(await detail(6)).not.toHaveProperty('checklist');
    expect(await ann.get('/scrum/api/tasks/99/detail')).toMatchObject({ status: 404, error: 'Task not found.' });
  });

  // A value that is written in one form is read in another.
  test.each<[path: string, body: object, changed: Partial<TaskDetail>]>([
    ['title', { title: 'Mend login' }, { title: 'Mend login' }],
    ['description', { description: '<p>x</p>', description_format: 'html' }, { message: '<p>x</p>' }],
    ['status', { custom_status_id: 3 }, { status_name: 'Done', legend: 3 }],
    ['priority', { priority: 2 }, { priority: 2 }],
    ['assignee', { assign_to: 0 }, { assign_to: null }],
    ['type', { type_id: 15 }, { type_short_name: 'feat' }],
    ['sprint', { milestone_id: null }, { milestone_id: null }],
    ['due-date', { due_date: '' }, { due_date: null }],
    ['estimate', { estimated_hours: '10:05' }, { estimated_hours: 36_300 }],
    ['story-point', { story_point: 13 }, { story_point: 13 }],
    ['epic', { epic_id: null }, { epic_id: null }],
    ['feature', { feature_id: 2 }, { feature_id: 2 }],
  ])('%s takes %j', async (path, body, changed) => {
    // Reading back shows the stored form: "10:05" becomes 10 × 3600 + 5 × 60 = 36,300 seconds,
    // while an assignee of 0 and an empty due date both become null.
    expect(await ann.patch(`/scrum/api/tasks/4/${path}`, body)).toMatchObject({ status: 200 });
    expect(await detail(4)).toMatchObject(changed);
  });

  // Each body breaks one rule, often just barely: 256 characters are one too many, "2" is text and
  // not a number, and 75 is no count of minutes within an hour. Task 5 exists but is not an epic.
  test.each<[path: string, body: object, error: string]>([
    ['title', { title: 'x'.repeat(256) }, 'title must have at most 255 characters.'],
    ['priority', { priority: '2' }, 'priority must be one of 0, 1, 2.'],
    ['assignee', { assign_to: null }, 'assign_to must be a number.'],
    ['due-date', {}, 'due_date is missing.'],
    ['description', { message: 'x', description_format: 'html' }, 'description is missing.'],
    ['estimate', { estimated_hours: '1:75' }, 'estimated_hours must be hours and minutes, such as 1:30.'],
    ['epic', { epic_id: 5 }, 'epic_id must be one of the same project.'],
    ['status', { custom_status_id: 9 }, 'Status not found.'],
  ])('%s refuses %j', async (path, body, error) => {
    // The whole detail is compared, including the activities and the time of the last update, so a
    // refused change must not leave even a trace in the history.
    const before = await detail(4);
    expect(await ann.patch(`/scrum/api/tasks/4/${path}`, body)).toMatchObject({ error });
    expect(await detail(4)).toEqual(before);
  });

  test('a full edit resets the fields that are not sent', async () => {
    // Unlike the call for the priority alone, a full edit takes the priority as text. An epic of 0
    // means none.
    await ann.put('/scrum/api/tasks/4', { title: 'Fix login', type_id: 1, priority: '2', start_date: '2026-05-10', epic_id: 0 });
    const after = await detail(4);
    expect(after).toMatchObject({ type_id: 1, priority: 2, start_date: '2026-05-10', due_date: null, message: '', labels: [] });
    // The sprint is the exception: it was not sent either, but keeps its value 21.
    expect(after).toMatchObject({ epic_id: null, feature_id: null, assign_to: null, estimated_hours: 0, milestone_id: 21 });
    // No epic: the edit is refused as a whole.
    expect((await ann.put('/scrum/api/tasks/4', { title: 'Half', type_id: 2, epic_id: 5 })).status).toBe(400);
    // The refused edit had a valid title and type. If fields were stored before all of them were
    // checked, "Half" would show up here.
    expect(await detail(4)).toEqual(after);
  });

  test('a new task gets the next case number of its project, and the default type if there is one', async () => {
    // A number means hours here, so 1.5 is stored as 5400 seconds. Text means hours and minutes,
    // so "0:30" is stored as 1800.
    const sent = { priority: '0', estimated_hours: 1.5, assign_to: 8, epic_id: 1, due_date: '2026-05-10' };
    const { data } = await create(sent);
    // The highest case number in project 11 is 8, so the new task gets 9. No type was sent, so 2
    // is the project's default.
    expect(data).toMatchObject({ case_no: 9, type_id: 2, priority: 0, estimated_hours: 5400, assign_to: 8, epic_id: 1 });
    expect((await create({ estimated_hours: '0:30' })).data.estimated_hours).toBe(1800);
    expect((await create({ project_id: 12 })).error).toContain('type_id is required');
    // Project 12 has no default type, so it must be named. It has no tasks yet either, so its case
    // numbers start at 1, independent of project 11.
    expect((await create({ project_id: 12, type_id: 2 })).data).toMatchObject({ case_no: 1, project_id: 12 });
    // Task 1 is an epic and not a feature. The next two calls name a sprint and a parent that
    // belong to project 11, not 12.
    expect((await create({ feature_id: 1 })).status).toBe(400);
    expect((await create({ project_id: 12, type_id: 2, milestone_id: 21 })).status).toBe(400);
    expect((await create({ project_id: 12, type_id: 2, parent_task_id: 4 })).status).toBe(400);
    // Eight tasks from the start data and the three created above; the four refused calls added
    // none.
    expect(server.world.tasks.size).toBe(11);
  });

  test.each([
    [1, { epic_id: 1, feature_id: null }],
    [2, { epic_id: 1, feature_id: 2 }],
    [4, { epic_id: 1, feature_id: 2, milestone_id: 21 }],
  ])('a subtask of task %i belongs where its parent does', async (parent, links) => {
    // Here a number is already in seconds and stays 5400, whereas the call that creates a task
    // would take it as hours. An epic or feature as the parent becomes the link itself; any other
    // parent passes on its own links and sprint.
    const { data } = await ann.post<TaskRow>(`/scrum/api/tasks/${parent}/subtask`, { title: 'Part', estimated_hours: 5400 });
    expect(data).toMatchObject({ parent_task_id: parent, estimated_hours: 5400, ...links });
  });

  test('dependencies and links are added and removed', async () => {
    await ann.post('/scrum/api/tasks/4/dependencies', { targetTaskId: 7, type: 'SS' });
    // A dependency is removed by the id of the task it points to, but a link, further below, by
    // its own id.
    await ann.del('/scrum/api/tasks/4/dependencies/6');
    // No type is sent, so the link must get the default, "related-to".
    const link = await ann.post<{ id: number }>('/scrum/api/tasks/4/links', { targetTaskId: 8 });
    expect(await detail(4)).toMatchObject({
      dependencies: [{ type: 'SS', task_id: 7 }],
      taskLinks: [{ id: link.data.id, type: 'related-to', task_id: 8 }],
    });
    expect((await ann.del('/scrum/api/tasks/5/links/1')).status).toBe(404);
    await ann.del(`/scrum/api/tasks/4/links/${link.data.id}`);
    expect((await detail(4)).taskLinks).toEqual([]);
    expect((await ann.post('/scrum/api/tasks/4/dependencies', { targetTaskId: 4, type: 'FS' })).status).toBe(400);
  });
});

describe('the parts of a task', () => {
  test('a comment is stored as it was sent', async () => {
    // Markup and Markdown must come back unchanged, neither escaped nor stripped, so whoever
    // displays a comment has to take care of that.
    const body = '<img src=x onerror=alert(1)> **bold**';
    const { data } = await ann.post<Comment>('/scrum/api/tasks/6/comments', { body, mention_ids: [] });
    expect(data).toMatchObject({ body, author_name: 'Ann', author_last_name: 'Lee' });
    await ann.patch(`/scrum/api/tasks/6/comments/${data.id}`, { body: 'Changed' });
    expect(await detail(6)).toMatchObject({ comment_count: 1, comments: [{ body: 'Changed' }] });
    // The comment exists, but under task 6. The task in the path must match too.
    expect((await ann.patch(`/scrum/api/tasks/7/comments/${data.id}`, { body: 'x' })).status).toBe(404);
  });

  test('each checklist call answers the whole list', async () => {
    // Task 6 starts without a checklist, so the first item must also create the group that holds
    // it.
    const added = await ann.post<Checklist>('/scrum/api/tasks/6/checklist-items', { title: 'Ask the host' });
    const id = added.data.groups[0]?.items[0]?.id;
    expect(added.data).toMatchObject({ total: 1, done: 0 });
    // The call has no body: it turns the open item into a done one.
    expect((await ann.patch(`/scrum/api/tasks/6/checklist-items/${id}`)).data).toMatchObject({ total: 1, done: 1 });
    // The list is now empty but still exists, so it is answered with a total of 0.
    expect((await ann.del(`/scrum/api/tasks/6/checklist-items/${id}`)).data).toMatchObject({ total: 0 });
    expect((await ann.patch('/scrum/api/tasks/6/checklist-items/1')).status).toBe(404);
  });

  // `field` and `times` are there to build wrong forms: a part with another name, or the same file
  // more than once. No content type is set here, because fetch adds the multipart type with its
  // boundary.
  const upload = async (name: string, content: string | Buffer, field = 'file', times = 1) => {
    const form = new FormData();
    for (let at = 0; at < times; at += 1)
      form.append(field, new Blob([new Uint8Array(Buffer.from(content))], { type: 'text/plain' }), name);
    const path = `${server.url}/scrum/api/tasks/6/attachments`;
    const response = await fetch(path, { method: 'POST', headers: ann.headers, body: form });
    return (await response.json()) as { data: { items: TaskFile[]; total: number }; error?: string };
  };

  test('an uploaded file is listed first and comes back byte for byte', async () => {
    await upload('old.txt', 'old');
    // The name has quotes and a letter outside ASCII, and the content has line breaks and dashes
    // like those that separate the parts of a form. A careless parser would cut either short. The
    // content is 8 bytes long.
    const { data } = await upload('Übersicht "1".txt', 'a\r\n--b\r\n');
    expect(data).toMatchObject({
      total: 2,
      items: [{ name: 'Übersicht "1".txt', size: 8, uploaded_by: 'Ann Lee' }, { name: 'old.txt' }],
    });
    const file = await fetch(server.url + data.items[0]?.url, { headers: ann.headers });
    expect([file.headers.get('content-type'), await file.text()]).toEqual(['text/plain', 'a\r\n--b\r\n']);
    // With one file per page, page 2 skips the newest and shows the older one. The total still
    // counts both.
    const second = await ann.get<{ items: TaskFile[] }>('/scrum/api/tasks/6/files?page=2&limit=1');
    expect(second.data).toMatchObject({ items: [{ name: 'old.txt' }], total: 2, page: 2, limit: 1 });
  });

  test('a file that breaks the limits is refused', async () => {
    // The uploads run one after the other, each breaking one rule. The ending is compared without
    // regard to case, a name that is only an ending counts as one, and the big file is a single
    // byte over 10 × 1,048,576.
    const errors = [
      await upload('empty.txt', ''),
      await upload('setup.EXE', 'x'),
      await upload('.htaccess', 'x'),
      await upload('big.txt', Buffer.alloc(10 * 1_048_576 + 1)),
      await upload('a.txt', 'x', 'document'),
      await upload('a.txt', 'x', 'file', 2),
    ].map(answer => answer.error);
    expect(errors).toEqual([
      'The file is empty.',
      'Files of type .exe cannot be attached.',
      'Files of type .htaccess cannot be attached.',
      'The file is larger than the 10 MB limit.',
      'Send the file as the part "file", with its name.',
      'Send exactly one file.',
    ]);
  });

  test('a file can hide its size', async () => {
    // The different sizes tell the two files apart. The one without a size is added last and
    // therefore listed first, and the limit of 2 leaves out the file that task 4 already had.
    server.grow('file', 1000);
    server.grow('unsizedFile', 1001);
    const { items } = (await ann.get<{ items: TaskFile[] }>('/scrum/api/tasks/4/files?page=1&limit=2')).data;
    const answers = await Promise.all(items.map(file => fetch(server.url + file.url, { headers: ann.headers })));
    expect(answers.map(answer => answer.headers.get('content-length'))).toEqual([null, '1000']);
    // Without a content length the body must still arrive complete.
    expect(await Promise.all(answers.map(async answer => (await answer.arrayBuffer()).byteLength))).toEqual([1001, 1000]);
  });
});

describe('many tasks', () => {
  test('the valid ones change, the others are named', async () => {
    // Makes the server refuse changes to task 6, so that one call meets a locked, a valid and an
    // unknown task.
    server.refuse([6], 'This task is locked.');
    const { data } = await ann.patch('/scrum/api/tasks/status', { task_ids: [6, 7, 99], custom_status_id: 3 });
    expect(data).toEqual({
      failed: [
        { id: 6, error: 'This task is locked.' },
        { id: 99, error: 'Task not found.' },
      ],
    });
    // Task 7 was changed although the same call failed for the others; task 6 kept its status.
    expect([(await detail(6)).legend, (await detail(7)).legend]).toEqual([1, 3]);
    expect(await ann.patch('/scrum/api/tasks/6/status', { custom_status_id: 3 })).toMatchObject({
      status: 403,
      error: 'This task is locked.',
    });
    // For many tasks, null removes the assignee and 0 is refused. The call for a single task has
    // it the other way round.
    expect((await ann.patch('/scrum/api/tasks/assignee', { task_ids: [6, 7], assign_to: 0 })).status).toBe(400);
    // When nothing fails, the answer has no `failed` list at all, not an empty one.
    expect((await ann.patch('/scrum/api/tasks/assignee', { task_ids: [7], assign_to: null })).data).toEqual({});
  });

  test('subtasks follow their parent into a sprint and out of the project', async () => {
    // Only task 3 is sent, and task 5 is two levels below it, so the sprint must pass through task
    // 4.
    await ann.patch('/scrum/api/tasks/sprint', { task_ids: [3], milestone_id: 22 });
    expect((await detail(5)).milestone_id).toBe(22);
    // Task 4 is deleted with 3. That it is missing afterwards is no failure.
    expect((await ann.post('/scrum/api/tasks/bulk-delete', { task_ids: [3, 4, 6, 8] })).data).toEqual({});
    // Task 5 was not named, but goes with its parent.
    expect([...server.world.tasks].map(task => task.id)).toEqual([1, 2, 7]);
    expect([server.world.comments.size, server.world.files.size, server.world.checklistItems.size]).toEqual([0, 0, 0]);
    // The highest case number left is 7, but the deleted task 8 had the last one. Numbers are not
    // used again, so the next is 9.
    expect((await create({})).data.case_no).toBe(9);
  });
});

describe('the backlog', () => {
  // The query comes last because some tests send `group_by` and `page_size` a second time, and the
  // later value has to win.
  const backlog = async (query: string) =>
    (await ann.get<Backlog>(`/scrum/api/backlog?project_id=11&group_by=none&page_size=100&${query}`)).data;
  const ids = async (query: string) => (await backlog(query)).tasksByGroup['all']?.map(task => task.id);

  // Different filters narrow the result together, while repeated values of one filter widen it:
  // status 2 or 3, and type 2, gives 4 and 8. Features such as task 2 stay out unless they are
  // included or their type is asked for. The search ignores case and outer spaces, and the filter
  // for an epic also finds the epic itself.
  test.each([
    ['', [1, 3, 4, 5, 6, 7, 8]],
    ['hide_closed=1&quick_filter=Assigned+to+me', [4, 6, 7]],
    ['quick_filter=Starred', [6]],
    ['quick_filter=Unassigned&include_features=1', [2]],
    ['status%5B%5D=2&status%5B%5D=3&task_type%5B%5D=2', [4, 8]],
    ['assignee%5B%5D=7&priority%5B%5D=0', [4, 6]],
    ['assignee=7&priority=0', [4, 6]],
    ['search=+LOGIN+', [4, 5]],
    ['epic=1&include_features=1', [1, 2, 3, 4, 5]],
    ['task_type%5B%5D=15', [2]],
    ['search=nothing', []],
  ])('with "%s" shows %j', async (query, expected) => {
    expect(await ids(query)).toEqual(expected);
  });

  test.each([
    ['sprint', { backlog: 2, 20: 1, 21: 4 }],
    ['status', { todo: 3, inProgress: 3, done: 1 }],
    ['priority', { 0: 2, 1: 4, 2: 1 }],
    ['assignee', { 7: 3, 8: 4 }],
  ])('is grouped by %s', async (grouping, counts) => {
    // The counts of each grouping add up to 7, so no task is lost or counted twice, and those
    // without a sprint are counted under "backlog".
    expect(await backlog(`group_by=${grouping}`)).toMatchObject({ countsByGroup: counts, grandTotal: 7, tasks: [] });
  });

  test('continues in the groups that are named, and starts the others', async () => {
    const first = await backlog('group_by=status&page_size=1');
    expect(first).toMatchObject({ hasMore: { todo: true, done: false }, offsets: { todo: 1, inProgress: 1, done: 1 } });
    const next = await backlog('group_by=status&page_size=1&offsets%5Btodo%5D=2');
    const shown = Object.fromEntries(Object.entries(next.tasksByGroup).map(([group, rows]) => [group, rows.map(row => row.id)]));
    expect(shown).toEqual({ todo: [7], inProgress: [1], done: [8] });
    expect(next).toMatchObject({ hasMore: { todo: false }, offsets: { todo: 3 } });
  });

  test('grows to the size of a big project', async () => {
    server.grow('tasks', 2000);
    server.grow('epicRows', 101);
    expect((await backlog('quick_filter=Assigned+to+me')).countsByGroup).toEqual({ all: 600 });
    // The 102 rows exceed the page of 100, so there must be more to load.
    expect(await backlog('epic=1&include_features=1')).toMatchObject({ grandTotal: 102, hasMore: { all: true } });
  });
});

test('the sprint board pages one group of statuses at a time', async () => {
  server.grow('tasks', 100);
  // Changes the live records directly, so that one sprint holds enough tasks to fill several pages
  // in each group.
  for (const task of server.world.tasks) task.milestone_id = 21;
  const board = async (query: string) =>
    (await ann.get<SprintBoard>(`/scrum/api/sprint/board?project_id=11&group_by=status&${query}`)).data;
  const first = await board('all_sprints=1');
  expect([first.offsets, first.hasMore]).toEqual([
    { todo: 20, inProgress: 20, done: 20 },
    { todo: true, inProgress: true, done: true },
  ]);
  const offsets = 'offsets%5Btodo%5D=20&offsets%5BinProgress%5D=20&offsets%5Bdone%5D=20';
  // Sends back the offsets of the first answer but asks for more of one group only. The others
  // return no rows and keep their offsets, while "done" gets its last 11 and moves from 20 to 31.
  const next = await board(`sprint_id=21&more_content=done&${offsets}`);
  expect([next.tasksByStatus['New'], next.tasksByStatus['Done']?.length]).toEqual([[], 11]);
  expect([next.offsets, next.hasMore]).toEqual([
    { todo: 20, inProgress: 20, done: 31 },
    { todo: true, inProgress: true, done: false },
  ]);
  // A sprint without tasks still names each status, with an empty list, so a board can draw its
  // columns.
  expect((await board('sprint_id=22')).tasksByStatus).toEqual({ New: [], Doing: [], Done: [] });
});
