// The token by which this device sends to the server. It is created through the user's sign-in, and is never stored unencrypted.
import { readFileSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { refusalOf } from '../../contract/answers.js';
import { parseRecord, recordOf, textOf } from '../../contract/values.js';
import type { Secrets } from '../../platform/platform.js';
import { writeWhole } from '../../system/write-file.js';
import type { ApiRequestFunction } from '../servers/api-bridge.js';
import { API_V1, DEVICE_TOKENS_PATH } from './constants.js';
import { warn } from './warn.js';

const REQUEST_TIMEOUT_MS = 60_000;

/** For the demo, which does not use the user's keyring: the token then lasts only as long as the app runs. */
export const NO_KEYRING: Secrets = { encrypt: async () => null, decrypt: async () => null };

/** Sends a request with the device token, but without cookies. With a body, it is a POST. Fails if there is no answer. */
export async function deviceRequest(serverOrigin: string, token: string, path: string, body?: unknown) {
  const response = await fetch(serverOrigin + API_V1 + path, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { Authorization: `Bearer ${token}`, ...(body !== undefined && { 'Content-Type': 'application/json' }) },
    body: body === undefined ? null : JSON.stringify(body),
    redirect: 'manual', // otherwise a login page would look like a success
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  return { ok: response.ok, status: response.status, json: parseRecord(await response.text()) };
}

export function clearToken(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch (e) {
    warn('could not delete the device token', e);
  }
}

/** The token for one run of the collector. Once `ended` is aborted, this run must not change the file any more. */
export function createDeviceToken({
  serverOrigin,
  file,
  secrets,
  apiRequest,
  confirmOwner,
  ended,
}: {
  serverOrigin: string;
  file: string;
  secrets: Secrets;
  apiRequest: ApiRequestFunction;
  confirmOwner: () => Promise<boolean>;
  ended: AbortSignal;
}) {
  let held: string | null = null;

  async function loadToken(): Promise<string | null> {
    try {
      const record = parseRecord(await secrets.decrypt(readFileSync(file)));
      return (record?.['serverOrigin'] === serverOrigin && textOf(record['token'])) || null;
    } catch {
      return null;
    }
  }

  /** Without a keyring nothing is stored. */
  async function saveToken(token: string): Promise<void> {
    const encrypted = await secrets.encrypt(JSON.stringify({ serverOrigin, token }));
    if (encrypted && !ended.aborted) writeWhole(file, encrypted);
  }

  async function mintToken(): Promise<string | null> {
    const body = { name: `${hostname()} (Quorvel Desktop)` };
    // An expired sign-in is ignored here: only requests that the user has caused should report it.
    const answer = await apiRequest(serverOrigin, { method: 'POST', path: DEVICE_TOKENS_PATH, body }, () => {});
    if (answer.status === 0) throw new Error(answer.error);
    const { success, data } = recordOf(answer.data);
    const token = answer.ok && success === true && textOf(recordOf(data)['token']);
    if (token) return token;
    const reason = refusalOf(answer.data) || answer.error || `The answer has the status ${answer.status}.`;
    warn('the server gives no device token', reason);
    return null;
  }

  async function findToken(): Promise<string | null> {
    if (!(await confirmOwner())) return null;
    const stored = await loadToken();
    if (stored && (await deviceRequest(serverOrigin, stored, '/me')).ok) return stored;
    const minted = ended.aborted ? null : await mintToken();
    if (minted) await saveToken(minted).catch(e => warn('could not store the device token', e));
    return minted;
  }

  return {
    /**
     * Null if the server gives no token, as when the user is not signed in, or while the owner of the stored one is unknown.
     * Fails if the server cannot be reached.
     */
    async ensureToken(): Promise<string | null> {
      return (held ??= await findToken());
    },
    /** Called when the server has refused the token. The next request creates a new one. */
    discard(): void {
      held = null;
      if (!ended.aborted) clearToken(file);
    },
  };
}
