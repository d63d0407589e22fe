import { push, request } from './channel.js';

/** The connection to v4 production. */
export interface LiveStatus {
  origin: string;
  signedIn: boolean;
  user: { name: string; email: string } | null;
  /** Why v4 does not answer, although it is connected. */
  trouble?: string;
}

export const live = {
  liveStatus: request('live:status').as<() => LiveStatus>(),
  /** True when connected; false when the user closed the window or it was open already. */
  liveSignIn: request('live:sign-in').as<() => boolean>(),
  liveSignOut: request('live:sign-out').as<() => void>(),
  onLiveSignedOut: push('live:signed-out').of<void>(),
};
