// Sends requests for a project server's records, with the user's session. Files are downloaded by task-files.ts.
import { randomBytes } from 'node:crypto';
import type { ApiRequest, ApiResult } from '../../contract/data.js';
import { AUTH_EXCHANGE_PATH } from '../../contract/signin.js';
import { searchText, tryDecode } from '../../contract/text.js';
import type { CookieStores } from '../../platform/platform.js';
import { SESSION_PARTITION } from './cookie-stores.js';
import { hasLoginPath } from './urls.js';

const CSRF_COOKIE = 'csrfToken';
const ALLOWED_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
/** The time limit of a request. It begins again with each piece of a file that is uploaded. */
const REQUEST_TIMEOUT_MS = 60_000;
const UPLOAD_PIECE_BYTES = 64 * 1024;
const MULTIPART_FIELD_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;

export interface FilePart {
  field: string;
  name: string;
  mime: string;
  data: Uint8Array;
}
/** A request from the page, without its source. Only the main process can add a file. */
type ServerCall = Omit<ApiRequest, 'source'> & { file?: FilePart };

/** The data with which the app redeems its one-time code. */
export interface SignInGrant {
  ok: true;
  code: string;
  verifier: string;
  serverOrigin: string;
}

interface Exchange {
  method: string;
  headers: Record<string, string>;
  /** Null for a GET. */
  body: Payload['body'] | null;
}

interface RawResponse {
  status: number;
  /** The target of a redirect; null for any other answer. */
  location: string | null;
  body: string;
}

export type ApiRequestFunction = (
  serverOrigin: string,
  call: ServerCall,
  onSignedOut: () => void,
  options?: { partition?: string },
) => Promise<ApiResult>;

/** The platform's errors contain the real reason as their cause. */
export function reasonOf(e: unknown): string {
  const { cause, message, code } = Object(e) as { cause?: unknown; message?: string; code?: string };
  return cause ? reasonOf(cause) : message || code || String(e);
}

/** The message for every error that has kept the server's answer from arriving. */
export const unreachableText = (e: unknown): string => `Can't reach the server (${reasonOf(e)}).`;

/** The answer does not come from the server itself, but from a gateway, for example. */
export const NOT_JSON = 'The server did not return JSON.';

/** Errors that occur before there is a connection, and so before anything was sent. */
const NO_CONNECTION = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH', 'UND_ERR_CONNECT_TIMEOUT'];

function neverLeft(e: unknown): boolean {
  const { cause, code } = Object(e) as { cause?: unknown; code?: string };
  return NO_CONNECTION.includes(code ?? '') || (cause !== undefined && neverLeft(cause));
}

/** The parameters in which users and agents search for words. */
const SEARCHES = ['q', 'search'];

function addressOf(call: ServerCall, serverOrigin: string): URL {
  const url = new URL(call.path, serverOrigin);
  for (const [name, asked] of Object.entries(call.query ?? {})) {
    const value = SEARCHES.includes(name) && typeof asked === 'string' ? searchText(asked) : asked;
    if (Array.isArray(value)) for (const item of value) url.searchParams.append(`${name}[]`, String(item));
    else if (value !== undefined && value !== null && value !== '') url.searchParams.set(name, String(value));
  }
  return url;
}

interface Payload {
  type: string;
  body: string | Uint8Array<ArrayBuffer>;
}

function multipart({ field, name, mime, data }: FilePart): Payload {
  if (!MULTIPART_FIELD_PATTERN.test(field)) throw new Error('Invalid upload field name.');
  const boundary = `----QuorvelDesktop${randomBytes(12).toString('hex')}`;
  const head = [
    `--${boundary}`,
    `Content-Disposition: form-data; name="${field}"; filename="${name.replace(/["\r\n\\]/g, '_')}"`,
    `Content-Type: ${mime.replace(/["\r\n]/g, '')}`,
    '',
    '',
  ].join('\r\n');
  return {
    type: `multipart/form-data; boundary=${boundary}`,
    body: Buffer.concat([Buffer.from(head), data, Buffer.from(`\r\n--${boundary}--\r\n`)]),
  };
}

/** The server requests each piece when it is ready for it, so each one shows that the upload is making progress. */
function uploadOf(bytes: Uint8Array<ArrayBuffer>, moved: () => void): ReadableStream<Uint8Array> {
  let sent = 0;
  return new ReadableStream(
    {
      pull(stream) {
        moved();
        stream.enqueue(bytes.subarray(sent, sent + UPLOAD_PIECE_BYTES));
        sent += UPLOAD_PIECE_BYTES;
        if (sent >= bytes.length) stream.close();
      },
    },
    { highWaterMark: 0 },
  );
}

function payloadOf({ file, body }: ServerCall): Payload | null {
  if (file) return multipart(file);
  return body === undefined ? null : { type: 'application/json', body: JSON.stringify(body) };
}

export function createApiBridge(cookieStores: Pick<CookieStores, 'get'>, timeout = REQUEST_TIMEOUT_MS) {
  /** Sends one request. Redirects are returned, not followed, but their cookies are stored. */
  async function rawRequest(url: string, partition: string, { method, headers, body }: Exchange): Promise<RawResponse> {
    const stop = new AbortController();
    const timer = setTimeout(() => stop.abort(new Error('The server took too long to respond.')), timeout);
    // Without a length, a stream would be sent in chunks, which some servers refuse.
    const sent =
      body instanceof Uint8Array
        ? {
            body: uploadOf(body, () => timer.refresh()),
            duplex: 'half' as const,
            headers: { ...headers, 'Content-Length': String(body.length) },
          }
        : { body, headers };
    try {
      const request = { method, ...sent, redirect: 'manual' as const, signal: stop.signal };
      const response = await cookieStores.get(partition).fetch(url, request);
      const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
      if (location !== null) void response.body?.cancel().catch(() => {});
      return { status: response.status, location, body: location === null ? await response.text() : '' };
    } finally {
      clearTimeout(timer);
    }
  }

  const apiRequest: ApiRequestFunction = async (serverOrigin, call, onSignedOut, { partition = SESSION_PARTITION } = {}) => {
    const method = String(call.method || 'GET').toUpperCase();
    const path = String(call.path);
    const inside =
      /^\/(?!\/)/.test(path) && URL.canParse(path, serverOrigin) && new URL(path, serverOrigin).origin === serverOrigin;
    if (!ALLOWED_METHODS.includes(method) || !inside) return { ok: false, status: 400, error: 'Invalid request.' };

    const headers: Record<string, string> = { Accept: 'application/json', 'X-Requested-With': 'XMLHttpRequest' };
    const payload = method === 'GET' ? null : payloadOf(call);
    if (payload) headers['Content-Type'] = payload.type;
    if (method !== 'GET') {
      const token = (await cookieStores.get(partition).cookies(serverOrigin)).find(c => c.name === CSRF_COOKIE);
      if (token) headers['X-CSRF-Token'] = tryDecode(token.value);
    }

    let answer: RawResponse;
    try {
      answer = await rawRequest(addressOf({ ...call, path }, serverOrigin).href, partition, {
        method,
        headers,
        body: payload?.body ?? null,
      });
    } catch (e) {
      return { ok: false, status: 0, error: unreachableText(e), ...(neverLeft(e) && { unsent: true }) };
    }
    const { status, location } = answer;
    if (location !== null) {
      if (!hasLoginPath(location, serverOrigin)) return { ok: false, status, error: `Unexpected redirect to ${location}` };
      onSignedOut();
      return { ok: false, status: 401, signedOut: true, error: 'Signed out.' };
    }
    try {
      const data: unknown = answer.body === '' ? null : JSON.parse(answer.body);
      return { ok: status >= 200 && status < 300, status, data };
    } catch {
      return { ok: false, status, error: NOT_JSON };
    }
  };

  /** Returns true if the server has accepted the code and set the session. The verifier is never part of an address. */
  async function exchangeCode({ code, verifier, serverOrigin }: Omit<SignInGrant, 'ok'>): Promise<boolean> {
    try {
      const { status, location } = await rawRequest(new URL(AUTH_EXCHANGE_PATH, serverOrigin).href, SESSION_PARTITION, {
        method: 'POST',
        headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
        body: new URLSearchParams({ code, code_verifier: verifier }).toString(),
      });
      if (location !== null && !hasLoginPath(location, serverOrigin)) return true;
      throw new Error(`The answer has the status ${status}.`);
    } catch (e) {
      console.warn('[auth] code exchange failed', reasonOf(e));
      return false;
    }
  }

  return { apiRequest, exchangeCode };
}
