// The shells, agents and workspace tools that the app knows, and how each is started.
import { win32 } from 'node:path';
import type { WorkspaceTool } from '../../contract/tools.js';

export interface KnownShell {
  id: string;
  name: string;
  /** Commands or absolute paths; the first that is found counts. */
  candidates: string[];
  args: string[];
}

export function knownShells(env: NodeJS.ProcessEnv): KnownShell[] {
  if (process.platform === 'win32')
    return [
      { id: 'powershell', name: 'PowerShell', candidates: ['pwsh.exe', 'powershell.exe'], args: ['-NoLogo'] },
      { id: 'cmd', name: 'Command Prompt', candidates: ['cmd.exe'], args: [] },
      {
        id: 'git-bash',
        name: 'Git Bash',
        candidates: ['C:\\Program Files\\Git\\bin\\bash.exe', 'bash.exe'],
        args: ['--login', '-i'],
      },
      { id: 'wsl', name: 'WSL', candidates: ['wsl.exe'], args: [] },
    ];
  return [
    { id: 'shell', name: 'Terminal', candidates: [env['SHELL'] || '/bin/zsh', '/bin/bash'], args: ['-l'] },
    { id: 'bash', name: 'Bash', candidates: ['/bin/bash'], args: ['-l'] },
    { id: 'zsh', name: 'Zsh', candidates: ['/bin/zsh'], args: ['-l'] },
  ];
}

export interface KnownAgent {
  id: string;
  name: string;
  vendor: string;
  bin: string;
  /** How it takes a first prompt. Without this it starts bare. */
  promptArg?: 'positional' | 'flag';
  promptFlag?: string;
  /** Whose way of wiring in the bridge it understands. */
  mcp?: 'claude' | 'codex' | 'opencode';
  /** Whose way of reopening a session it understands. */
  resume?: 'claude' | 'codex';
  modelArg?: string;
  modelInConfig?: true;
  /** For running without asking. */
  autoArgs?: string[];
  /** For an agent that is started with a prompt. */
  taskArgs?: string[];
  /** Added when the repository has task rules, which then stand in for the project's own settings. */
  rulesArgs?: string[];
}

const OPEN_SOURCE = 'Open source';

export const AGENTS: readonly KnownAgent[] = [
  {
    id: 'claude',
    name: 'Claude Code',
    vendor: 'Anthropic',
    bin: 'claude',
    promptArg: 'positional',
    mcp: 'claude',
    resume: 'claude',
    modelArg: '--model',
    autoArgs: ['--allowedTools', 'Bash,mcp__quorvel', '--permission-mode', 'acceptEdits'],
    taskArgs: ['--disallowedTools=Agent,Task'],
    rulesArgs: ['--setting-sources', 'user'],
  },
  {
    id: 'codex',
    name: 'Codex',
    vendor: 'OpenAI',
    bin: 'codex',
    promptArg: 'positional',
    mcp: 'codex',
    resume: 'codex',
    modelArg: '--model',
    autoArgs: ['--dangerously-bypass-approvals-and-sandbox'],
  },
  {
    id: 'opencode',
    name: 'OpenCode',
    vendor: OPEN_SOURCE,
    bin: 'opencode',
    promptArg: 'flag',
    promptFlag: '--prompt',
    mcp: 'opencode',
    modelInConfig: true,
    autoArgs: ['--auto'],
  },
  { id: 'cursor', name: 'Cursor Agent', vendor: 'Cursor', bin: 'cursor-agent', promptArg: 'positional', modelArg: '--model' },
  { id: 'gemini', name: 'Gemini CLI', vendor: 'Google', bin: 'gemini', modelArg: '--model' },
  { id: 'copilot', name: 'GitHub Copilot CLI', vendor: 'GitHub', bin: 'copilot' },
  { id: 'qwen', name: 'Qwen Code', vendor: OPEN_SOURCE, bin: 'qwen' },
  { id: 'aider', name: 'Aider', vendor: OPEN_SOURCE, bin: 'aider' },
  { id: 'goose', name: 'Goose', vendor: OPEN_SOURCE, bin: 'goose' },
  { id: 'amp', name: 'Amp', vendor: 'Sourcegraph', bin: 'amp' },
  { id: 'droid', name: 'Droid', vendor: 'Factory', bin: 'droid' },
  { id: 'crush', name: 'Crush', vendor: 'Charm', bin: 'crush' },
];

export interface KnownWorkspace extends Pick<WorkspaceTool, 'id' | 'name' | 'vendor' | 'mode'> {
  /** A command, or the places where the app installs itself. */
  candidates: string[];
  args?: string[];
}

export function knownWorkspaces(env: NodeJS.ProcessEnv): KnownWorkspace[] {
  const local = process.platform === 'win32' && env['LOCALAPPDATA'];
  const app = { vendor: 'Agent workspace app', mode: 'external' } as const;
  const t3code = local ? win32.join(local, 'Programs/t3code/T3 Code (Alpha).exe') : '/Applications/T3 Code (Alpha).app';
  const solo = local ? win32.join(local, 'Solo/Solo.exe') : '/Applications/Solo.app';
  return [
    { id: 'herdr', name: 'herdr', vendor: 'Terminal workspace', mode: 'terminal', candidates: ['herdr'] },
    { id: 'orca', name: 'Orca', ...app, candidates: ['orca'], args: ['open'] },
    { id: 't3code', name: 'T3 Code', ...app, candidates: [t3code] },
    { id: 'solo', name: 'Solo', ...app, candidates: [solo] },
  ];
}
