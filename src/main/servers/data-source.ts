// Sends each request to the right one of the two servers, and manages the connection to v4 production.
import { SOURCE_V4, type ApiRequest, type ApiResult, type Source } from '../../contract/data.js';
import type { LiveStatus } from '../../contract/live.js';
import { isRecord, recordOf } from '../../contract/values.js';
import type { CookieStore, CookieStores } from '../../platform/platform.js';
import { remembered } from '../../system/remembered.js';
import type { ApiRequestFunction, FilePart } from './api-bridge.js';
import { PROFILE_PATH, type ConnectionOwner } from './connection-owner.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION } from './cookie-stores.js';
import type { Settings } from '../settings.js';

const V4_NOT_CONNECTED = 'v4 production is not connected. Connect it in Settings.';
export const V4_IS_DESKTOP = 'This app is signed in to v4 production itself, so its v4 projects are already listed.';
/** The error until the signed-in user is known: the connection to v4 may belong to somebody else. */
export const V4_WAITS = 'v4 production is not used until the desktop server has said who signed in.';

/** These paths exist only on the desktop server, even for projects on the other one. */
const DESKTOP_ONLY_PREFIXES = ['/agent-board/', '/desktop-auth/', '/scrum/api/todos'];
const V4_RESTORE_RETRY_MS = 60_000;

/** A server from which files are loaded. Whether v4 is connected is not checked, since the server refuses by itself. */
export interface FileServer {
  origin: string;
  cookieStore: CookieStore;
  /** Call it when the server answers with its login page. */
  onSignedOut: () => void;
}

export interface V4Connection {
  /** The user has connected v4 production, and has not disconnected it. It may not answer at the moment. */
  connected: boolean;
  /** Why v4 does not answer. */
  trouble?: string;
  /** The session on v4 has ended. */
  signedOut?: true;
  /** The user who is signed in on v4. */
  user?: LiveStatus['user'];
}

export interface DataSource {
  dataRequest(localOrigin: string, request: ApiRequest & { file?: FilePart }, onLocalSignedOut: () => void): Promise<ApiResult>;
  fileServer(localOrigin: string, source: Source, onLocalSignedOut: () => void): Promise<FileServer>;
  /** Without the desktop server's origin, this always asks v4. */
  liveStatus(localOrigin?: string): Promise<LiveStatus>;
  v4Connection(localOrigin: string): Promise<V4Connection>;
  signOutLive(): Promise<void>;
  /** Sets the one listener, which is called whenever a request finds that the v4 session has ended. */
  onLiveSignedOut(listener: () => void): void;
  desktopIsV4(localOrigin?: string): boolean;
}

export function createDataSource(options: {
  apiRequest: ApiRequestFunction;
  cookieStores: Pick<CookieStores, 'get'>;
  settings: Settings;
  liveServer: string;
  owner: Pick<ConnectionOwner, 'hear' | 'confirm' | 'forThisSignIn'>;
  now?: () => number;
}): DataSource {
  const { apiRequest, cookieStores, settings, liveServer, owner, now = Date.now } = options;
  let signedOut = () => {};
  let disconnections = 0;

  const desktopIsV4 = (localOrigin?: string) => localOrigin === liveServer;

  const isConnected = () => settings.get('v4Connected') === true;
  /**
   * Whether v4 has a session in this app. With neither a session nor the setting `v4Connected`, the user has not connected v4.
   * Then it must not be called: some companies do not want that.
   */
  const hasSession = async () => (await cookieStores.get(LIVE_SESSION_PARTITION).cookies(liveServer)).length > 0;
  /** Whether there is a connection that may belong to another user. */
  const isWaiting = async () => (isConnected() || (await hasSession())) && !(await owner.confirm());

  /** Asks v4 who is signed in there, if the user has connected it. */
  async function askV4(localOrigin?: string): Promise<V4Connection> {
    if (desktopIsV4(localOrigin)) return { connected: false };
    if (await isWaiting()) return { connected: true, trouble: V4_WAITS };
    const wasConnected = isConnected();
    if (!wasConnected && !(await hasSession())) return { connected: false };
    const before = disconnections;
    const answer = await apiRequest(liveServer, { path: PROFILE_PATH }, () => {}, { partition: LIVE_SESSION_PARTITION });
    const { ok, status, error, signedOut } = answer;
    const profile = ok && recordOf(answer.data)['data'];
    if (!isRecord(profile)) {
      if (ok || !wasConnected) return { connected: wasConnected };
      return { connected: true, trouble: error ?? `Quorvel request failed (${status})`, ...(signedOut && { signedOut }) };
    }
    if (!wasConnected && before === disconnections) settings.set({ v4Connected: true });
    const names = [profile['name'] ?? profile['firstName'], profile['last_name'] ?? profile['lastName']];
    return { connected: true, user: { name: names.filter(Boolean).join(' '), email: String(profile['email'] ?? '') } };
  }

  /** A session from an earlier version, which did not have the setting yet, is adopted at the first call. */
  async function restore(): Promise<boolean> {
    await askV4().catch(() => {});
    return isConnected();
  }
  const restored = remembered(V4_RESTORE_RETRY_MS, restore, now);
  const v4Connected = async () => isConnected() || restored();

  return {
    desktopIsV4,
    v4Connection: async localOrigin => ((await v4Connected()) ? askV4(localOrigin) : { connected: false }),
    async liveStatus(localOrigin) {
      const { user = null, trouble, signedOut } = await askV4(localOrigin);
      return { origin: liveServer, signedIn: user !== null, user, ...(trouble && !signedOut && { trouble }) };
    },
    async dataRequest(localOrigin, { source, ...call }, onLocalSignedOut) {
      if (source !== SOURCE_V4 || DESKTOP_ONLY_PREFIXES.some(prefix => String(call.path).startsWith(prefix))) {
        const onSignedOut = owner.forThisSignIn(onLocalSignedOut);
        const request = () => apiRequest(localOrigin, call, onSignedOut, { partition: SESSION_PARTITION });
        return call.path === PROFILE_PATH ? owner.hear(request) : request();
      }
      if (desktopIsV4(localOrigin)) return { ok: false, status: 0, error: V4_IS_DESKTOP, unsent: 'not-connected' };
      if (await isWaiting()) return { ok: false, status: 0, error: V4_WAITS, unsent: true };
      if (!(await v4Connected())) return { ok: false, status: 0, error: V4_NOT_CONNECTED, unsent: 'not-connected' };
      return apiRequest(liveServer, call, () => signedOut(), { partition: LIVE_SESSION_PARTITION });
    },
    async fileServer(localOrigin, source, onLocalSignedOut) {
      if (source !== SOURCE_V4)
        return {
          origin: localOrigin,
          cookieStore: cookieStores.get(SESSION_PARTITION),
          onSignedOut: owner.forThisSignIn(onLocalSignedOut),
        };
      if (await isWaiting()) throw new Error(V4_WAITS);
      return { origin: liveServer, cookieStore: cookieStores.get(LIVE_SESSION_PARTITION), onSignedOut: () => signedOut() };
    },
    async signOutLive() {
      settings.set({ v4Connected: false });
      restored.forget();
      disconnections++;
      await cookieStores.get(LIVE_SESSION_PARTITION).clear();
    },
    onLiveSignedOut(listener) {
      signedOut = listener;
    },
  };
}
