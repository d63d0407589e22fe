// Finds the GitHub repository to which a remote leads.
import type { RepositoryFacts } from '../../../contract/taskgit.js';
import { run } from '../../../system/run.js';

const GITHUB_URL = /(?<![a-z0-9-])github\.com(?::\d+)?[:/]([^/\s]+)\/([^/\s]+?)(?:\.git)?\/?$/i;
/** ssh.github.com also works where only the web's port is open. */
const GITHUB_HOST = /^(ssh\.)?github\.com$/i;
/** A host and a path of two parts, such as "git@github-work:acme/shop.git". */
const SSH_URL = /^(?:ssh:\/\/)?(?:[^/@:]+@)?(\w[\w.-]*)[:/]([^/\s]+\/[^/\s]+)$/;
const SSH_TIMEOUT_MS = 5000;

const knownHosts = new Map<string, Promise<string>>();

async function askSsh(name: string): Promise<string> {
  const { stdout } = await run('ssh', ['-G', name], { input: '', timeLimit: SSH_TIMEOUT_MS });
  return /^hostname (\S+)/m.exec(stdout)?.[1] ?? name;
}

/** Users with two accounts on GitHub often have a host name of their own for each in their ssh settings. */
function hostBehind(name: string): Promise<string> {
  const host = knownHosts.get(name) ?? askSsh(name);
  knownHosts.set(name, host);
  return host;
}

function repositoryIn(url: string): RepositoryFacts['github'] {
  const [, owner, repo] = GITHUB_URL.exec(url) ?? [];
  return owner && repo ? { owner, repo } : null;
}

export async function githubOf(remoteUrl: string): Promise<RepositoryFacts['github']> {
  const found = repositoryIn(remoteUrl);
  const [, name, path] = SSH_URL.exec(remoteUrl) ?? [];
  if (found || !name) return found;
  return GITHUB_HOST.test(await hostBehind(name)) ? repositoryIn(`github.com/${path}`) : null;
}
