import { push, request } from './channel.js';

export interface UpdateState {
  status: 'idle' | 'downloading' | 'ready' | 'error';
  /** Being downloaded or ready; null until one is seen. */
  version: string | null;
  percent: number;
  /** Release notes as plain text. */
  notes: string;
  /** Why the download failed. */
  error: string | null;
  /** The user has asked for updates in the menu: a card that was closed shows itself again. */
  reveal?: boolean;
}

export interface UpdateCheck {
  /** "dev": this build cannot update itself. */
  result: 'dev' | 'updating' | 'current' | 'error';
  /** The one that is on its way, else the installed one. */
  version: string;
  error?: string;
}

/** Work that a restart would stop. */
export interface RunningCounts {
  /** Home chat turns that are still answering. */
  chats: number;
  /** Terminals with a running process. */
  terminals: number;
  /** Commits and pushes that have not ended. */
  commits: number;
}

export const update = {
  state: request('update:state').as<() => UpdateState>(),
  install: request('update:install').as<() => void>(),
  check: request('update:check').as<() => UpdateCheck>(),
  running: request('update:running').as<() => RunningCounts>(),
  onState: push('update:state').of<UpdateState>(),
};
