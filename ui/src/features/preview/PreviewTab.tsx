/*
 * Turns the stored parameters of a preview tab into one of three views. `mode` decides between
 * wiki page and file, and anything else becomes a dev server. For files, `origin` selects a loader
 * that reads either from a task's repository or from a task's attachments, and `FilePreviewBody`
 * gets it as a `loadKey` and a `load` function. The dev server also gets the task and project for
 * picked elements, and writes its new address back to the tab's parameters.
 */
import type { TaskIdentity } from '#contract/task.js';
import { recordOf } from '#contract/values.js';
import { sourceOf } from '../../api/source.js';
import { View } from '../../kit/view.js';
import type { PreviewTask } from '../../shared/tabs/open-preview.js';
import type { Tab, TabParams } from '../../stores/tabs.js';
import { sourceOfProject, useWorkbench } from '../../stores/workbench.js';
import { DevServerPreview } from './DevServerPreview.js';
import { FilePreviewBody, type FilePreviewBodyProps } from './FilePreviewBody.js';
import type { IssueProject } from './picked-element-actions.js';
import { PreviewWikiPage } from './PreviewWikiPage.js';

type PreviewTabParams = TabParams<'preview'>;
type FileLoader = Omit<FilePreviewBodyProps, 'name'>;

function previewTaskOf({
  taskId,
  taskKey,
  projectId = 0,
  projectKey = '',
  taskSource,
}: PreviewTabParams): PreviewTask | undefined {
  if (!taskId) return undefined;
  // An empty or missing key falls back to the number, so task 7 is shown as `#7`. A missing
  // project becomes 0 and an empty key.
  return { taskId, taskKey: taskKey || `#${taskId}`, projectId, projectKey, taskSource: sourceOf({ source: taskSource }) };
}

/** The tab's project, which may not be the current one. */
function useIssueProject({ projectId, projectKey, taskSource, source }: PreviewTabParams): IssueProject | undefined {
  const projectSource = useWorkbench(sourceOfProject(projectKey));
  // The task's own source wins, then the tab's, then the one the workbench has for the project
  // key.
  const server = taskSource ?? source ?? projectSource;
  // Undefined without a source, or when the project has neither a number other than 0 nor a key.
  // The toolbar then offers no new task.
  return server && (projectId || projectKey) ? { projectId, projectKey, source: server } : undefined;
}

/**
 * The default empty string is not valid JSON, so a missing task takes the same path as a damaged
 * one and gives undefined. Of the parsed fields, only `taskUniqId` is checked.
 */
function parseTaskIdentity(json = ''): TaskIdentity | undefined {
  try {
    const task: unknown = JSON.parse(json);
    return typeof recordOf(task)['taskUniqId'] === 'string' ? (task as TaskIdentity) : undefined;
  } catch {
    return undefined;
  }
}

function repoFile({ projectKey = '', path = '', diffMode, task }: PreviewTabParams): FileLoader {
  const mode = diffMode === 'branch' ? 'branch' : 'working';
  return {
    loadKey: [projectKey, path, mode].join(':'),
    async load() {
      // Parsed on load, not while rendering, so a lost task rejects the load instead of breaking
      // the tab.
      const identity = parseTaskIdentity(task);
      if (!identity) throw new Error('This preview lost its task. Open it again from the task.');
      return window.qv.taskGit.file(projectKey, identity, path, mode);
    },
  };
}

function attachment(params: PreviewTabParams): FileLoader {
  // The source is part of the key, so the same path on two servers counts as two files.
  const [source, filePath] = [sourceOf(params), params.filePath ?? ''];
  return { loadKey: `${source}:${filePath}`, load: () => window.qv.previewTaskFile(filePath, source) };
}

/** Shows a wiki page, a file or, in all other modes, a dev server. */
export function PreviewTab({ tab: { id, title, params = {} } }: { tab: Tab<'preview'> }) {
  // The hooks run before the first return, since React needs them in the same order when `mode`
  // changes.
  const updateTabParams = useWorkbench(state => state.updateTabParams);
  const project = useIssueProject(params);
  const name = params.name || title;
  if (params.mode === 'wiki') return <PreviewWikiPage docId={Number(params.docId)} name={name} source={sourceOf(params)} />;
  if (params.mode === 'file')
    return (
      <View>
        <FilePreviewBody name={name} {...(params.origin === 'repo' ? repoFile(params) : attachment(params))} />
      </View>
    );
  return (
    <DevServerPreview
      key={params.agentRequest} // the next agent gets a new component, without anything from the last one
      tabId={id}
      agentRequestId={params.agentRequest}
      url={params.url ?? ''}
      projectKey={params.projectKey}
      task={previewTaskOf(params)}
      project={project}
      onNavigate={url => updateTabParams(id, { url })}
    />
  );
}
