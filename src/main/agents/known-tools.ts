// The shells and workspace tools that the app knows, and how each is started. The agents are in the contract.
import { win32 } from 'node:path';
import type { WorkspaceTool } from '../../contract/tools.js';

export interface KnownShell {
  id: string;
  name: string;
  /** Commands or absolute paths. The first one that exists is used. */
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

export interface KnownWorkspace extends Pick<WorkspaceTool, 'id' | 'name' | 'vendor' | 'mode'> {
  /** Commands, or the folders in which the app installs itself. */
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
