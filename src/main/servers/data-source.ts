// Which of the two servers answers a call, and the connection to v4 production.
import {
  SOURCE_V4,
  V4_IS_DESKTOP,
  V4_NOT_CONNECTED,
  V4_WAITS,
  type ApiRequest,
  type ApiResult,
  type Source,
} from '../../contract/data.js';
import type { LiveStatus } from '../../contract/live.js';
import type { Session, Sessions } from '../../platform/platform.js';
import { remembered } from '../../system/remembered.js';
import type { ApiRequestFunction, FilePart } from './api-bridge.js';
import { PROFILE_PATH, type ConnectionOwner } from './connection-owner.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION } from './cookie-stores.js';
import type { Settings } from '../settings.js';

/** These exist on the desktop server alone, whatever server the project is on. */
const DESKTOP_ONLY_PREFIXES = ['/agent-board/', '/desktop-auth/', '/scrum/api/todos'];
const V4_RESTORE_RETRY_MS = 60_000;

/** A server as files are fetched from it: there is no check that v4 is connected, the server refuses by itself. */
export interface FileServer {
  origin: string;
  session: Session;
  /** Call it when the server answers with its login page. */
  onSignedOut: () => void;
}

export interface V4Connection {
  /** The user has connected v4 production and not disconnected it, whether or not it answers. */
  connected: boolean;
  /** Why it does not answer. */
  trouble?: string;
  /** Its session has ended. */
  signedOut?: true;
}

export interface DataSource {
  dataRequest(localOrigin: string, request: ApiRequest & { file?: FilePart }, onLocalSignedOut: () => void): Promise<ApiResult>;
  fileServer(localOrigin: string, source: Source, onLocalSignedOut: () => void): Promise<FileServer>;
  /** Without the desktop server's origin the check always asks v4. */
  liveStatus(localOrigin?: string): Promise<LiveStatus>;
  v4Connection(localOrigin: string): Promise<V4Connection>;
  signOutLive(): Promise<void>;
  /** One listener, told each time a call finds that the v4 session has ended. */
  onLiveSignedOut(listener: () => void): void;
  desktopIsV4(localOrigin?: string): boolean;
}

export function createDataSource(options: {
  apiRequest: ApiRequestFunction;
  sessions: Pick<Sessions, 'get'>;
  settings: Settings;
  liveServer: string;
  owner: Pick<ConnectionOwner, 'hear' | 'isKnown' | 'forThisSignIn'>;
  now?: () => number;
}): DataSource {
  const { apiRequest, sessions, settings, liveServer, owner, now = Date.now } = options;
  let signedOut = () => {};
  let disconnections = 0;

  const desktopIsV4 = (localOrigin?: string) => localOrigin === liveServer;

  /** Without one and without the flag nobody has connected v4, and a company may not want it to be called at all. */
  const hasSession = async () => (await sessions.get(LIVE_SESSION_PARTITION).cookies(liveServer)).length > 0;
  /** There is a connection that may be another person's. */
  const isWaiting = async () => (settings.get('v4Connected') === true || (await hasSession())) && !(await owner.isKnown());
  const askProfile = () => apiRequest(liveServer, { path: PROFILE_PATH }, () => {}, { partition: LIVE_SESSION_PARTITION });
  const troubleOf = ({ ok, status, error }: ApiResult) => (ok ? {} : { trouble: error ?? `Quorvel request failed (${status})` });

  const liveStatus: DataSource['liveStatus'] = async localOrigin => {
    const nobody = { origin: liveServer, signedIn: false, user: null };
    if (desktopIsV4(localOrigin)) return nobody;
    if (await isWaiting()) return { ...nobody, trouble: V4_WAITS };
    const isConnected = settings.get('v4Connected') === true;
    if (!(isConnected || (await hasSession()))) return nobody;
    const before = disconnections;
    const answer = await askProfile();
    const profile = answer.ok && (Object(answer.data) as { data?: Record<string, unknown> }).data;
    if (!profile) return isConnected && !answer.signedOut ? { ...nobody, ...troubleOf(answer) } : nobody;
    if (settings.get('v4Connected') !== true && before === disconnections) settings.set({ v4Connected: true });
    const names = [profile['name'] ?? profile['firstName'], profile['last_name'] ?? profile['lastName']];
    const user = { name: names.filter(Boolean).join(' '), email: String(profile['email'] ?? '') };
    return { origin: liveServer, signedIn: true, user };
  };

  /** A session kept from an earlier version, before the flag existed, is adopted on the first call. */
  async function restore(): Promise<boolean> {
    try {
      await liveStatus();
      return settings.get('v4Connected') === true;
    } catch {
      return false;
    }
  }

  const restored = remembered(V4_RESTORE_RETRY_MS, restore, now);

  const v4Connected = async () => settings.get('v4Connected') === true || restored();

  return {
    liveStatus,
    desktopIsV4,
    async v4Connection(localOrigin) {
      if (desktopIsV4(localOrigin)) return { connected: false };
      if (await isWaiting()) return { connected: true, trouble: V4_WAITS };
      if (!(await v4Connected())) return { connected: false };
      const { ok, status, error, signedOut } = await askProfile();
      if (ok) return { connected: true };
      return { connected: true, trouble: error ?? `Quorvel request failed (${status})`, ...(signedOut && { signedOut }) };
    },
    async dataRequest(localOrigin, { source, ...call }, onLocalSignedOut) {
      if (source !== SOURCE_V4 || DESKTOP_ONLY_PREFIXES.some(prefix => String(call.path).startsWith(prefix))) {
        const onSignedOut = owner.forThisSignIn(onLocalSignedOut);
        const request = () => apiRequest(localOrigin, call, onSignedOut, { partition: SESSION_PARTITION });
        return call.path === PROFILE_PATH ? owner.hear(request) : request();
      }
      if (desktopIsV4(localOrigin)) return { ok: false, status: 0, error: V4_IS_DESKTOP, unsent: true };
      if (await isWaiting()) return { ok: false, status: 0, error: V4_WAITS, unsent: true };
      if (!(await v4Connected())) return { ok: false, status: 0, error: V4_NOT_CONNECTED, unsent: true };
      return apiRequest(liveServer, call, () => signedOut(), { partition: LIVE_SESSION_PARTITION });
    },
    async fileServer(localOrigin, source, onLocalSignedOut) {
      if (source !== SOURCE_V4)
        return {
          origin: localOrigin,
          session: sessions.get(SESSION_PARTITION),
          onSignedOut: owner.forThisSignIn(onLocalSignedOut),
        };
      if (await isWaiting()) throw new Error(V4_WAITS);
      return { origin: liveServer, session: sessions.get(LIVE_SESSION_PARTITION), onSignedOut: () => signedOut() };
    },
    async signOutLive() {
      settings.set({ v4Connected: false });
      restored.forget();
      disconnections++;
      await sessions.get(LIVE_SESSION_PARTITION).clear();
    },
    onLiveSignedOut(listener) {
      signedOut = listener;
    },
  };
}
