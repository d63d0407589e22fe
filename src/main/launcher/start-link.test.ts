/*
 * Follows start links from their query to the command line that a terminal receives, with a test
 * server, local git repositories and scripted dialogs. `setUp` creates a home folder with fake
 * programs and returns `follow`, which handles one link to its end. What the user would read
 * collects in `shown` and `details`, and `opened` reads what the terminal got. The answers are
 * used up in order across all links of a test.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ann, server } from '../../../dev/server/test-server.js';
import { newFolder } from '../../../dev/test-folder.js';
import { localRepository } from '../../../dev/test-repository.js';
import { openSettings } from '../settings.js';
import type { Dialogs } from '../../platform/platform.js';
import { createAgents } from '../agents/agents.js';
import { createStartLinks, isLaunchLink } from './start-link.js';

const LOOKUP = { path: '/agent-board/api/v1/tasks/lookup' };

/** `answers` are the user's answers in order: a folder or null for a folder dialog, a label for a box with several buttons. */
async function setUp(answers: (string | null)[] = [], { running = true, hasToken = true } = {}) {
  const home = newFolder();
  const bin = join(home, 'bin');
  mkdirSync(bin);
  writeFileSync(join(home, '.profile'), `PATH='${bin}'\n`);
  const terminalLog = join(home, 'terminal.log');
  // The fake terminal is called with a flag, `bash`, `-lc` and the command line, so `$4` is that
  // line. It is only logged, and no agent runs.
  for (const program of ['claude', 'codex', 'x-terminal-emulator'])
    writeFileSync(join(bin, program), `#!/bin/sh\nprintf '%s\\n' "$4" > '${terminalLog}'\n`, { mode: 0o755 });

  const { token } = (await ann.post<{ token: string }>('/agent-board/api/device-tokens', { name: 'Test' })).data;
  const settings = openSettings(join(home, 'settings.json'));
  const shown: string[] = [];
  const details: string[] = [];
  const dialogs: Pick<Dialogs, 'message' | 'openFolder'> = {
    async message({ kind, message, detail, buttons }) {
      shown.push(kind === 'error' ? String(detail) : message);
      details.push(String(detail));
      // A box with one button uses up no answer. A label that is not among the buttons gives -1,
      // which is neither start nor cancel and so leads to the folder dialog.
      return buttons.length > 1 ? buttons.indexOf(answers.shift()!) : 0;
    },
    openFolder: async () => answers.shift() ?? null,
  };
  const env = { HOME: home, PATH: bin };
  const { handleLaunchLink } = createStartLinks({
    agents: createAgents({ settings, dialogs, getWindow: () => null, env, home }),
    collector: {
      status: () => ({ running, serverOrigin: server.url, claudeSettings: '/hooks.json' }),
      deviceToken: async () => (hasToken ? token : null),
    },
    settings,
    dialogs,
  });
  const follow = (query: string) => handleLaunchLink(`quorvel://agent/start?${query}`);
  // The terminal is a separate process that may write later, and the log can still hold the line
  // of an earlier start. So it is read again until it matches.
  return { follow, shown, details, settings, bin, opened: () => expect.poll(() => readFileSync(terminalLog, 'utf8')) };
}

test('start links are told from other links', () => {
  const links = ['quorvel://agent/start/?task=A', 'quorvel://agent/stop', 'quorvel://auth/start', 'agent'];
  expect(links.map(isLaunchLink)).toEqual([true, false, false, false]);
});

// The rows follow the order of the checks in `start`. Each one stops before the question, so no
// answers are needed. The last row fails because `setUp` installs no `opencode`.
test.each([
  ['task=a/b', {}, 'This link does not name a valid task.'],
  ['task=ALP-4', { running: false }, 'Sign in to Quorvel and turn on File > Track AI Agent Sessions, then try again.'],
  ['task=ALP-4', { hasToken: false }, 'Quorvel Desktop could not authorize this device. Sign in again and retry.'],
  ['task=ALP-999', {}, 'Task ALP-999 was not found, or you do not have access to it.'],
  ['task=ALP-4&cli=opencode', {}, 'OpenCode is not installed or not on PATH (looked for "opencode").'],
])('%s %j is refused', async (query, state, sentence) => {
  const { follow, shown } = await setUp([], state);
  await follow(query);
  expect(shown).toEqual([sentence]);
});

// The key in the last row would lead out of the worktrees folder if it became a folder name. Its
// leading dot and its slashes fail the key pattern.
test.each([
  [500, {}],
  [200, { success: false }],
  [200, { success: true, data: { task: { key: '../../ALP-4' }, project: {} } }],
])('the answer %d %j starts nothing', async (status, body) => {
  const { follow, shown } = await setUp();
  server.reply(LOOKUP, status, body);
  await follow('task=ALP-4');
  expect(shown).toEqual(['Could not load the task from Quorvel.']);
});

test('the user is asked for the repository once, and nothing is created before the user agrees', async () => {
  const repo = localRepository({ 'src/a.txt': 'a' });
  // The first folder is in no repository, so the dialog opens again and gets `src`. The question
  // then leads to a third dialog, where null cancels. The second link finds the remembered
  // repository and gets "Cancel". Each "Start" is for one of the two later links.
  const answers = [newFolder(), join(repo.folder, 'src'), 'Change repository...', null, 'Cancel', 'Start', 'Start'];
  const { follow, shown, settings, bin, opened } = await setUp(answers);
  await follow('task=ALP-4');
  await follow('task=ALP-4');
  expect(shown).toEqual([
    'That folder is not inside a git repository.',
    'Start Claude Code on ALP-4?',
    'Start Claude Code on ALP-4?',
  ]);
  expect(settings.get('agentRepos')).toEqual({ 'p-alpha': repo.folder });
  const worktree = `${repo.folder}-worktrees/ALP-4`;
  expect(existsSync(worktree)).toBe(false);

  // No entry has the key `gemini`, so Claude Code is used. The folder gets the server's spelling
  // `ALP-4`, not the link's `alp-4`.
  await follow('task=alp-4&cli=gemini');
  await opened().toContain(
    `cd '${worktree}' && PATH='${bin}':"$PATH" '${bin}/claude' '--settings' '/hooks.json' 'Work on Quorvel task ALP-4. If`,
  );
  const marker: unknown = JSON.parse(readFileSync(join(worktree, '.quorvel/session.json'), 'utf8'));
  expect(marker).toMatchObject({ task_ref: 'ALP-4', project_uniq_id: 'p-alpha', server: server.url });
  // The marker was just written into this worktree, yet git must not list it as a change.
  expect(repo.git('-C', worktree, 'status', '--porcelain')).toBe('');
  await follow('task=ALP-4&cli=codex');
  await opened().toContain(`cd '${worktree}' && PATH='${bin}':"$PATH" '${bin}/codex' 'Work on`);
});

test('every agent of a link gets its worktree, prompt and the branch that the question names', async () => {
  const repo = localRepository({ 'a.txt': 'a' });
  const { follow, details, opened } = await setUp([repo.folder, 'Start', 'Start', 'Start', 'Start']);
  // Only titles are reduced to ASCII, so `Ä-1` keeps its letter. The last row finds the branch
  // made for the second one and therefore still ends in `-login`.
  for (const [key, title] of [
    ['3D-12', 'Login'],
    ['X-7', 'Login'],
    ['Ä-1', 'Login'],
    ['X-7', 'A later title'],
  ] as const) {
    const task = { key, title, uniq_id: `t-${key}` };
    server.reply(LOOKUP, 200, { success: true, data: { task, project: { uniq_id: 'p-alpha' } } });
    await follow('task=t-1');
    await opened().toContain(`'Work on Quorvel task ${key}. If`);
    expect(repo.git('-C', `${repo.folder}-worktrees/${key}`, 'branch', '--show-current')).toBe(`qv/${key}-login`);
    expect(details.at(-1)).toBe(`${title}\n\nRepository: ${repo.folder}\nBranch: qv/${key}-login`);
  }
});

test("git's failure is shown", async () => {
  const repo = localRepository({ '.gitattributes': '*.key filter=crypt\n', 'a.key': 'a' });
  repo.git('config', 'filter.crypt.required', 'true');
  // A smudge filter runs at checkout. As this one is required, its failure makes git fail instead
  // of writing the file unfiltered.
  repo.git('config', 'filter.crypt.smudge', 'no-such-program');
  const { follow, shown } = await setUp([repo.folder, 'Start']);
  await follow('task=ALP-4');
  expect(shown.at(-1)).toMatch(/^Could not prepare the worktree: .*smudge filter crypt failed$/);
});
