// Files a bug that an agent has found in the preview as a task, with what the preview knows about it.
import { sentenceOf } from '../../contract/channel.js';
import { isSource, sourceOf } from '../../contract/data.js';
import { escapeHtml } from '../../contract/escape-html.js';
import { BUG_TYPE_PATTERN } from '../../contract/task.js';
import type { BrowserController, BrowserToolContext } from './browser-controller.js';
import type { BugInput } from './browser-inputs.js';
import type { TaskType } from './records.js';

type BugPage = Awaited<ReturnType<BrowserController['bugContext']>>;

/** A task as the tools return it. */
interface FiledTask {
  /**
   * The fields are optional because a tool's result is only cast to this type, not checked.
   */
  id?: number;
  project_id?: number;
  source?: unknown;
}

/**
 * Builds the task's HTML. Text from the page and from the agent is escaped, since it may contain
 * markup. Facts that are empty or null add no list item, and empty parts are filtered out.
 */
function bugDescription(bug: BugInput, page: BugPage, withScreenshot: boolean): string {
  // An empty title stays an empty string, so the line then shows the URL alone.
  const title = page.title && ` (${page.title})`;
  const facts = [
    page.url && `Page: ${escapeHtml(page.url + title)}`,
    page.selector && `Last clicked element: <code>${escapeHtml(page.selector)}</code>`,
    page.viewport && `Viewport: ${escapeHtml(page.viewport)}`,
    bug.taskKey && `Found while working on ${escapeHtml(bug.taskKey)}`,
  ];
  return [
    bug.description && `<p>${escapeHtml(bug.description).replace(/\r?\n/g, '<br>')}</p>`,
    '<p>Reported by an agent from the dev-server preview.</p>',
    `<ul>${facts.map(fact => fact && `<li>${fact}</li>`).join('')}</ul>`,
    page.errors.length > 0 && `<p>Latest console errors:</p><pre>${escapeHtml(page.errors.join('\n'))}</pre>`,
    withScreenshot
      ? '<p>Screenshot: attached to this task.</p>'
      : '<p>Screenshot: not attached (the preview had nothing to capture).</p>',
  ]
    .filter(Boolean)
    .join('');
}

/** Returns the new task. It is kept even if the screenshot cannot be taken or attached. */
export async function reportBug(bug: BugInput, { browser, runTool, uploadFile }: BrowserToolContext) {
  // This comes before anything is created: if it fails, no task is filed.
  const page = await browser.bugContext();
  const shot = await browser.screenshot().catch(() => undefined);

  let { projectId, source } = bug;
  // A function, because source may change below: the task is looked up with the caller's source,
  // and the later calls use the task's own.
  const server = () => source && { source };
  if (bug.taskKey) {
    const task = (await runTool('get_task', { task_id: bug.taskKey, ...server() })) as FiledTask;
    // The task's project takes precedence over a project_id that was passed along with it.
    if (task.project_id) projectId = String(task.project_id);
    if (isSource(task.source)) source = task.source;
  }
  if (!projectId) throw new Error(`Could not find the project of ${bug.taskKey}. Pass project_id.`);

  // If the types cannot be listed, the bug is still filed, only without a type_id.
  const types = (await runTool('list_task_types', { project_id: projectId, ...server() }).catch(() => [])) as TaskType[];
  const type = types.find(t => BUG_TYPE_PATTERN.test(t.short_name ?? '') || BUG_TYPE_PATTERN.test(t.name));
  const task = (await runTool('create_task', {
    project_id: projectId,
    title: bug.title,
    description: bugDescription(bug, page, Boolean(shot)),
    ...(type && { type_id: Number(type.id) }),
    ...server(),
  })) as FiledTask;
  // Without an image or an id there is nothing to upload, or no task to attach it to.
  if (!shot || !task.id) return task;

  try {
    const name = `preview-bug-${task.id}.png`;
    await uploadFile({
      taskId: Number(task.id),
      source: sourceOf(task),
      name,
      mime: 'image/png',
      base64: shot.base64,
    });
    return task;
  } catch (e) {
    // The error is returned as a field. If it were thrown, the agent would take the whole report
    // as failed, although the task exists.
    return { ...task, screenshot_error: `The screenshot was not attached: ${sentenceOf(e)}` };
  }
}
