import { flag, request, text } from './channel.js';

export const repoSync = {
  repos: request('reposync:repos').as<() => unknown>(),
  overview: request('reposync:overview', text, flag).as<(projectKey: string, fetch?: boolean) => unknown>(),
};
