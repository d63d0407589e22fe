// quorvel://agent/start?task=ABC-12&cli=codex starts an agent on a task in the user's own terminal. Any web page can open such a
// link. So the user is always asked first, and no part of the link itself gets into a path or a command line.
import type { TaskWorktree } from '../../contract/taskgit.js';
import { agentOf } from '../../contract/agent-tools.js';
import { recordOf, textOf } from '../../contract/values.js';
import type { Dialogs } from '../../platform/platform.js';
import type { Agents } from '../agents/agents.js';
import type { Collector } from '../collector/collector.js';
import { deviceRequest } from '../collector/device-token.js';
import { writeMarker } from '../git/marker.js';
import { repositoryProblem, topFolder } from '../git/repository.js';
import { reasonOf } from '../servers/api-bridge.js';
import { tryParse } from '../servers/urls.js';
import type { Settings } from '../settings.js';
import { ensureWorktree, findLinkBranch } from './link-worktree.js';
import { openTerminal } from './user-terminal.js';

const TASK_REF_PATTERN = /^[A-Za-z0-9-]{1,64}$/;
/** The server's key, such as "3D-12" or "#12", becomes the name of a folder. */
const SAFE_KEY_PATTERN = /^[^.\-/\\\p{Cc}][^/\\\p{Cc}]*$/u;
/** The setting with the repository that the user has chosen for each project, by the project's uniq id. */
const REPOS_KEY = 'agentRepos';

/** Links name an agent by its `key`. */
const DEFAULT_CLI = { key: 'claude_code', agent: agentOf('claude'), hooks: true, prompt: true };
const CLIS = [
  DEFAULT_CLI,
  { key: 'codex', agent: agentOf('codex'), hooks: false, prompt: true },
  { key: 'opencode', agent: agentOf('opencode'), hooks: false, prompt: false },
];

const START_BUTTON = 0;
const CANCEL_BUTTON = 2;

/** Stops the start, and shows its message to the user. */
class Refusal extends Error {}

const refuseWith = (lead: string) => (error: unknown) => Promise.reject(new Refusal(`${lead}: ${reasonOf(error)}`));

const startPrompt = (key: string) =>
  `Work on Quorvel task ${key}. If the Quorvel MCP server is connected, call get_task_context for ${key} first, ` +
  'publish your plan with publish_artifact, and keep report_agent_status up to date.';

export function isLaunchLink(link: string): boolean {
  const url = tryParse(link);
  return url?.host === 'agent' && url.pathname.replace(/\/+$/, '') === '/start';
}

type LinkedTask = Awaited<ReturnType<typeof lookUpTask>>;

/** The server returns only tasks that the user may see. */
async function lookUpTask(server: string, token: string, ref: string) {
  const { ok, status, json } = await deviceRequest(server, token, `/tasks/lookup?ref=${encodeURIComponent(ref)}`);
  if (status === 404) throw new Refusal(`Task ${ref} was not found, or you do not have access to it.`);
  const data = recordOf(json?.['data']);
  const task = recordOf(data['task']);
  const project = recordOf(data['project']);
  const key = textOf(task['key']);
  if (!ok || json?.['success'] !== true || !SAFE_KEY_PATTERN.test(key))
    throw new Refusal('Could not load the task from Quorvel.');
  return {
    key,
    title: textOf(task['title']),
    uniqId: textOf(task['uniq_id']),
    projectUniqId: textOf(project['uniq_id']),
    projectName: textOf(project['name']),
  };
}

/** By the worktree's marker, every session in that folder is linked to the task. */
async function prepareWorktree(root: string, task: LinkedTask, server: string): Promise<TaskWorktree> {
  const { key, uniqId, projectUniqId } = task;
  const worktree = await ensureWorktree(root, task);
  const ref = key.startsWith('#') ? uniqId : key; // a number alone does not identify a task outside its project
  await writeMarker(worktree.path, { task_ref: ref, task_uniq_id: uniqId, project_uniq_id: projectUniqId, server });
  return worktree;
}

export interface StartLinkOptions {
  agents: Pick<Agents, 'findAgent' | 'env'>;
  collector: Pick<Collector, 'status' | 'deviceToken'>;
  settings: Settings;
  dialogs: Pick<Dialogs, 'message' | 'openFolder'>;
}

export function createStartLinks({ agents, collector, settings, dialogs }: StartLinkOptions) {
  const rememberedRepos = () => recordOf(settings.get(REPOS_KEY));

  /** Null when the user cancels. */
  async function chooseRepo({ projectUniqId, projectName }: LinkedTask): Promise<string | null> {
    for (;;) {
      const folder = await dialogs.openFolder({ title: `Choose the git repository for ${projectName}` });
      if (!folder) return null;
      const root = await topFolder(folder);
      if (root) {
        settings.set({ [REPOS_KEY]: { ...rememberedRepos(), [projectUniqId]: root } });
        return root;
      }
      const message = (await repositoryProblem(folder)) ?? 'That folder is not inside a git repository.';
      await dialogs.message({ kind: 'warning', message, buttons: ['OK'] });
    }
  }

  /** Asks whether to start, and returns the repository in which to do so. Null when the user cancels. */
  async function confirmedRepo(task: LinkedTask, label: string): Promise<string | null> {
    const remembered = textOf(rememberedRepos()[task.projectUniqId]);
    let root = (await topFolder(remembered)) ?? (await chooseRepo(task));
    while (root) {
      // If git fails in this repository, the question tells why, as the user can choose another one there.
      const branch = await findLinkBranch(root, task).then(({ branchName }) => branchName, reasonOf);
      const pressed = await dialogs.message({
        kind: 'info',
        message: `Start ${label} on ${task.key}?`,
        detail: `${task.title}\n\nRepository: ${root}\nBranch: ${branch}`,
        buttons: ['Start', 'Change repository...', 'Cancel'],
        cancelId: CANCEL_BUTTON,
      });
      if (pressed === START_BUTTON) return root;
      root = pressed === CANCEL_BUTTON ? null : await chooseRepo(task);
    }
    return null;
  }

  async function start(query: URLSearchParams): Promise<void> {
    const ref = query.get('task') ?? '';
    const cli = CLIS.find(({ key }) => key === query.get('cli')) ?? DEFAULT_CLI;
    if (!TASK_REF_PATTERN.test(ref)) throw new Refusal('This link does not name a valid task.');
    const { running, serverOrigin } = collector.status();
    if (!running || !serverOrigin)
      throw new Refusal('Sign in to Quorvel and turn on File > Track AI Agent Sessions, then try again.');
    const token = await collector.deviceToken();
    if (!token) throw new Refusal('Quorvel Desktop could not authorize this device. Sign in again and retry.');
    const task = await lookUpTask(serverOrigin, token, ref);
    const { id, name, bin } = cli.agent;
    const { path: program } = await agents.findAgent(id);
    if (!program) throw new Refusal(`${name} is not installed or not on PATH (looked for "${bin}").`);

    const root = await confirmedRepo(task, name);
    if (!root) return;
    const { path } = await prepareWorktree(root, task, serverOrigin).catch(refuseWith('Could not prepare the worktree'));
    const { claudeSettings } = collector.status();
    const hooks = cli.hooks && claudeSettings ? ['--settings', claudeSettings] : [];
    const prompt = cli.prompt ? [startPrompt(task.key)] : [];
    await openTerminal(path, [program, ...hooks, ...prompt], agents.env).catch(refuseWith('Could not open a terminal'));
  }

  return {
    /** Resolves when the terminal is open, the user has cancelled, or a failure was shown or logged. */
    async handleLaunchLink(link: string): Promise<void> {
      try {
        await start(new URL(link).searchParams);
      } catch (e) {
        if (!(e instanceof Refusal)) return console.warn('[agent-launcher] launch failed', reasonOf(e));
        await dialogs.message({ kind: 'error', message: 'Could not start the agent', detail: e.message, buttons: ['OK'] });
      }
    },
  };
}
