// A GitHub that only this computer can reach, for the real gh and the real git.
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { recordOf } from '../../src/contract/values.js';
import { createOperations, type Variables } from './operations.js';
import { Repository } from './repository.js';

export interface GitHub {
  /** With these variables, gh and git use the stand-in as github.com. */
  env: Record<string, string>;
  /** The names of the operations that were asked for, in order. */
  calls: string[];
  /** Operations that fail, each with its message: `failures.set('PullRequestList', 'Down.')`. */
  failures: Map<string, string>;
  /** "owner/name" */
  addRepository(name: string): Promise<Repository>;
  /** It starts signed in. */
  setSignedIn(signedIn: boolean): Promise<void>;
  close(): Promise<void>;
}

const LOGIN = 'ann-lee';
const TOKEN = 'stand-in';
const HEADERS = { 'content-type': 'application/json; charset=utf-8', 'x-oauth-scopes': 'repo, read:org' };
const HOSTS = `github.com:\n  user: ${LOGIN}\n  oauth_token: ${TOKEN}\n  git_protocol: ssh\n`;

/** Keeps everything in the folder, whose path must be short enough for a socket: 90 characters. */
export async function startGitHub(folder: string): Promise<GitHub> {
  const [config, socket, root] = [join(folder, 'gh'), join(folder, 'socket'), join(folder, 'repositories')];
  const repositories = new Map<string, Repository>();
  const operate = createOperations(repositories, LOGIN);
  const calls: string[] = [];
  const failures = new Map<string, string>();

  async function answer(message: IncomingMessage): Promise<[status: number, body: unknown]> {
    const { url: path, headers } = message;
    if (headers.authorization !== `token ${TOKEN}`) return [401, { message: 'Bad credentials' }];
    if (path === '/') return [200, {}];
    if (path !== '/graphql') return [404, { message: 'Not Found' }];
    const body = recordOf(await json(message));
    const name = /\b(?:query|mutation) (\w+)/.exec(String(body['query']))?.[1] ?? '';
    calls.push(name);
    try {
      if (failures.has(name)) throw new Error(failures.get(name));
      return [200, { data: await operate(name, body['variables'] as Variables) }];
    } catch (e) {
      return [200, { errors: [{ message: (e as Error).message }] }];
    }
  }

  const setSignedIn = (signedIn: boolean) => writeFile(join(config, 'hosts.yml'), signedIn ? HOSTS : '');
  await mkdir(config, { recursive: true });
  await writeFile(join(config, 'config.yml'), `version: "1"\nhttp_unix_socket: ${JSON.stringify(socket)}\n`);
  await setSignedIn(true);

  const server = createServer((message, response) => {
    answer(message).then(
      ([status, body]) => response.writeHead(status, HEADERS).end(JSON.stringify(body)),
      () => response.destroy(), // the request was interrupted
    );
  });
  await rm(socket, { force: true });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(socket, resolve));

  return {
    env: {
      GH_CONFIG_DIR: config,
      GH_HOST: '',
      GH_TOKEN: '', // otherwise the user's own token would be used
      GITHUB_TOKEN: '',
      GH_NO_UPDATE_NOTIFIER: '1',
      // Used in place of ssh, with the host and a command as arguments. A rewritten address would show in `git remote get-url`.
      GIT_SSH_COMMAND: `sh -c 'cd "$STAND_IN_REPOSITORIES" && eval "git \${2#git-}"' ssh`,
      GIT_SSH_VARIANT: 'simple',
      STAND_IN_REPOSITORIES: root,
    },
    calls,
    failures,
    setSignedIn,
    async addRepository(name) {
      const repository = new Repository(name, join(root, `${name}.git`));
      await repository.create();
      repositories.set(name, repository);
      return repository;
    },
    async close() {
      const closed = new Promise(resolve => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}
