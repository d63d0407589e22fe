import { push, request } from './channel.js';

export interface UpdateState {
  status: 'idle' | 'downloading' | 'ready' | 'error';
  /** The version that is being downloaded or is ready; null until there is one. */
  version: string | null;
  percent: number;
  /** Release notes as plain text. */
  notes: string;
  /** Why the download failed. */
  error: string | null;
  /** The user has looked for updates in the menu, so a card that was closed opens again. */
  reveal?: boolean;
}

export interface UpdateCheck {
  /** "dev": this build cannot update itself. */
  result: 'dev' | 'updating' | 'current' | 'error';
  /** The version that is being downloaded, else the installed one. */
  version: string;
  error?: string;
}

/** Work that a restart would stop. */
export interface RunningCounts {
  /** Turns in the Home chat that have not ended. */
  chats: number;
  /** Terminals with a running process. */
  terminals: number;
  /** Commits, pushes and uploads that have not ended. */
  unfinished: number;
}

export const update = {
  state: request('update:state').as<() => UpdateState>(),
  install: request('update:install').as<() => void>(),
  check: request('update:check').as<() => UpdateCheck>(),
  running: request('update:running').as<() => RunningCounts>(),
  onState: push('update:state').of<UpdateState>(),
};
