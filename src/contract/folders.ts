import { request, text } from './channel.js';

/** The code folders on this machine that projects are linked to. A project's key is its uniq id on its server. */
export const folders = {
  /** Null when the project has none. Fails if its folder no longer exists. */
  projectFolder: request('folder:get', text).as<(projectKey: string) => string | null>(),
  /** Without a key, the user chooses a folder for one use only. Null when the user cancels. */
  chooseProjectFolder: request('folder:choose', text).as<(projectKey: string) => string | null>(),
  /** Links a repository that was found in a linked folder. Any other folder is refused. */
  useProjectFolder: request('folder:use', text, text).as<(projectKey: string, folder: string) => string>(),
  /** Includes folders that no longer exist. */
  projectFolders: request('folder:list').as<() => Record<string, string>>(),
  removeProjectFolder: request('folder:remove', text).as<(projectKey: string) => void>(),
};
