// Sends a picked element to the chat, to the preview's task, or into a new task.
import { BUG_TYPE_PATTERN } from '#contract/task.js';
import { cut } from '#contract/text.js';
import type { ViewElement } from '#contract/view.js';
import { screenshotFileName, uploadTaskAttachment } from '../../api/attachments.js';
import { fetchBacklog } from '../../api/backlog.js';
import { resolveProject } from '../../api/projects.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import { addHtmlComment, addTask, notifyTaskUpdated } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import type { PreviewTask } from '../../shared/tabs/open-preview.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { writeToChat } from '../../shared/tabs/write-to-chat.js';
import { describePickedElement, describePickedElementHtml, type PickedElement } from './picked-element.js';

const ISSUE_TITLE_MAX = 255;

export function sendToChat(element: PickedElement): void {
  const label = `<${element.tag}> from ${URL.parse(element.url)?.host ?? element.url}`;
  writeToChat({ source: 'preview', label, text: describePickedElement(element) });
}

async function capturePreview(view: ViewElement | null): Promise<Blob> {
  const picture = await view?.capture();
  // Covers a missing view, a missing picture and an empty one. The error reaches the user through
  // the warning in `attachPreviewScreenshot`.
  if (!picture?.size) throw new Error('the preview had nothing to capture');
  return picture;
}

/** Begins at once, since the preview may show another page when a slow server has saved the comment or the task. */
function takeScreenshot(view: ViewElement | null): Promise<Blob> {
  const picture = capturePreview(view);
  // Without a handler, a capture that fails during the server request would count as an unhandled
  // rejection. The returned promise still rejects for whoever awaits it.
  picture.catch(() => {}); // reported only once there is something to which it can be attached
  return picture;
}

/** Never fails, since the comment or the task exists already. */
async function attachPreviewScreenshot(picture: Promise<Blob>, taskId: number, source: Source): Promise<void> {
  try {
    // `await picture` is inside the `try`, so a failed capture ends in the same warning as a
    // failed upload.
    await uploadTaskAttachment({ taskId, source }, await picture, screenshotFileName('preview'));
  } catch (error) {
    toast.warning(`The screenshot was not attached: ${sentenceOf(error)}`);
  }
  // Also runs after a failed upload, because the task may have a new comment even without the
  // picture.
  notifyTaskUpdated(taskId, source);
}

export async function commentOnTask(element: PickedElement, view: ViewElement | null, task: PreviewTask): Promise<void> {
  const picture = takeScreenshot(view);
  // If this fails, the error goes to the caller, and nothing is uploaded or announced. The toolbar
  // then keeps the element.
  await addHtmlComment(task.taskId, describePickedElementHtml(element), task.taskSource);
  await attachPreviewScreenshot(picture, task.taskId, task.taskSource);
  toast.success(`Added to ${task.taskKey} as a comment`);
}

/** A project with its number or, if that is not known, its key. */
export interface IssueProject {
  projectId: number | undefined;
  projectKey: string | undefined;
  source: Source;
}

async function createUiIssueTask(element: PickedElement, { projectId, projectKey, source }: IssueProject) {
  // The number wins, and the key is looked up on the server only if the number is missing or 0.
  // With neither, the function throws before anything is created.
  const project_id = projectId || (projectKey && (await resolveProject(projectKey, source)).id);
  if (!project_id) throw new Error('Pick a project first.');
  // Only the `types` of the answer are used, so one row is enough. A failure gives null, since a
  // task without a type is better than no task.
  const backlog = await fetchBacklog({ project_id, group_by: 'none', page_size: 1 }, source).catch(() => null);
  // Takes the first type whose short name or name fits the pattern, as both are tested in one
  // string.
  const type = backlog?.types.find(({ short_name, name }) => BUG_TYPE_PATTERN.test(`${short_name} ${name}`));
  const body = {
    project_id,
    title: cut(`UI issue: <${element.tag}> on ${URL.parse(element.url)?.pathname ?? element.url}`, ISSUE_TITLE_MAX),
    description: describePickedElementHtml(element),
    ...(type && { type_id: type.id }),
  };
  return addTask(body, source);
}

export async function reportAsTask(element: PickedElement, view: ViewElement | null, project: IssueProject): Promise<void> {
  const { source } = project;
  // Must stay before the task is created, which can take up to three requests: project, backlog
  // and the task itself.
  const picture = takeScreenshot(view);
  const { id, case_no, title } = await createUiIssueTask(element, project);
  await attachPreviewScreenshot(picture, id, source);
  const onClick = () => void openTaskTab({ id, title }, source);
  toast.success(`Created #${case_no} ${title}`, { action: { label: 'Open', onClick } });
}
