// Hands a task to the next person or their agent: by a section on the task's handoff page, an action item and a mention.
import { z } from 'zod';
import type { CreateHandoffResult } from '../../contract/bridge.js';
import {
  HANDOFF_STATE_KEYS,
  HANDOFF_STATES,
  HANDOFF_TITLE_PREFIX,
  handoffItemText,
  handoffSender,
  handoffTitle,
  readHandoffItem,
  type HandoffState,
} from '../../contract/handoff-text.js';
import { escapeHtml } from '../../contract/escape-html.js';
import { taskKeyOf } from '../../contract/task.js';
import type { ToolClient } from './client.js';
import { day, taskRef, text } from './inputs.js';
import { inline, markdownToHtml, plainLine } from './texts/new-wiki-text.js';
import { mentionChip, resolvePerson, type Person } from './people.js';
import type { TaskDetail } from './records.js';
import { tool } from './tool.js';
import { fullName } from './views.js';
import {
  actionItems,
  appendSection,
  createPage,
  linkedPages,
  projectSpaceId,
  readPage,
  readWikiRows,
  setActionItemDone,
  showPage,
  writeWiki,
  type ActionItem,
} from './wiki-pages.js';

/**
 * Counts closed handoffs over all pages of the task together. The last ones in the server's order
 * are kept: of 25, the first 5 are left out.
 */
const HISTORY_LIMIT = 20;
/**
 * An action item's text is cut at 500 characters and the next step stands last in it, so this
 * leaves about 200 for label, key and sender before the step loses its end.
 */
const STEP_MAX = 300;
const TEXT_MAX = 20_000;
const NAME_MAX = 120;
/**
 * Empty strings pass, so an agent may send "" for a field it has no value for. The code below
 * therefore tests whether these fields are empty, not just whether they are undefined.
 */
const name = text(0, NAME_MAX);

/** The handoff in an action item; undefined for an ordinary item. */
function parseItem(row: ActionItem) {
  const handoff = readHandoffItem(row.text);
  if (!handoff) return undefined;
  // A label that is not one of the known states gives state null but is kept in state_label, as
  // with "Blocked". Empty strings and zeros from the server become null, so callers have one value
  // for "none".
  return {
    item_id: row.id,
    state: handoff.state,
    state_label: handoff.stateLabel,
    task_key: handoff.taskKey,
    from: handoff.from,
    from_agent: handoff.fromAgent,
    next_step: handoff.nextStep,
    to: row.assignee || null,
    to_user_id: row.assignee_id || null,
    due_date: row.due_date || null,
    done: Boolean(row.is_done),
  };
}

/** In the server's order. */
async function handoffsOn(client: ToolClient, pages: readonly number[]) {
  // The requests run at the same time, but the results keep the order of the pages, so the
  // handoffs of the first page come first.
  const items = await Promise.all(pages.map(id => actionItems(client, id)));
  return items.flat().flatMap(item => parseItem(item) ?? []);
}

/** Usually one page. There are two if two people began at the same time: both count, and new handoffs go to the first. */
async function handoffPages(client: ToolClient, taskId: number): Promise<number[]> {
  const pages = await linkedPages(client, 'task', taskId);
  // The title alone decides, so a page that is renamed without the prefix no longer counts and the
  // next handoff starts a new one. A linked page without a title is skipped.
  return pages.filter(({ title }) => title?.startsWith(HANDOFF_TITLE_PREFIX)).map(({ id }) => Number(id));
}

/**
 * The new page is linked to the task as part of its creation. That link is what lets
 * `handoffPages` find it for the next handoff.
 */
async function createHandoffPage(client: ToolClient, task: TaskDetail, key: string): Promise<number> {
  // Escaped for the intro, which is HTML. The page title is plain text and is built from the
  // unescaped key and title.
  const named = escapeHtml(`${key} ${task.title}`);
  const intro = `<p>Handoffs for ${named}, one section per handoff with the newest at the end. The open action item names who has the work now.</p>`;
  const space_id = await projectSpaceId(client, Number(task.project_id || task.project?.id));
  return createPage(client, { space_id, title: handoffTitle(key, task.title ?? '') }, intro, { taskId: Number(task.id) });
}

/**
 * The order matters: `handoffSender` takes the first entry that is not empty, so the email address
 * is used only if there is no name. With neither, the sender becomes "A teammate".
 */
async function ownNames(client: ToolClient) {
  type Profile = { firstName?: string; lastName?: string; email?: string };
  const me = (await client.call<Profile>({ path: '/settings/api/my-profile' })) ?? {};
  return [fullName(me.firstName, me.lastName), me.email];
}

interface Handoff {
  state: HandoffState;
  summary: string;
  next_step?: string | undefined;
  open_questions?: string | undefined;
  branch?: string | undefined;
  pull_request?: string | undefined;
}

const titled = (title: string, html: string) => `<h4>${title}</h4>\n${html}`;
/**
 * Rows come from expressions such as `branch && [...]`, so a missing value arrives as undefined or
 * "". With no rows left the result is false, which `sectionHtml` filters out, so no empty
 * paragraph is written. The values are inserted as HTML; callers escape them first.
 */
const facts = (rows: (readonly [name: string, html: string] | undefined | '')[]) => {
  const lines = rows.filter(row => !!row).map(([name, html]) => `<strong>${name}:</strong> ${html}`);
  return lines.length > 0 && `<p>${lines.join('<br>')}</p>`;
};

/**
 * Gets the next step as it was given, so its Markdown marks become tags here, while the action
 * item and the mention use the plain line made in `run`.
 */
function sectionHtml({ state, summary, next_step, open_questions, branch, pull_request }: Handoff, from: string, to?: Person) {
  // Cuts the ISO time after the minutes: 2026-05-10T09:30:12.345Z becomes 2026-05-10 09:30. ISO
  // strings are in UTC, as the heading says.
  const at = new Date().toISOString().slice(0, 16).replace('T', ' ');
  // Escaped once for both uses, the link's address and its text. Only http and https addresses
  // become links; a bare number such as 12 stays text.
  const request = escapeHtml(pull_request ?? '');
  const blocks = [
    `<h3>${HANDOFF_STATES[state]} (${at} UTC)</h3>`,
    facts([['From', escapeHtml(from)], to && ['To', escapeHtml(to.name)]]),
    facts([
      branch && ['Branch', `<code>${escapeHtml(branch)}</code>`],
      request && ['Pull request', /^https?:\/\//.test(request) ? `<a href="${request}">${request}</a>` : request],
    ]),
    titled('What was done', markdownToHtml(summary)),
    open_questions && titled('Open questions', markdownToHtml(open_questions)),
    next_step && titled('Next step', `<p>${inline(next_step)}</p>`),
    '<hr>',
  ];
  return blocks.filter(Boolean).join('\n');
}

export const handoffTools = [
  tool({
    name: 'create_handoff',
    description: [
      "Hand a task off to the next person or their agent when you finish your part: writes a section to the task's handoff page in the wiki (created and linked to the task on the first handoff), assigns the next person an action item, closes the previous handoff, and @mentions them so they get an email and a desktop notification at once.",
      `States: ${HANDOFF_STATE_KEYS.join(', ')}. Use done (no to_user) when nothing is left to hand on.`,
      'Write summary in Markdown: what you did, how it was tested, what changed. Keep next_step to one sentence the next person can act on.',
    ].join('\n'),
    input: {
      task_id: taskRef,
      state: z.enum(HANDOFF_STATE_KEYS),
      to_user: name.optional().describe('Next person: user id, email or exact name; required unless state is done'),
      summary: text(1, TEXT_MAX).describe('What was done, in Markdown'),
      next_step: text(0, STEP_MAX).optional().describe('One sentence: what the next person should do'),
      open_questions: text(0, TEXT_MAX).optional().describe('Open questions or risks, in Markdown'),
      branch: name.optional(),
      pull_request: name.optional().describe('Pull request URL or number'),
      due_date: day.optional().describe('YYYY-MM-DD the next step is due'),
      agent: name
        .optional()
        .describe(
          'Your agent name as your brief names it, in the form "Dev Agent (Claude Code)"; the handoff then shows as from the person @ this agent. Always pass it when you are an agent.',
        ),
    },
    // Everything is looked up before the first write. Then come the section, the new action item,
    // the closing of the old ones and the mention, in an order that leaves somebody with the work
    // wherever it stops.
    async run(input, client): Promise<Omit<CreateHandoffResult, 'source'>> {
      const { state, to_user = '', due_date = '' } = input;
      const next_step = plainLine(input.next_step ?? '');
      const handsOn = state !== 'done';
      // Checked before any request, and after the trim, so blanks count as missing.
      if (handsOn && !(to_user.trim() && next_step.trim()))
        throw new Error('Give to_user and next_step, or use state done when nothing is left to hand on.');

      const taskId = await client.taskId(input.task_id);
      // Handoffs of one task run one after another. Side by side, two calls could both find no
      // page and create one each, or both close the same open items. The turn is named by the
      // resolved id, so it does not depend on how the caller wrote the task.
      return client.inTurn(`handoffs of ${taskId}`, async () => {
        const answers = [
          client.task(taskId),
          ownNames(client),
          handsOn ? resolvePerson(client, to_user) : undefined,
          handoffPages(client, taskId),
        ] as const;
        await Promise.allSettled(answers); // the next handoff begins only when no request of this one is running
        // By now all four have settled, so this only unpacks them or throws. If several failed,
        // the first in the order of the list is reported: an error for the task comes before one
        // for the person.
        const [task, names, to, pages] = await Promise.all(answers);
        const key = taskKeyOf(task);
        const from = handoffSender(names, input.agent);
        const section = sectionHtml(input, from, to);
        // The page is written before the action item, so that nobody is given work that the page does not mention.
        const pageId = pages[0] ?? (await createHandoffPage(client, task, key));
        // Read before the new item is saved, or the loop below would close that one too. It asks
        // for `pages`, not `pageId`: a page created just now has no items, and if there are two
        // pages the open items of both are closed.
        const open = (await handoffsOn(client, pages)).filter(handoff => !handoff.done);
        await appendSection(client, pageId, section);

        let itemId: number | null = null;
        // No person means state done: no item and no mention, but the loop in between still closes
        // what is open.
        if (to) {
          const text = handoffItemText(state, key, from, next_step);
          const body = { document_id: pageId, text, assignee_id: to.id, due_date };
          itemId = (await writeWiki<{ item?: { id: number } }>(client, '/action-items/save', body)).item?.id ?? null;
        }
        // If these were closed sooner, a quit could leave the task with nobody. If they were closed last, each try whose mention
        // fails would leave one more of them open.
        for (const { item_id } of open) await setActionItemDone(client, item_id, true);
        if (to) {
          // The chip is HTML already, so only the words after it are escaped.
          const comment = `${mentionChip(to)} ${escapeHtml(`${HANDOFF_STATES[state]} from ${from}: ${next_step}`)}`;
          await writeWiki(client, `/comments/${pageId}/add`, { body: comment });
        }
        // `closed_handoffs` counts what was open before this call, on all pages of the task.
        return {
          id: taskId,
          key,
          title: task.title ?? '',
          page_id: pageId,
          from,
          state,
          to: to?.name ?? null,
          action_item_id: itemId,
          closed_handoffs: open.length,
        };
      });
    },
  }),
  tool({
    name: 'list_task_handoffs',
    description:
      "Read a task's handoffs: who has the work now (the open handoff, with its state and next step), the earlier handoffs, and the page text. Read it before you start on a task someone handed to you.",
    input: { task_id: taskRef },
    async run({ task_id }, client) {
      const pages = await handoffPages(client, await client.taskId(task_id));
      if (pages.length === 0) return { page_id: null, current: null, history: [], note: 'This task has no handoffs yet.' };
      const [handoffs, docs] = await Promise.all([handoffsOn(client, pages), Promise.all(pages.map(id => readPage(client, id)))]);
      // `page_id` is the page that new handoffs go to. If several handoffs are open, `current` is
      // the first in page order: with items 1 and 2 open, it is 1.
      return {
        page_id: pages[0],
        title: docs[0]?.title,
        current: handoffs.find(handoff => !handoff.done) ?? null,
        history: handoffs.filter(handoff => handoff.done).slice(-HISTORY_LIMIT),
        content: docs.map(doc => showPage(client, doc)).join('\n\n'),
      };
    },
  }),
  tool({
    name: 'list_my_handoffs',
    description:
      'List the work handed off to you that is still open: task key, state, who handed it off, the next step and the handoff page id.',
    input: {},
    async run(_, client) {
      const items = await readWikiRows<ActionItem>(client, '/my-action-items', 'items', { scope: 'mine' });
      return items.flatMap(row => {
        const handoff = parseItem(row);
        // An ordinary action item gives undefined and is dropped, as is a handoff that is done.
        // The page id comes from the row, so no page has to be read.
        return handoff && !handoff.done ? [{ ...handoff, page_id: row.document_id, page_title: row.doc_title || undefined }] : [];
      });
    },
  }),
];
