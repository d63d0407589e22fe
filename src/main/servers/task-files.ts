// Transfers files between the servers and the user. The page does not have the servers' cookies, so all files go through here.
import { refusalOf } from '../../contract/answers.js';
import {
  PREVIEW_MAX_BYTES,
  TOO_LARGE_MESSAGE,
  attachmentProblem,
  BYTES_PER_MB,
  sourceOf,
  tooLargeToAttach,
  type ApiResult,
  type AttachmentLimits,
  type FilePreview,
  type Source,
  type TaskFilesAfterUpload,
  type TaskFileUpload,
} from '../../contract/data.js';
import { recordOf } from '../../contract/values.js';
import type { Served } from '../../platform/platform.js';
import { imageTypeOf } from '../../system/image-type.js';
import { remembered } from '../../system/remembered.js';
import { countedUntilDone } from '../../system/unfinished-work.js';
import { NOT_JSON, unreachableText } from './api-bridge.js';
import { USER_AGENT_TOKEN } from './cookie-stores.js';
import type { DataSource, FileServer } from './data-source.js';
import { hasLoginPath } from './urls.js';

const TASK_FILE_DOWNLOAD_PATTERN = /^\/scrum\/api\/tasks\/\d+\/files\/\d+\/download$/;
const WIKI_ATTACHMENT_PATTERN = /^\/wiki\/docs\/attachments\/file\/\d+$/;
const MAX_REDIRECTS = 20;

const ATTACHMENT_LIMITS_PATH = '/scrum/api/tasks/attachment-limits';
const ATTACHMENT_LIMITS_TTL_MS = 10 * 60_000;
const ATTACHMENT_FIELD = 'file';
const FILE_NAME_MAX_CHARS = 255;
const MIME_PATTERN = /^[a-z\d][a-z\d.+-]*\/[a-z\d][a-z\d.+-]*$/;
const DEFAULT_MIME = 'application/octet-stream';

const PHOTO_NAME_PATTERN = /^[A-Za-z0-9._-]{1,200}$/;
const PHOTO_SIZE_PX = '64';

const isFilePath = (path: string) => TASK_FILE_DOWNLOAD_PATTERN.test(path) || WIKI_ATTACHMENT_PATTERN.test(path);

interface Opened {
  response: Response;
  /** The address after all redirects. */
  address: string;
}

const drop = ({ body }: Response) => void body?.cancel().catch(() => {});

/** Follows redirects. `ask` is called with each address, and throws if the address is not allowed. */
async function follow(start: string, ask: (address: string) => Promise<Response>): Promise<Opened> {
  let address = start;
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const response = await ask(address);
    const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
    if (location === null) return { response, address };
    drop(response);
    address = new URL(location, address).href;
  }
  throw new Error('Too many redirects.');
}

/** Without this check, the login page after an expired session would be taken for the file. */
const open = ({ origin, cookieStore, onSignedOut }: FileServer, path: string): Promise<Opened> =>
  follow(origin + path, address => {
    if (!hasLoginPath(address)) return cookieStore.fetch(address, { redirect: 'manual' });
    onSignedOut();
    throw new Error('Signed out.');
  });

/** Sends no cookies. A redirect cannot lead to a local program that listens without encryption. */
const openOutside = (start: string): Promise<Opened> =>
  follow(start, address => {
    if (!address.startsWith('https://')) throw new Error('Pictures are only loaded from secure addresses.');
    return fetch(address, { redirect: 'manual', headers: { 'User-Agent': USER_AGENT_TOKEN } });
  });

type OpenFile = Opened & { body: ReadableStream<Uint8Array> };

/** Fails if the file does not exist. */
async function found(opened: Opened): Promise<OpenFile> {
  const { ok, status, body } = opened.response;
  if (ok && body) return { ...opened, body };
  drop(opened.response);
  throw new Error(`The file could not be loaded (${status}).`);
}

/** The server may redirect to a storage host, which never gets the session's cookies. */
function mayServe(address: string, origin: string): boolean {
  const end = new URL(address);
  return end.origin === origin || end.protocol === 'https:';
}

function refuse({ response }: Opened, reason: string): never {
  drop(response);
  throw new Error(reason);
}

async function contentOf(file: OpenFile): Promise<FilePreview> {
  const { response, body } = file;
  if (Number(response.headers.get('content-length')) > PREVIEW_MAX_BYTES) refuse(file, TOO_LARGE_MESSAGE);
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of body) {
    size += part.length;
    if (size > PREVIEW_MAX_BYTES) throw new Error(TOO_LARGE_MESSAGE); // this also ends the transfer
    parts.push(part);
  }
  const mime = (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase();
  return { mime, base64: Buffer.concat(parts).toString('base64'), size };
}

/** An error of a broken connection means nothing to the user, so its cause is used. Others are whole sentences already. */
function transferError(e: unknown): unknown {
  return e instanceof Error && e.cause ? new Error(unreachableText(e), { cause: e }) : e;
}

/** Why the server has refused a file. A gateway answers with a page of its own, of which only the status is useful. */
function uploadProblem({ status, data, error }: ApiResult): string {
  const isGateway = status >= 400 && error === NOT_JSON;
  return refusalOf(data) || (!isGateway && error) || `The upload failed (${status}).`;
}

function uploadName(name: unknown): string {
  const base = String(name ?? '')
    .split(/[/\\]/)
    .pop()!;
  // oxlint-disable-next-line no-control-regex
  const clean = base.replace(/[\u0000-\u001f\u007f]/g, '').trim();
  if (!clean || clean.length > FILE_NAME_MAX_CHARS)
    throw new Error(`The file name must be 1 to ${FILE_NAME_MAX_CHARS} characters.`);
  return clean;
}

export type TaskFiles = ReturnType<typeof createTaskFiles>;

export function createTaskFiles(options: {
  data: Pick<DataSource, 'dataRequest' | 'fileServer'>;
  serverOrigin: () => string;
  /** Called when the desktop server's session has ended. */
  onSignedOut: () => void;
  now?: () => number;
}) {
  const { data, serverOrigin, onSignedOut, now = Date.now } = options;
  const serverOf = (source: Source) => data.fileServer(serverOrigin(), source, onSignedOut);

  async function askLimits(origin: string, source: Source): Promise<AttachmentLimits> {
    const answer = await data.dataRequest(origin, { path: ATTACHMENT_LIMITS_PATH, source }, onSignedOut);
    const { blockedExtensions, maxFileSizeMb } = recordOf(answer.ok && recordOf(answer.data)['data']);
    if (!Array.isArray(blockedExtensions) || !(Number(maxFileSizeMb) > 0))
      throw new Error(answer.error || 'The server did not say which files it accepts.');
    return {
      blockedExtensions: blockedExtensions.map(extension => String(extension).toLowerCase()),
      maxFileSizeMb: Number(maxFileSizeMb),
    };
  }
  const knownLimits = remembered(ATTACHMENT_LIMITS_TTL_MS, askLimits, now);
  const attachmentLimits = (source: Source) => knownLimits(serverOrigin(), source);

  return {
    /** Counted as unfinished work, because the page asks for the limits when it starts an upload. */
    attachmentLimits: countedUntilDone(attachmentLimits),

    async downloadTaskFile(filePath: string, source: Source, name?: string): Promise<void> {
      if (!isFilePath(filePath)) throw new Error('This file cannot be downloaded from here.');
      try {
        const server = await serverOf(source);
        await server.cookieStore.save((await found(await open(server, filePath))).response, name);
      } catch (e) {
        throw transferError(e);
      }
    },

    async previewTaskFile(filePath: string, source: Source): Promise<FilePreview> {
      if (!isFilePath(filePath)) throw new Error('This file cannot be previewed from here.');
      try {
        const server = await serverOf(source);
        const file = await found(await open(server, filePath));
        if (!mayServe(file.address, server.origin))
          refuse(file, 'This file is served from an address that cannot be previewed. Download it instead.');
        return await contentOf(file);
      } catch (e) {
        throw transferError(e);
      }
    },

    /** Loads a picture from another site for a text of the server. */
    loadOutsidePicture: async (address: string): Promise<FilePreview> => contentOf(await found(await openOutside(address))),

    /** Checks the file, which is untrusted, before the upload. The server checks it again. */
    uploadTaskFile: countedUntilDone(async (input: TaskFileUpload): Promise<TaskFilesAfterUpload> => {
      const taskId = Number(input.taskId);
      if (!Number.isInteger(taskId) || taskId <= 0) throw new Error('Unknown task.');
      const source = sourceOf(input);
      const name = uploadName(input.name);
      const mime = String(input.mime ?? '').toLowerCase();
      const base64 = typeof input.base64 === 'string' ? input.base64 : '';

      const limits = await attachmentLimits(source);
      if (base64.length > Math.ceil((limits.maxFileSizeMb * BYTES_PER_MB) / 3) * 4) throw new Error(tooLargeToAttach(limits));
      const bytes = Buffer.from(base64, 'base64');
      const problem = attachmentProblem(limits, name, bytes.length);
      if (problem) throw new Error(problem);

      const file = { field: ATTACHMENT_FIELD, name, mime: MIME_PATTERN.test(mime) ? mime : DEFAULT_MIME, data: bytes };
      const path = `/scrum/api/tasks/${taskId}/attachments`;
      const answer = await data.dataRequest(serverOrigin(), { method: 'POST', path, source, file }, onSignedOut);
      const body = Object(answer.data) as { success?: unknown; data?: TaskFilesAfterUpload };
      if (!answer.ok || body.success === false) throw new Error(uploadProblem(answer));
      return body.data ?? { items: [], total: 0 };
    }),

    /**
     * Null for a missing photo. The photo gets an address of the workbench, where a script or a page from the server would count
     * as the app's own. So only pictures are returned.
     */
    async userPhoto(file: string, source: Source): Promise<Served | null> {
      if (!PHOTO_NAME_PATTERN.test(file)) return null;
      const size = { sizex: PHOTO_SIZE_PX, sizey: PHOTO_SIZE_PX };
      const query = new URLSearchParams({ type: 'photos', file, ...size, quality: '100' });
      const { response } = await open(await serverOf(source), `/users/image_thumb/?${query.toString()}`);
      if (!response.ok) return (drop(response), null);
      const body = new Uint8Array(await response.arrayBuffer());
      const type = imageTypeOf(body);
      return type && { type, body };
    },
  };
}
