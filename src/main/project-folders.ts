// Which code folder on this machine belongs to a project.
import { existsSync, mkdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Handlers } from '../contract/channels.js';
import { listOf, recordOf, textOf } from '../contract/values.js';
import type { AppWindow, Dialogs } from '../platform/platform.js';
import { isFolder } from '../system/is-folder.js';
import { AGENT_FILES_DIR } from './git/marker.js';
import { repositoriesBelow, repositoryProblem, topFolder } from './git/repository.js';
import { withOwnId } from './git/task/naming.js';
import type { Settings } from './settings.js';

const SETTING = 'projectFolders';
/** The setting with the linked folders that have contained a repository. */
const REPOSITORIES_SETTING = 'repositoryFolders';
/** The setting with the uniq ids of tasks, by the names of their working folders and workspace sessions. */
const TASK_NAMES_SETTING = 'taskNames';
const TASK_FOLDERS_DIR = 'agent-tasks';
const TASK_FOLDER_MAX = 60;

export interface FolderResolution {
  /** Null if no usable folder is linked. */
  folder: string | null;
  /** Why a linked folder cannot be used now. */
  missing?: string;
  /** The linked folder, if the app has just replaced it by the one repository that is in it. */
  detectedFrom?: string;
  /** The main checkouts in a linked folder that is not a repository itself. */
  candidates?: string[];
}

/** The disk may not be connected, so this differs from a project without a folder. */
const missingFolder = (folder: string): string =>
  `The project's code folder ${folder} is ${isFolder(folder) ? 'empty, though it held a repository' : 'not there'}. Connect its disk, or link another folder in the Git section of a task.`;

export type ProjectFolders = ReturnType<typeof createProjectFolders>;

export function createProjectFolders(options: {
  settings: Settings;
  dialogs: Pick<Dialogs, 'openFolder'>;
  getWindow: () => AppWindow | null;
  dataDir: string;
}) {
  const { settings } = options;

  function projectFolders(): Record<string, string> {
    const stored = Object.entries(recordOf(settings.get(SETTING)));
    return Object.fromEntries(stored.filter((link): link is [string, string] => textOf(link[1]) !== ''));
  }
  const repositoryFolders = () => listOf(settings.get(REPOSITORIES_SETTING)).map(textOf);

  /** If the user links a folder that has been emptied, its earlier repository no longer matters. */
  function link(projectKey: string, folder: string): void {
    settings.set({
      [SETTING]: { ...projectFolders(), [projectKey]: folder },
      [REPOSITORIES_SETTING]: repositoryFolders().filter(other => other !== folder),
    });
  }

  /** The folder that the user has linked to a project. It may no longer exist. */
  function linkedFolder(projectKey: string): string | undefined {
    const links = projectFolders();
    return Object.hasOwn(links, projectKey) ? links[projectKey] : undefined;
  }

  function projectFolder(projectKey: string): string | null {
    const folder = linkedFolder(projectKey);
    return folder && existsSync(folder) ? folder : null;
  }

  /** While a disk is not connected, its mount folder still exists and is empty, but for what an agent's start has left there. */
  async function hasLostRepository(folder: string): Promise<boolean> {
    const names = await readdir(folder).catch(() => null);
    return repositoryFolders().includes(folder) && names?.every(name => name === AGENT_FILES_DIR) === true;
  }

  async function resolveProjectFolder(projectKey: string): Promise<FolderResolution> {
    const folder = linkedFolder(projectKey);
    if (folder === undefined) return { folder: null };
    if (!isFolder(folder) || (await hasLostRepository(folder))) return { folder: null, missing: missingFolder(folder) };
    if (await topFolder(folder)) {
      const known = repositoryFolders();
      if (!known.includes(folder)) settings.set({ [REPOSITORIES_SETTING]: [...known, folder] });
      return { folder };
    }
    // A repository that git cannot read now must not be replaced by one that is inside it, such as a submodule.
    if (await repositoryProblem(folder)) return { folder };
    const candidates = (await repositoriesBelow(folder)).map(found => found.root);
    const [only] = candidates;
    if (only === undefined || candidates.length > 1) return { folder, candidates };
    if (projectFolder(projectKey) === folder) link(projectKey, only); // the user may have linked another folder meanwhile
    return { folder: only, detectedFrom: folder };
  }

  /** A name belongs to the first task that asks for it. Numbers also exist in other projects, and keys on the other server. */
  function taskName(name: string, taskUniqId: string): string {
    const owners = recordOf(settings.get(TASK_NAMES_SETTING));
    const owner = Object.hasOwn(owners, name) ? owners[name] : undefined;
    if (owner === undefined) settings.set({ [TASK_NAMES_SETTING]: { ...owners, [name]: taskUniqId } });
    return owner === undefined || owner === taskUniqId ? name : withOwnId(name, taskUniqId);
  }

  return {
    projectFolders,
    projectFolder,
    resolveProjectFolder,
    removeProjectFolder(projectKey: string): void {
      const { [projectKey]: _, ...rest } = projectFolders();
      settings.set({ [SETTING]: rest });
    },

    async chooseProjectFolder(projectKey: string): Promise<string | null> {
      const parent = options.getWindow();
      const folder = await options.dialogs.openFolder({
        title: projectKey ? 'Choose the code folder for this project' : 'Choose a working folder',
        start: projectFolder(projectKey) ?? homedir(),
        ...(parent && { parent }),
      });
      if (folder && projectKey) link(projectKey, folder);
      return folder || null;
    },

    async useProjectRepository(projectKey: string, folder: string): Promise<string> {
      if (!projectKey || !(await topFolder(folder))) throw new Error('That folder is not a git repository.');
      link(projectKey, folder);
      return folder;
    },

    /** The folder for agents on a task whose project has none. It keeps them out of the home folder. */
    taskFolder(taskKey: string, taskUniqId: string): string {
      const name = taskKey.replace(/[^A-Za-z0-9_-]/g, '-').replace(/^-+|-+$/g, '');
      const folder = join(options.dataDir, TASK_FOLDERS_DIR, taskName(name.slice(0, TASK_FOLDER_MAX) || 'task', taskUniqId));
      mkdirSync(folder, { recursive: true });
      return folder;
    },

    taskName,
  };
}

export const folderHandlers = (folders: ProjectFolders): Handlers<'folder' | 'agents:task-folder' | 'agents:task-session'> => ({
  async 'folder:get'(projectKey) {
    const { folder, missing } = await folders.resolveProjectFolder(projectKey);
    if (missing) throw new Error(missing);
    return folder;
  },
  'folder:choose': folders.chooseProjectFolder,
  'folder:use': folders.useProjectRepository,
  'folder:list': folders.projectFolders,
  'folder:remove': folders.removeProjectFolder,
  'agents:task-folder': folders.taskFolder,
  'agents:task-session': folders.taskName,
});
