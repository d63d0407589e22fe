// Opens preview tabs of a dev server, a file or a wiki page. Each function opens a new tab and returns its id.
import type { TaskIdentity } from '#contract/task.js';
import type { Source } from '../../api/source.js';
import type { TabParams } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import { lastPreviewUrl } from './preview-address.js';

const open = (taskKey: string | undefined, name: string, params: TabParams<'preview'>): string =>
  useWorkbench.getState().openTab({ kind: 'preview', title: taskKey ? `${taskKey} ${name}` : name, params });

/** The task for which a dev server is previewed. */
export interface PreviewTask {
  taskId: number;
  taskKey: string;
  projectId: number;
  projectKey: string;
  taskSource: Source;
}

/** Opens the dev server of the task, or else of the current project. */
export function openWebPreview(task?: PreviewTask): string {
  const { project } = useWorkbench.getState();
  const about = task ?? { projectKey: project?.uniqId, source: project?.source };
  return open(task?.taskKey, 'Preview', { mode: 'web', url: lastPreviewUrl(about.projectKey), ...about });
}

/** `path` is the attachment's path on its server. */
export const openAttachmentPreview = (file: { path: string; name: string; source: Source; taskKey?: string }): string =>
  open(file.taskKey, file.name, {
    mode: 'file',
    origin: 'attachment',
    filePath: file.path,
    name: file.name,
    source: file.source,
  });

export function openRepoFilePreview(file: {
  path: string;
  projectKey: string;
  task: TaskIdentity;
  mode: 'working' | 'branch';
}): string {
  const { path, projectKey, task } = file;
  const name = path.slice(path.lastIndexOf('/') + 1) || path;
  return open(task.taskKey, name, {
    mode: 'file',
    origin: 'repo',
    name,
    path,
    projectKey,
    task: JSON.stringify(task),
    diffMode: file.mode,
  });
}

export const openWikiPreview = (page: { id: number; title: string; source: Source; taskKey?: string }): string =>
  open(page.taskKey, page.title, { mode: 'wiki', docId: page.id, name: page.title, source: page.source });
