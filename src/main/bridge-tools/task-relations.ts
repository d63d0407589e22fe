// Comments, files, dependencies and links of a task.
import { z } from 'zod';
import { isAnswerLost } from '../../contract/answers.js';
import { cut } from '../../contract/text.js';
import { ServerError, type ToolClient } from './client.js';
import { limit, optionalText, page, taskRef, text, whole } from './inputs.js';
import { saveText } from './known-texts.js';
import type { Comment } from './records.js';
import { newText } from './texts/rewrite-text.js';
import { tool } from './tool.js';
import { commentView, pageOf, relatedKey, storedText } from './views.js';

/**
 * The largest page of files that is requested, whatever limit the caller passes.
 */
const ATTACHMENT_PAGE_MAX = 50;
const ATTACHMENT_NAME_CHARS = 200;
/**
 * The fields that `attachmentPage` copies, in the order in which they appear in the answer.
 */
const ATTACHMENT_FIELDS = [
  'id',
  'name',
  'size_bytes',
  'url',
  'created',
  'modified',
  'user_id',
  'user_name',
  'uploaded_by',
  'comment_id',
];

/**
 * Accepts both the long names from the tool descriptions and the short codes. Keys must be lower
 * case, because `knownDependency` lowers its input before the lookup.
 */
const DEPENDENCY_TYPES = new Map([
  ['fs', 'FS'],
  ['finish-to-start', 'FS'],
  ['ss', 'SS'],
  ['start-to-start', 'SS'],
  ['ff', 'FF'],
  ['finish-to-finish', 'FF'],
  ['sf', 'SF'],
  ['start-to-finish', 'SF'],
]);
/**
 * Gives undefined for an unknown type and leaves the decision to the caller: `dependencyCode`
 * throws, while `update_task_dependency` falls back to FS for the stored type.
 */
const knownDependency = (type: string) => DEPENDENCY_TYPES.get(type.trim().toLowerCase());

/**
 * A missing or empty type means FS. " Finish-To-Start " also gives FS after trimming and lowering,
 * while an unknown word throws and lists the accepted names.
 */
function dependencyCode(type: string | undefined): string {
  const code = type ? knownDependency(type) : 'FS';
  if (!code) throw new Error('Use finish-to-start, start-to-start, finish-to-finish or start-to-finish.');
  return code;
}

/**
 * All fields are optional here; `attachmentPage` supplies the defaults.
 */
interface FilePage {
  items?: Record<string, unknown>[];
  total?: number;
  page?: number;
  limit?: number;
}

/** Leaves out other fields that the server may add, to keep the answer short. */
function attachmentPage({ items: files, total, page, limit }: FilePage) {
  const items = (files ?? []).map(file => {
    const fields = ATTACHMENT_FIELDS.map(key => [key, key === 'name' ? short(file[key]) : file[key]] as const);
    // Drops empty values explicitly and not by truthiness, so a `size_bytes` of 0 stays in the
    // answer.
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined && value !== null && value !== ''));
  });
  // If the server leaves out the counts, they are taken from the files received: three files
  // without further data give total 3, page 1 and limit 3.
  return { items, total: Number(total ?? items.length), page: Number(page ?? 1), limit: Number(limit ?? items.length) };
}
/**
 * Cuts only strings, so a missing name stays missing and is then filtered out by `attachmentPage`.
 */
const short = (name: unknown) => (typeof name === 'string' ? cut(name, ATTACHMENT_NAME_CHARS) : name);

/** The servers can only delete a relation and create a new one. If they refuse the new one, the old one is created again. */
async function replaceRelation(
  client: ToolClient,
  options: { remove: string; at: string; next: object; previous: object },
): Promise<unknown> {
  // Used for the new relation and, if that is refused, for the previous one, so both go to the
  // same path.
  const create = (body: object) => client.call({ method: 'POST', path: options.at, body });
  // If the deletion fails, the error leaves the function here. Nothing has been created yet, so
  // there is nothing to restore.
  await client.call({ method: 'DELETE', path: options.remove });
  try {
    // Awaited here so that a refusal reaches the `catch` below, where the old relation is put
    // back.
    return await create(options.next);
  } catch (e) {
    // The new relation may exist, so the old one must not be added to it.
    if (e instanceof ServerError && isAnswerLost(e)) throw e;
    // Both outcomes are turned into a sentence, so a failed restore cannot hide the error that
    // caused it.
    const ending = await create(options.previous).then(
      () => 'The previous one was kept.',
      () => 'The previous one could not be restored; add it again.',
    );
    // Joins the server's reason with the state the task is left in, because the caller has to know
    // whether the old relation still exists.
    throw new Error(`${(e as Error).message} ${ending}`, { cause: e });
  }
}

/**
 * The two descriptions fix the direction of a dependency. Swapping them would make the wrong task
 * wait, so both dependency tools share them.
 */
const waiting = z.string().describe('The task that waits');
const waitedOn = z.string().describe('The task waited on');

export const taskRelationTools = [
  tool({
    name: 'add_task_comment',
    description: 'Post a comment on a task as you.',
    input: { task_id: taskRef, body: text(1).describe('Comment text') },
    async run({ task_id, body }, client) {
      const path = `/scrum/api/tasks/${await client.taskId(task_id)}/comments`;
      const made = await client.api<Comment>({ method: 'POST', path, body: { body: newText(body), mention_ids: [] } });
      commentView(client, made, Infinity); // the agent knows all that it has written
      return commentView(client, made);
    },
  }),
  tool({
    name: 'get_task_comment',
    description: 'Get one comment on a task with its full body.',
    input: { task_id: taskRef, comment_id: whole() },
    async run({ task_id, comment_id }, client) {
      // Comments are read as part of their task. Ids are compared as numbers, so an id that
      // arrives as text still matches.
      const comment = (await client.task(task_id)).comments?.find(c => Number(c.id) === comment_id);
      if (!comment) throw new Error(`Comment ${comment_id} was not found on this task.`);
      // Infinity lifts the length limit of the view. `update_task_comment` names this tool as the
      // reader of the full text.
      return commentView(client, comment, Infinity);
    },
  }),
  tool({
    name: 'update_task_comment',
    description: 'Replace the body of a comment on a task (your own, or any with Edit All Task permission).',
    input: { task_id: taskRef, comment_id: whole(), body: text(1) },
    async run({ task_id, comment_id, body }, client) {
      // Resolved once, so that the path and the later reading of the old text use the same task
      // id.
      const id = await client.taskId(task_id);
      const path = `/scrum/api/tasks/${id}/comments/${comment_id}`;
      // Passed to `saveText` as a function, so the stored text is read when that asks for it and
      // not when the tool starts.
      const load = async () => {
        const old = (await client.task(id)).comments?.find(c => Number(c.id) === comment_id);
        // The text may be in either field, and `body` is preferred. A comment that is not found
        // gives an empty text here and no error.
        return storedText(old?.body || old?.message || '');
      };
      // This `body` hides the tool's input of the same name: what is sent is the text that
      // `saveText` hands over, which need not be the text as written.
      const save = async (body: string) =>
        commentView(client, await client.api<Comment>({ method: 'PATCH', path, body: { body } }));
      const text = { reader: 'get_task_comment', id: comment_id } as const;
      return saveText(client, text, { written: body, load, save });
    },
  }),
  tool({
    name: 'list_task_comments',
    description: 'List the comments on a task, newest first, paged, as Markdown.',
    input: { task_id: taskRef, page, limit },
    async run({ task_id, page, limit }, client) {
      // `toReversed` makes a copy, so the list inside the task that was read keeps its order.
      const newestFirst = ((await client.task(task_id)).comments ?? []).toReversed();
      // Cut into a page before the views are made, so only comments that are returned pass through
      // `commentView`.
      const { items, ...rest } = pageOf(newestFirst, page, limit);
      return { items: items.map(c => commentView(client, c)), ...rest };
    },
  }),
  tool({
    name: 'list_task_attachments',
    description: 'List the files attached to a task (and its comments), newest first, paged. Metadata only.',
    input: { task_id: taskRef, page, limit },
    async run({ task_id, page = 1, limit = 20 }, client) {
      const path = `/scrum/api/tasks/${await client.taskId(task_id)}/files`;
      // A limit of 80 is lowered to 50 without an error. The caller can see the limit that was
      // applied in the answer.
      const query = { page, limit: Math.min(limit, ATTACHMENT_PAGE_MAX) };
      return attachmentPage(await client.api<FilePage>({ path, query }));
    },
  }),
  tool({
    name: 'add_task_dependency',
    description:
      'Make task_id wait on depends_on_task_id. Type: finish-to-start (default), start-to-start, finish-to-finish or start-to-finish. Both tasks must be in the same project.',
    input: { task_id: waiting, depends_on_task_id: waitedOn, type: optionalText },
    async run({ task_id, depends_on_task_id, type }, client) {
      const id = await client.taskId(task_id);
      const targetTaskId = await client.taskId(depends_on_task_id);
      // An unknown type throws while the body is built, before anything is created.
      const body = { targetTaskId, type: dependencyCode(type) };
      return client.call({ method: 'POST', path: `/scrum/api/tasks/${id}/dependencies`, body });
    },
  }),
  tool({
    name: 'update_task_dependency',
    description: 'Change the type of an existing dependency between two tasks.',
    input: {
      task_id: waiting,
      depends_on_task_id: waitedOn,
      type: z.string().describe('finish-to-start, start-to-start, finish-to-finish or start-to-finish'),
    },
    async run({ task_id, depends_on_task_id, type }, client) {
      const id = await client.taskId(task_id);
      const targetTaskId = await client.taskId(depends_on_task_id);
      // Has to come before `replaceRelation`. If a misspelled type were noticed only after the
      // deletion, the existing dependency would already be gone.
      const code = dependencyCode(type);
      // `patchTask` uses the same key, `task` plus the id. Reading the old relation and replacing
      // it belong in one turn, so that the type to restore is the current one.
      return client.inTurn(`task ${id}`, async () => {
        const row = (await client.task(id)).dependencies?.find(d => Number(d.task_id) === targetTaskId);
        // Names the tasks as the caller wrote them, not by their resolved ids.
        if (!row) throw new Error(`Task ${task_id} does not depend on ${depends_on_task_id}.`);
        const at = `/scrum/api/tasks/${id}/dependencies`;
        // A dependency is deleted by the id of the task waited on, such as
        // `/scrum/api/tasks/4/dependencies/7`. The stored type is translated to its code for a
        // possible restore, with FS if it is not a known one.
        return replaceRelation(client, {
          at,
          remove: `${at}/${targetTaskId}`,
          next: { targetTaskId, type: code },
          previous: { targetTaskId, type: knownDependency(String(row.type)) ?? 'FS' },
        });
      });
    },
  }),
  tool({
    name: 'list_task_dependencies',
    description: 'List the tasks a task waits on, with the dependency type.',
    input: { task_id: taskRef },
    async run({ task_id }, client) {
      // A task without this list has no dependencies, so the answer is an empty list and not an
      // error.
      const rows = (await client.task(task_id)).dependencies ?? [];
      const dependencies = rows.map(d => ({
        type: d.type,
        task_id: d.task_id,
        uniq_id: d.uniq_id,
        key: relatedKey(d),
        title: d.title,
      }));
      return { dependencies };
    },
  }),
  tool({
    name: 'add_task_link',
    description:
      'Link a task to another (e.g. related-to, duplicated-by). relation is a slug; it defaults to the first configured type.',
    input: {
      task_id: taskRef,
      target_task_id: z.string().describe('The task to link to'),
      relation: optionalText,
    },
    async run({ task_id, target_task_id, relation }, client) {
      const id = await client.taskId(task_id);
      // Unlike a dependency type, the relation is passed on unchecked, because its slugs are
      // configured on the server. If it is missing, the server chooses.
      const body = { targetTaskId: await client.taskId(target_task_id), type: relation };
      return client.call({ method: 'POST', path: `/scrum/api/tasks/${id}/links`, body });
    },
  }),
  tool({
    name: 'update_task_link',
    description: 'Change the relation of an existing link (link_id from get_task or list_task_links).',
    input: { task_id: taskRef, link_id: whole(), relation: text(1) },
    async run({ task_id, link_id, relation }, client) {
      const id = await client.taskId(task_id);
      return client.inTurn(`task ${id}`, async () => {
        // The input holds only the link's id, but creating the new link needs the task it points
        // to, so the old link is read first.
        const link = (await client.task(id)).taskLinks?.find(l => Number(l.id) === link_id);
        if (!link) throw new Error(`Link ${link_id} was not found on this task.`);
        const at = `/scrum/api/tasks/${id}/links`;
        // The link is removed by its own id, not by its target as with dependencies. The type to
        // restore is sent back exactly as it was stored.
        return replaceRelation(client, {
          at,
          remove: `${at}/${link_id}`,
          next: { targetTaskId: link.task_id, type: relation },
          previous: { targetTaskId: link.task_id, type: link.type },
        });
      });
    },
  }),
  tool({
    name: 'list_task_links',
    description: 'List the links made from a task, with each link id and relation slug.',
    input: { task_id: taskRef },
    async run({ task_id }, client) {
      const rows = (await client.task(task_id)).taskLinks ?? [];
      // `link_id` is the value that `update_task_link` expects; `task_id` is the task at the other
      // end.
      const links = rows.map(l => ({
        link_id: l.id,
        relation: l.type,
        task_id: l.task_id,
        uniq_id: l.uniq_id,
        key: relatedKey(l),
        title: l.title,
      }));
      return { links };
    },
  }),
];
