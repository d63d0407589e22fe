import { request, text } from './channel.js';

export const folders = {
  projectFolder: request('folder:get', text).as<(projectKey: string) => unknown>(),
  chooseProjectFolder: request('folder:choose', text).as<(projectKey: string) => unknown>(),
  useProjectFolder: request('folder:use', text, text).as<(projectKey: string, folder: string) => unknown>(),
  projectFolders: request('folder:list').as<() => unknown>(),
  removeProjectFolder: request('folder:remove', text).as<(projectKey: string) => unknown>(),
};
