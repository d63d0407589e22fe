// Sends what a terminal shows to the Home chat, or to its task as a comment or onto its wiki page.
import { counted } from '#contract/counted.js';
import { MAX_CONTEXT_CHARS, MAX_CONTEXT_ITEMS } from '#contract/chat.js';
import { escapeHtml } from '#contract/escape-html.js';
import { taskKeyOf } from '#contract/task.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { addTaskComment } from '../../api/tasks.js';
import { wikiPost } from '../../api/wiki-request.js';
import { createWikiPage, fetchTaskWikiPages, linkWikiPage, projectWikiSpace } from '../../api/wiki-tasks.js';
import { appendToWikiDoc } from '../../api/wiki.js';
import { toast } from '../../kit/toaster.js';
import { openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { writeToChat } from '../../shared/tabs/write-to-chat.js';
import { contextChips } from '../../stores/chat/context-chips.js';
import { fenceText, lineCount, tailText, type TerminalOutput } from './terminal-text.js';

/** Even with every character escaped, this is far below the limit of a wiki page. */
const OUTPUT_TAIL_CHARS = 10_000;

/**
 * The chat needs no task; the other two are handled by sendToTask and do.
 */
export type ShareTarget = 'chat' | 'comment' | 'wiki';

/**
 * Queues the end of the output as one context chip, as long as both limits of the chat allow
 * another: the number of chips and the total length of their texts. Labels do not count towards
 * the length.
 */
function sendToChat(name: string, output: string): void {
  const chips = contextChips();
  const room = MAX_CONTEXT_CHARS - chips.reduce((sum, chip) => sum + chip.text.length, 0);
  if (chips.length >= MAX_CONTEXT_ITEMS) {
    toast.error(`The chat already holds ${MAX_CONTEXT_ITEMS} context items. Send or remove some first.`);
    return;
  }
  // With a room of exactly 0 not one character would fit, so that is refused as well.
  if (room <= 0) {
    toast.error(
      `The chat context can hold ${MAX_CONTEXT_CHARS} characters and has no room left. Send or remove the queued items first.`,
    );
    return;
  }
  // With 11,990 characters queued of 12,000, only the last 10 of the output are kept.
  const text = tailText(output, room);
  // Counted after the cut, so that the label and the warning tell what the chat really gets.
  const count = lineCount(text);
  const lines = counted(count, 'line');
  writeToChat({ source: 'terminal', label: `${name} output (${lines})`, text });
  // tailText returns a text that fits unchanged, so a shorter one means that something was left
  // out.
  if (text.length < output.length) toast.warning(`Only the newest ${lines} fit in the chat context.`);
}

/**
 * The text is cut before it is fenced; the other way round, the cut would remove the opening
 * fence.
 */
const addOutputComment = (task: TaskDetail, name: string, text: string) =>
  addTaskComment(task.id, `Output from ${name}:\n\n${fenceText(tailText(text, OUTPUT_TAIL_CHARS))}`, task.source);

/**
 * Appends to the first wiki page linked to the task, or else creates a page and links it. The
 * result tells which page it was and whether it is new, for the toast and its button.
 */
async function saveOutputToWiki(task: TaskDetail, name: string, text: string) {
  const { source } = task;
  const heading = escapeHtml(`${name} output, ${new Date().toLocaleString()}`);
  // Cutting comes before escaping, so that no HTML entity is cut in half. The limit therefore
  // counts the characters of the output, not those of the markup.
  const content = `<h3>${heading}</h3><pre><code>${escapeHtml(tailText(text, OUTPUT_TAIL_CHARS))}</code></pre>`;
  // Returns undefined without writing anything when no page is linked, which lets the caller go on
  // to create one.
  async function appendToLinkedPage() {
    const [page] = await fetchTaskWikiPages(task.id, source);
    if (page) await appendToWikiDoc(page.id, content, source);
    return page && { id: page.id, title: page.title, created: false };
  }

  const appended = await appendToLinkedPage();
  if (appended) return appended;
  // This rejects when the project has no space and the user may not create one. It comes before
  // any page is created, so nothing is left behind then.
  const spaceId = await projectWikiSpace(task);
  // Someone may have linked a page while the space was looked up, so the links are read once more
  // before a new page is made.
  const linkedMeanwhile = await appendToLinkedPage();
  if (linkedMeanwhile) return linkedMeanwhile;
  const title = `${taskKeyOf(task)} terminal notes`;
  const id = await createWikiPage(spaceId, title, source);
  await wikiPost(`doc-save/${id}`, source, { title, content });
  // Linked last: if saving the content throws, the task does not get a link to an empty page.
  await linkWikiPage(id, task.id, source);
  return { id, title, created: true };
}

/** By server and task. Two saves at the same time would create two pages. */
const savingWikiTasks = new Set<string>();

async function wikiSaveOnce(task: TaskDetail, name: string, text: string) {
  const saving = `${task.source} ${task.id}`;
  if (savingWikiTasks.has(saving))
    throw new Error(`Output is already being saved to the ${taskKeyOf(task)} wiki page. Try again when it finishes.`);
  // Nothing is awaited between the check and this line, so two calls cannot both pass the check.
  savingWikiTasks.add(saving);
  try {
    // The await matters: without it, the finally block would run at once and release the task
    // while its save is still going on.
    return await saveOutputToWiki(task, name, text);
  } finally {
    // Released after a failure too, or the task could not be saved to the wiki again until the app
    // is reloaded.
    savingWikiTasks.delete(saving);
  }
}

/**
 * Errors from the requests and the refusal of a second save both end in the catch below, so the
 * caller gets no rejection.
 */
async function sendToTask(target: 'comment' | 'wiki', task: TaskDetail, name: string, text: string): Promise<void> {
  try {
    if (target === 'comment') {
      await addOutputComment(task, name, text);
      toast.success(`Added to ${taskKeyOf(task)} as a comment.`);
    } else {
      const page = await wikiSaveOnce(task, name, text);
      toast.success(`${page.created ? 'Created' : 'Updated'} the wiki page "${page.title}".`, {
        action: { label: 'Open', onClick: () => openWikiPageTab(page, task.source) },
      });
    }
  } catch (e) {
    // The general sentence appears when the error yields an empty one.
    toast.error(sentenceOf(e) || 'Could not save the output to the task.');
  }
}

/** Shows the result in a toast, and never fails. `name` is the pane's name. */
export async function shareOutput(
  target: ShareTarget,
  output: TerminalOutput | undefined,
  name: string,
  task: TaskDetail | undefined,
): Promise<void> {
  // readTerminal returns undefined for a blank terminal, which is told before the target matters.
  if (!output) return void toast.info('There is no output to send yet.');
  if (target === 'chat') return sendToChat(name, output.text);
  if (task) await sendToTask(target, task, name, output.text);
}
