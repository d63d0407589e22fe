/*
 * Handles what hangs on a task: its comments, its checklist and its files. Each change first gets
 * the task through editableTask, then alters a table in world, and then calls touch with a text
 * for the action; reading files needs just taskFor. Ids of comments, files and checklist items
 * come from the path on their own, so ofTask and itemOf tie them to the task in the same path
 * before they are used.
 */
import { editableTask, taskFor } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { Reply } from '../core/reply.js';
import { del, get, patch, post, type Call, type Family } from '../core/route.js';
import type { Task } from '../data/tasks.js';
import type { Id } from '../records.js';
import { touch } from '../task-changes.js';
import { checklistOf, commentRow, FILE_PAGE, filesOf } from '../task-rows.js';

/**
 * Compared with a lower-cased extension, so entries must be lower case and without a dot.
 */
const BLOCKED = ['exe', 'htaccess'];
const MAX_FILE_MB = 10;

/** Comments, checklist and files of a task. */
export const taskParts: Family = {
  answers: 'data',
  routes: [
    post('/scrum/api/tasks/#id/comments', addComment),
    patch('/scrum/api/tasks/#id/comments/#comment', editComment),
    post('/scrum/api/tasks/#id/checklist-items', addItem),
    patch('/scrum/api/tasks/#id/checklist-items/#item', toggleItem),
    del('/scrum/api/tasks/#id/checklist-items/#item', removeItem),
    get('/scrum/api/tasks/attachment-limits', () => ({ blockedExtensions: BLOCKED, maxFileSizeMb: MAX_FILE_MB })),
    get('/scrum/api/tasks/#id/files', listFiles),
    post('/scrum/api/tasks/#id/attachments', attach),
    get('/scrum/api/tasks/#id/files/#file/download', download),
  ],
};

type TaskCall = Call & { ids: { id: Id } };

function addComment(call: TaskCall) {
  const { body, world, person, clock } = call;
  const task = editableTask(call, call.ids.id);
  // The ids are read for the check alone and are not stored with the comment.
  body.numbers('mention_ids');
  const comment = world.comments.add({
    task_id: task.id,
    user_id: person.id,
    body: body.line('body'),
    created: clock.iso(),
  });
  touch(call, task, 'commented');
  return commentRow(world, comment);
}

function editComment(call: TaskCall & { ids: { comment: Id } }) {
  const { body, world, ids } = call;
  const task = editableTask(call, ids.id);
  // The comment id is looked up across all tasks, so it has to be matched with the task before the
  // text is changed.
  const comment = ofTask(task, world.comments.need(ids.comment), 'Comment');
  comment.body = body.line('body');
  touch(call, task, 'edited a comment');
  return commentRow(world, comment);
}

function addItem(call: TaskCall) {
  const { body, world } = call;
  const task = editableTask(call, call.ids.id);
  // The title is read before a group is looked for, so a refused title does not leave an empty
  // group behind.
  const label = body.line('title', 500);
  const owner = { work_item_type: 'task', work_item_id: task.id };
  // The first item of a task creates its group "To do"; later items join the first group found for
  // the task.
  const group =
    world.checklistGroups.find(item => item.work_item_type === 'task' && item.work_item_id === task.id) ??
    world.checklistGroups.add({ ...owner, checklist_group_id: null, name: 'To do', required: false });
  world.checklistItems.add({ group_id: group.id, label, is_checked: false });
  touch(call, task, 'added a checklist item');
  return checklistOf(world, task);
}

type ItemCall = TaskCall & { ids: { item: Id } };

function toggleItem(call: ItemCall) {
  const { task, item } = itemOf(call);
  // The state is flipped and not taken from the body, so sending the same call twice brings the
  // item back to where it was.
  item.is_checked = !item.is_checked;
  touch(call, task, `${item.is_checked ? 'ticked' : 'unticked'} a checklist item`);
  return checklistOf(call.world, task);
}

function removeItem(call: ItemCall) {
  const { task, item } = itemOf(call);
  call.world.checklistItems.remove(item.id);
  touch(call, task, 'removed a checklist item');
  return checklistOf(call.world, task);
}

/**
 * An item knows only its group, and the group knows its owner, so the way to the task goes through
 * both tables. The owner's type is compared too, because an owner of another type could have the
 * same number as the task.
 */
function itemOf(call: ItemCall) {
  const { world, ids } = call;
  const task = editableTask(call, ids.id);
  const item = world.checklistItems.need(ids.item);
  const group = world.checklistGroups.need(item.group_id);
  if (group.work_item_type !== 'task' || group.work_item_id !== task.id) throw new Refusal(404, 'Checklist item not found.');
  return { task, item };
}

function listFiles(call: TaskCall) {
  const { query, world } = call;
  const files = filesOf(world, taskFor(call, call.ids.id));
  const [page, limit] = [query.id('page'), query.id('limit')];
  if (limit > 50) throw new Refusal(400, 'limit must be at most 50.');
  // Page 2 with limit 50 cuts out indexes 50 to 99. The total counts all files of the task, so it
  // stays the same from page to page, and a page past the end is an empty list.
  return { items: files.slice((page - 1) * limit, page * limit), total: files.length, page, limit };
}

function attach(call: TaskCall) {
  const { upload, world, person, clock } = call;
  const task = editableTask(call, call.ids.id);
  // The optional chaining also covers a call with no upload at all, which gets the same refusal.
  if (upload?.field !== 'file' || !upload.name) throw new Refusal(400, 'Send the file as the part "file", with its name.');
  const { name, type, bytes } = upload;
  // "setup.EXE" gives "exe" and ".htaccess" gives "htaccess". A name without a dot is taken whole,
  // so a file called just "exe" is blocked as well.
  const extension = name.split('.').at(-1)?.toLowerCase() ?? '';
  if (bytes.length === 0) throw new Refusal(400, 'The file is empty.');
  if (BLOCKED.includes(extension)) throw new Refusal(400, `Files of type .${extension} cannot be attached.`);
  // The limit is 10 × 1,048,576 = 10,485,760 bytes, and a file of exactly that size is still
  // accepted.
  if (bytes.length > MAX_FILE_MB * 1_048_576) throw new Refusal(400, `The file is larger than the ${MAX_FILE_MB} MB limit.`);
  world.files.add({ task_id: task.id, name, type, bytes, user_id: person.id, created: clock.iso(), comment_id: null });
  touch(call, task, `attached ${name}`);
  const files = filesOf(world, task);
  // The reply is the first page of the renewed list, with the same items and total fields that
  // listFiles returns.
  return { items: files.slice(0, FILE_PAGE), total: files.length };
}

function download(call: TaskCall & { ids: { file: Id } }) {
  const { world, ids } = call;
  const { type, bytes, unsized } = ofTask(taskFor(call, ids.id), world.files.need(ids.file), 'File');
  const headers = { 'content-type': type || 'application/octet-stream' };
  // A file marked unsized is sent as chunked; the others go out with the content type as the only
  // header set here.
  return new Reply(200, unsized ? { ...headers, 'transfer-encoding': 'chunked' } : headers, bytes);
}

/**
 * A record of another task gets the refusal "not found", so the reply does not tell that the
 * number exists elsewhere.
 */
function ofTask<T extends { task_id: Id }>(task: Task, record: T, name: string): T {
  if (record.task_id !== task.id) throw new Refusal(404, `${name} not found.`);
  return record;
}
