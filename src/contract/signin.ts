import { push, request, text, type PageSide } from './channel.js';

/** The path that redeems the one-time code of a sign-in. A page that failed to load from here is not loaded again. */
export const AUTH_EXCHANGE_PATH = '/desktop-auth/exchange';

/** What the sign-in page shows. */
export interface SignInViewState {
  serverOrigin: string;
  defaultServerOrigin: string;
  /** A browser sign-in waits for its link. */
  pending: boolean;
  error: string | null;
  notice: string | null;
  /** Open the server field for editing. */
  focusServer: boolean;
  version: string;
}

/** The object of the sign-in page. */
export const qvSignIn = {
  getState: request('signin:get-state').as<() => SignInViewState>(),
  start: request('signin:start', text).as<(server: string) => SignInViewState>(),
  cancel: request('signin:cancel').as<() => SignInViewState>(),
  embedded: request('signin:embedded', text).as<(server: string) => void>(),
  onState: push('signin:state').of<SignInViewState>(),
};

export type QvSignIn = PageSide<typeof qvSignIn>;
