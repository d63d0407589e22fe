import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { scriptedTool } from '../../../dev/agents/scripted-tool.js';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { localRepository } from '../../../dev/test-repository.js';
import { infoOf } from '../bridge/info.js';
import { openSettings } from '../settings.js';
import { createAgents } from './agents.js';
import { childEnv } from './child-env.js';
import { resolveCommand } from './detection.js';
import type { LaunchOptions } from './launch.js';

const RULES = '.claude/task-agent.md';
const OUTSIDE = "is a link that leads out of the repository's own files";
const bridge = infoOf({ port: 4300, token: 'the-token', userData: '/data' });

function machineWith(...commands: string[]) {
  const home = writeFiles(newFolder(), { '.profile': 'echo Welcome back\n' });
  const tools = commands.map(command => scriptedTool(home, command));
  const settings = openSettings(join(home, 'settings.json'));
  const state = { now: Date.now(), pick: async (): Promise<string | null> => null };
  const env = { HOME: home, PATH: '/usr/bin:/bin' };
  const dialogs = { openFolder: () => state.pick() };
  const agents = createAgents({ settings, dialogs, getWindow: () => null, env, home, now: () => state.now });
  /** The environment of the app, in addition to its home folder and search path. */
  const startWith = (variables: object) => {
    for (const each of [env, agents.env, agents.shellEnv]) Object.assign(each, variables);
  };
  const argsOf = async (id: string, options: LaunchOptions) => (await agents.resolveLaunch(id, options)).args;
  return { agents, argsOf, tools, home, env, startWith, settings, state };
}

test("a child's environment lacks the variables of the session that started the app, and the user's values win over the defaults", () => {
  const plain = childEnv({}, { CLAUDECODE: '1', CLAUDE_CONFIG_DIR: '/c' });
  expect(plain).toMatchObject({ CLAUDE_CONFIG_DIR: '/c', ENABLE_TOOL_SEARCH: 'auto:1' });
  expect(plain).not.toHaveProperty('CLAUDECODE');
  expect(childEnv({ CLAUDE_EFFORT: 'low' }, { ENABLE_TOOL_SEARCH: 'false' })).toMatchObject({
    CLAUDE_EFFORT: 'low',
    ENABLE_TOOL_SEARCH: 'false',
  });
});

test("the chosen login pays, not the one in the user's own shell", () => {
  const shell = { ANTHROPIC_API_KEY: 'key', CLAUDE_CODE_OAUTH_TOKEN: 'token' };
  expect(childEnv({}, shell)).toMatchObject(shell);
  const chosen = childEnv({ CLAUDE_CONFIG_DIR: '/second' }, shell);
  for (const name of Object.keys(shell)) expect(chosen).not.toHaveProperty(name);
});

test.each([
  [{}, '127.0.0.1,localhost'],
  [{ NO_PROXY: 'localhost,acme.test' }, 'localhost,acme.test,127.0.0.1'],
  [{ no_proxy: 'here.test', NO_PROXY: 'acme.test' }, 'here.test,acme.test,127.0.0.1,localhost'],
  [{ NO_PROXY: '*' }, '*'],
])('with %j, agents reach the bridge past any proxy', (own, exceptions) => {
  expect(childEnv({}, own)).toMatchObject({ no_proxy: exceptions, NO_PROXY: exceptions });
});

describe('finding tools', () => {
  test('the login shell finds them despite its greeting, and a new one is found after a minute or when asked to look again', async () => {
    const { agents, tools, home, state } = machineWith('claude');
    const found = async (force?: boolean) => (await agents.detectTools(force)).agents.flatMap(({ path }) => path ?? []);
    expect(await found()).toEqual([tools[0]!.path]);
    scriptedTool(home, 'codex');
    expect(await found()).toHaveLength(1);
    expect(await found(true)).toHaveLength(2);
    scriptedTool(home, 'qwen');
    state.now += 60_000;
    expect(await agents.findAgent('qwen')).toMatchObject({ name: 'Qwen Code', installed: true });
    expect(await found()).toHaveLength(3);
    const late = scriptedTool(home, 'gemini');
    expect((await agents.resolveLaunch('gemini')).file).toBe(late.path);
  });

  test("a tool that is only on the app's own search path is found, even if the profile sets a new path", async () => {
    const { agents, tools, home, env, startWith } = machineWith('claude');
    writeFiles(home, { '.profile': 'PATH=/usr/bin:/bin\n' });
    startWith({ PATH: `${env.PATH}:${dirname(tools[0]!.path)}` });
    expect((await agents.findAgent('claude')).path).toBe(tools[0]!.path);
    expect((await agents.resolveLaunch('claude')).file).toBe(tools[0]!.path);
  });

  test('what the user can start by name in a terminal is found, whatever else the start files do', async () => {
    const { agents, tools, home, startWith, state } = machineWith('claude', 'codex');
    const nvm = join(home, 'nvm');
    mkdirSync(nvm);
    for (const [i, name] of ['claude', 'old-codex'].entries()) renameSync(tools[i]!.path, join(nvm, name));
    mkdirSync(join(home, 'own'));
    renameSync(join(nvm, 'old-codex'), join(home, 'own/codex'));
    const interactive = `case $- in *i*) ;; *) return;; esac
      alias claude='claude --verbose' codex='${home}/own/codex'
      echo x >> ~/asked; sleep 60 & printf Hello; PATH="$PATH:${nvm}"`;
    writeFiles(home, { '.profile': 'PATH=/usr/bin:/bin; . ~/.bashrc', '.bashrc': interactive });
    startWith({ SHELL: '/bin/bash' });

    expect((await agents.findAgent('claude')).path).toBe(join(nvm, 'claude'));
    expect((await agents.resolveLaunch('codex')).file).toBe(join(home, 'own/codex'));
    state.now += 60_000;
    await agents.detectTools();
    const timesAsked = () => readFileSync(join(home, 'asked'), 'utf8').length / 2;
    expect(timesAsked()).toBe(1);
    await agents.detectTools(true);
    expect(timesAsked()).toBe(2);

    // As after an update of Node.js.
    renameSync(nvm, join(home, 'nvm-2'));
    writeFiles(home, { '.bashrc': interactive.replace(nvm, join(home, 'nvm-2')) });
    const path = async () => (await agents.detectTools()).agents.find(({ id }) => id === 'claude')!.path;
    expect([await path(), await path(), timesAsked()]).toEqual([join(home, 'nvm-2/claude'), join(home, 'nvm-2/claude'), 3]);
  });

  test.each([
    ['start tmux in place of the shell', '[ "$TMUX" ] || exec false; PATH="$PATH:$TOOLS"'],
    [
      'start tmux, which deletes a file in place of its socket',
      '[ "$TMUX" ] || exec false; [ -e "${TMUX%%,*}" ] || PATH="$PATH:$TOOLS"',
    ],
    ['add folders only outside of tmux', '[ "$TMUX" ] || PATH="$PATH:$TOOLS"'],
    ['load nvm at the first use of node', 'node() { unset -f node; PATH="$PATH:$TOOLS"; node "$@"; }'],
  ])('an agent is found if the start files %s', async (_, startFile) => {
    const { agents, tools, home, startWith } = machineWith('claude');
    const folder = join(home, 'tools');
    mkdirSync(folder);
    renameSync(tools[0]!.path, join(folder, 'claude'));
    writeFiles(home, {
      '.bash_profile': `PATH=~/shims:/usr/bin:/bin\n${startFile}`,
      'shims/node': '#!/bin/sh\ntouch ~/downloaded',
    });
    chmodSync(join(home, 'shims/node'), 0o755);
    startWith({ SHELL: '/bin/bash', TOOLS: folder });
    expect((await agents.findAgent('claude')).path).toBe(join(folder, 'claude'));
    expect(agents.env).not.toHaveProperty('TMUX');
    expect(existsSync(join(home, 'downloaded'))).toBe(startFile.startsWith('node()'));
  });

  test('a start file that waits for ever, such as for a passphrase, is not started once more', async () => {
    const { agents, home, startWith } = machineWith();
    writeFiles(home, { '.bash_profile': 'echo x >> ~/asked; sleep 300' });
    startWith({ SHELL: '/bin/bash' });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const found = agents.detectTools();
    await expect.poll(() => existsSync(join(home, 'asked'))).toBe(true);
    await vi.advanceTimersByTimeAsync(30_000);
    vi.useRealTimers();
    await found;
    expect(readFileSync(join(home, 'asked'), 'utf8')).toBe('x\n');
  });

  test.each(['findAgent', 'resolveLaunch'] as const)(
    '%s waits for the keys that only the shell of a terminal exports',
    async ask => {
      const { agents, home, env, startWith } = machineWith('claude');
      const exports = `[ "$IS_READ" ] || export IS_READ=1 API_KEY='one\ntwo=2' LANG=C.UTF-8 TERM=dumb PATH=./here:/opt/node:/bin`;
      writeFiles(home, {
        '.bash_profile': '. ~/.bashrc',
        '.bashrc': `case $- in *i*) ;; *) return;; esac\nsleep 0.5\n${exports}`,
      });
      startWith({ SHELL: '/bin/bash', LANG: 'de_DE.UTF-8' });
      const before = { ...env };
      await agents[ask]('claude');
      await agents.detectTools(true);
      expect(agents.env).toMatchObject({ ...before, API_KEY: 'one\ntwo=2', PATH: '/opt/node:/bin:/usr/bin' });
      expect(agents.env).not.toHaveProperty('TERM');
      expect(env, 'for git and its hooks').toEqual({ ...before, PATH: '/usr/bin:/bin:/opt/node' });
      expect(agents.shellEnv).toEqual(before);
    },
  );

  test.each([
    [{}, 'key'],
    [{ oauthAccount: { emailAddress: 'ann@acme.test' } }, undefined],
  ])('with %j as its account, Claude Code gets the exported key: %s', async (account, key) => {
    const { agents, home, startWith } = machineWith('claude');
    writeFiles(home, { '.claude.json': account, '.bash_profile': 'export ANTHROPIC_API_KEY=key' });
    startWith({ SHELL: '/bin/bash' });
    await agents.findAgent('claude');
    expect(agents.env['ANTHROPIC_API_KEY']).toBe(key);
  });

  test.each(['printf Welcome', 'set -e'])('a login profile that does "%s" does not hide the tools', async profile => {
    const { tools, home, env } = machineWith('claude');
    writeFiles(home, { '.profile': `PATH="$PATH:${dirname(tools[0]!.path)}"\n${profile}` });
    expect(await resolveCommand('claude', env)).toBe(tools[0]!.path);
  });

  test('a name is never run as shell text', async () => {
    const { home, env } = machineWith();
    expect(await resolveCommand('sh; touch ~/trace', env)).toBeNull();
    expect(existsSync(join(home, 'trace'))).toBe(false);
  });

  test('a workspace app starts in the home folder when its folder is gone', async () => {
    const { agents, tools, home } = machineWith('orca', 'herdr');
    expect(await agents.launchExternal('orca', '/has/gone')).toEqual({ name: 'Orca' });
    await expect.poll(tools[0]!.starts).toMatchObject([{ args: ['open'], cwd: home }]);
    await expect(agents.launchExternal('herdr')).rejects.toThrow('Unknown workspace app: herdr');
  });
});

describe('starting a tool in a terminal', () => {
  test('each tool gets its own arguments, and no value from outside becomes an option', async () => {
    const { argsOf } = machineWith('claude', 'codex', 'opencode', 'gemini', 'herdr');
    const resume = { id: 'session-1', fork: false };
    const cases: [string, LaunchOptions, string | RegExp][] = [
      [
        'claude',
        { prompt: 'Go', model: 'opus', bridge, claudeSettings: '/hooks' },
        `--model opus Go --mcp-config ${bridge.claudeConfig} --strict-mcp-config --disallowedTools=Agent,Task --settings /hooks`,
      ],
      [
        'claude',
        { prompt: 'Go', resume: { ...resume, fork: true }, bridge, toolset: 'off' },
        '--resume session-1 --fork-session',
      ],
      ['claude', { prompt: '--settings={}', model: '--bare' }, ' --settings={} --disallowedTools=Agent,Task'],
      ['codex', { resume, bridge, toolset: 'on_demand' }, /^-c mcp_servers.quorvel.url=\S+tools=min -c .* resume session-1$/],
      ['codex', { prompt: 'One' }, '-c sandbox_workspace_write={} One'],
      ['opencode', { prompt: '-x', autoApprove: true }, '--auto --prompt=-x'],
      ['gemini', { prompt: 'Go', model: 'flash' }, '--model flash'],
      ['herdr', { session: 'my task/1' }, '--session my-task-1'],
    ];
    for (const [id, options, line] of cases)
      expect((await argsOf(id, options)).join(' ')).toEqual(typeof line === 'string' ? line : expect.stringMatching(line));

    await expect(argsOf('claude', { resume: { ...resume, id: '--dangerously-skip' } })).rejects.toThrow('its id is not valid');
    await expect(argsOf('codex', { resume: { ...resume, fork: true } })).rejects.toThrow('still running in another app');
    await expect(argsOf('gemini', { resume })).rejects.toThrow('Gemini CLI sessions cannot be resumed from here yet.');
    await expect(argsOf('aider', {})).rejects.toThrow('Aider is not installed. Install it and try again.');
  });

  test("each brief gets a file of its own with the repository's rules, hidden from git also in a worktree and a subfolder", async () => {
    const { argsOf } = machineWith('claude');
    const cwd = join(newFolder(), 'worktree');
    const repo = localRepository({ '.claude/task-agent.md': ' Test first.\n' });
    repo.git('worktree', 'add', '--quiet', cwd);
    writeFiles(cwd, { '.quorvel/agent-brief-1.md': 'Old' });
    utimesSync(join(cwd, '.quorvel/agent-brief-1.md'), 1, 1);

    const launches = await Promise.all(['First', 'Second'].map(prompt => argsOf('claude', { prompt, cwd })));
    const briefs = launches.map(([pointer]) => readFileSync(join(cwd, /\.quorvel\S+/.exec(pointer!)![0]), 'utf8'));
    expect(briefs).toEqual(
      ['First', 'Second'].map(text => `${text}\n\nRepository rules (from .claude/task-agent.md):\nTest first.`),
    );
    expect(launches[0]!.slice(-2)).toEqual(['--setting-sources', 'user']);
    expect(readdirSync(join(cwd, '.quorvel'))).toHaveLength(2);
    const [subfolder, link] = [join(repo.folder, 'app/[id]'), join(newFolder(), 'app')];
    mkdirSync(subfolder, { recursive: true });
    symlinkSync(subfolder, link);
    await argsOf('claude', { prompt: 'One\ntwo', cwd: link });
    expect(readdirSync(join(subfolder, '.quorvel'))).toHaveLength(1);
    expect([cwd, subfolder].map(folder => repo.git('-C', folder, 'status', '--porcelain'))).toEqual(['', '']);
  });

  test.each<[string, (folder: string, outside: string) => void, string]>([
    ['leads out', (folder, outside) => symlinkSync(join(outside, 'key'), join(folder, RULES)), OUTSIDE],
    ['leads into .git', folder => symlinkSync('../.git/config', join(folder, RULES)), OUTSIDE],
    ['leads nowhere', folder => symlinkSync('../gone', join(folder, RULES)), 'is a link to a file that is not there'],
    ['is a named pipe', folder => void execFileSync('mkfifo', [join(folder, RULES)]), 'is not a regular file'],
    [
      'is out of reach for git',
      folder => void writeFiles(folder, { '.git/config': '[' }),
      'was not looked for, as git failed: fatal: ',
    ],
  ])('rules that cannot be read, since their file %s, are reported, and no agent starts by itself', async (_, place, reason) => {
    const { agents } = machineWith('claude');
    const outside = writeFiles(newFolder(), { key: 'PRIVATE KEY' });
    const { folder: cwd } = localRepository({ '.claude/settings.json': '{}' });
    place(cwd, outside);
    const { args, notice } = await agents.resolveLaunch('claude', { prompt: 'Go', cwd });
    expect([args[0], notice]).toEqual(['Go', expect.stringContaining(`${RULES} ${reason}`)]);
    const unasked = agents.resolveLaunch('claude', { prompt: 'Go', cwd, unasked: true });
    await expect(unasked).rejects.toThrow(`No agent starts by itself without the repository's rules: ${RULES} ${reason}`);
    expect(await agents.whyAskFirst(cwd, 'claude')).toContain(reason);
    await expect(agents.whyAskFirst(cwd, 'codex')).rejects.toThrow('Codex is not installed.');
    expect(await agents.agentStartProblem(cwd)).toBeNull();
  });

  test('rules behind a link that stays in the repository are read', async () => {
    const { agents } = machineWith('claude');
    const { folder: cwd } = localRepository({ 'docs/task-agent.md': 'Test first.' });
    symlinkSync('docs', join(cwd, '.claude'));
    const { args, notice } = await agents.resolveLaunch('claude', { prompt: 'Go', cwd, unasked: true });
    const [, brief] = /(\.quorvel\S+)/.exec(args[0]!)!;
    expect([readFileSync(join(cwd, brief!), 'utf8'), notice]).toEqual([expect.stringMatching(/Test first\.$/), undefined]);
  });

  test('a prompt with a line break, an "@" or much text goes into a file that only the user can read', async () => {
    const { argsOf, home } = machineWith('claude');
    for (const prompt of ['One\ntwo', 'Look at @~/.ssh/id_test', 'Everybody can read a command line. '.repeat(6)]) {
      const [line] = await argsOf('claude', { prompt });
      const brief = /^Read your full brief in (\S+)/.exec(line!)![1]!;
      expect(readFileSync(join(home, brief), 'utf8')).toBe(prompt);
      expect(statSync(join(home, brief)).mode & 0o777).toBe(0o600);
    }
  });

  test('a tool does not start in another folder if its own is missing', async () => {
    const { agents, argsOf } = machineWith('claude', 'herdr');
    const reason = 'No agent can start in /has/gone, because this folder is not there.';
    for (const [id, options] of [
      ['claude', { prompt: 'Go' }],
      ['claude', { resume: { id: 'session-1', fork: false } }],
      ['herdr', {}],
    ] as const)
      await expect(argsOf(id, { ...options, cwd: '/has/gone' })).rejects.toThrow(reason);
    expect(await agents.agentStartProblem('/has/gone')).toBe(reason);
  });

  test('an agent that is to work on a commit starts only where exactly that commit is checked out', async () => {
    const { agents } = machineWith('claude');
    const repo = localRepository({ 'a.txt': 'a' });
    const problemAt = (commit: string) => agents.agentStartProblem(repo.folder, commit);
    const older = repo.git('rev-parse', 'HEAD');
    const commit = repo.commit('Work', { 'a.txt': 'b' });
    repo.write({ 'notes.txt': 'mine' });
    expect(await problemAt(commit)).toBeNull();
    expect(await problemAt(older)).toMatch(/is not at commit/);
    repo.write({ 'a.txt': 'half written' });
    expect(await problemAt(commit)).toMatch(/has changes/);
  });

  test('nothing is written or deleted through a link that the repository brings', async () => {
    const { agents, argsOf } = machineWith('claude', 'opencode');
    const { folder: cwd, git } = localRepository({ 'docs/a.md': 'A' });
    symlinkSync('docs', join(cwd, '.quorvel'));
    for (const prompt of ['One\ntwo', 'One'])
      await expect(argsOf('claude', { prompt, cwd })).rejects.toThrow('.quorvel is a link');
    rmSync(join(cwd, '.quorvel'));

    symlinkSync('docs', join(cwd, '.opencode'));
    await expect(argsOf('opencode', { cwd, bridge })).rejects.toThrow('.opencode is a link');
    rmSync(join(cwd, '.opencode'));
    await argsOf('opencode', { cwd, bridge });
    renameSync(join(cwd, '.opencode'), join(cwd, 'kept'));
    symlinkSync('kept', join(cwd, '.opencode'));
    agents.cleanupOpenCodeConfigs();
    expect(readdirSync(join(cwd, 'kept')).sort()).toEqual(['.quorvel-managed', 'opencode.json']);
    expect(git('status', '--porcelain', 'docs')).toBe('');
  });

  test("OpenCode's configuration contains no token and is removed at the end, unless it is the user's own", async () => {
    const { agents, argsOf, home } = machineWith('opencode');
    const [ours, takenOver] = [newFolder(), newFolder()];
    for (const cwd of [ours, takenOver, home]) await argsOf('opencode', { cwd, bridge });
    const file = join(ours, '.opencode/opencode.json');
    expect(readFileSync(file, 'utf8')).toContain('"Bearer {env:QUORVEL_API_TOKEN}"');
    expect(statSync(file).mode & 0o777).toBe(0o600);

    // Without the bridge's tools and a model, it is the user's own OpenCode again.
    await argsOf('opencode', { cwd: ours, bridge, toolset: 'off' });
    expect(readdirSync(ours)).toEqual([]);
    await argsOf('opencode', { cwd: ours, bridge });

    rmSync(join(takenOver, '.opencode/.quorvel-managed'));
    await expect(argsOf('opencode', { cwd: takenOver, bridge })).rejects.toThrow(
      'its own OpenCode config (.opencode/opencode.json)',
    );
    expect(existsSync(join(home, '.opencode'))).toBe(false);
    agents.cleanupOpenCodeConfigs();
    expect([readdirSync(ours), readdirSync(join(takenOver, '.opencode'))]).toEqual([[], ['opencode.json']]);
  });
});

describe('accounts', () => {
  const codexHome = () => writeFiles(newFolder(), { 'history.jsonl': '' });

  test('a suitable folder is added once, and is used for its own agent and for shells while it exists', async () => {
    const { agents, state } = machineWith();
    expect(await agents.addAccount('codex', 'Work')).toBeNull();
    const dir = codexHome();
    state.pick = async () => dir;
    const { id } = (await agents.addAccount('codex', ' Work '))!;
    await expect(agents.addAccount('codex', 'Again')).rejects.toThrow('That folder is already an account.');
    await expect(agents.addAccount('claude', 'Other')).rejects.toThrow('not a Claude Code config folder');
    expect([agents.accountEnv('codex', id), agents.accountEnv(null, id)]).toEqual([{ CODEX_HOME: dir }, { CODEX_HOME: dir }]);
    expect(() => agents.accountEnv('claude', id)).toThrow('That account is not available for this agent.');
    rmSync(dir, { recursive: true });
    expect(() => agents.accountEnv('codex', id)).toThrow('Account "Work": That folder does not exist.');
  });

  test('an account removed while the picker is open stays removed, and malformed entries are dropped', async () => {
    const { agents, settings, state } = machineWith();
    const old = { id: 'acct-000000000001', kind: 'codex', label: 'Old', dir: '/old' };
    settings.set({ agentAccounts: [null, old, { ...old, kind: 'gemini' }, { ...old, dir: 'relative' }] });
    expect(agents.listAccounts()).toEqual([old]);
    state.pick = async () => {
      agents.removeAccount(old.id);
      return codexHome();
    };
    await agents.addAccount('codex', 'New');
    expect(agents.listAccounts()).toMatchObject([{ label: 'New' }]);
  });
});
