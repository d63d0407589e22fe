import { request, text } from './channel.js';

/** The code folders on this machine that projects are linked to. A project's key is its uniq id on its server. */
export const folders = {
  /** Null when the project has none. Fails when it has one that is not there. */
  projectFolder: request('folder:get', text).as<(projectKey: string) => string | null>(),
  /** Without a key the user picks a folder for once. Null when they cancel. */
  chooseProjectFolder: request('folder:choose', text).as<(projectKey: string) => string | null>(),
  /** For the repositories that were found in a linked folder; any other folder is refused. */
  useProjectFolder: request('folder:use', text, text).as<(projectKey: string, folder: string) => string>(),
  /** Folders that are gone are listed too. */
  projectFolders: request('folder:list').as<() => Record<string, string>>(),
  removeProjectFolder: request('folder:remove', text).as<(projectKey: string) => void>(),
};
