import { record, request, text, type Argument } from './channel.js';

/** The desktop server; any text but "v4" means it too. */
export const SOURCE_DESKTOP = 'qd';
/** v4 production. */
export const SOURCE_V4 = 'v4';
export const SOURCES = [SOURCE_DESKTOP, SOURCE_V4] as const;
export type Source = (typeof SOURCES)[number];
export const isSource = (value: unknown): value is Source => SOURCES.some(source => source === value);

type Sourced = { source?: unknown } | null | undefined;
/** Records of the desktop server, and what was stored for it, may come without a source. */
export const sourceOf = (record: Sourced): Source => (record?.source === SOURCE_V4 ? SOURCE_V4 : SOURCE_DESKTOP);
export const isV4 = (record: Sourced): boolean => sourceOf(record) === SOURCE_V4;

/** Ends the sentence that tells an agent where its task or project is. Numbers repeat on both servers, so its tools need the server. */
export function sourceRule(source: Source): string {
  const server = source === SOURCE_V4 ? 'v4 production' : 'the desktop server';
  return `on ${server}: pass source "${source}" on every Quorvel tool call.`;
}

/** One call of a project server. */
export interface ApiRequest {
  method?: string;
  /** Begins with one "/". */
  path: string;
  /** A list gives one parameter per item, named with "[]"; missing, null and empty values are left out. */
  query?: Record<string, unknown>;
  body?: unknown;
  source: Source;
}

/** The answer of a project server. A failure is a part of it, and throws no error. */
export interface ApiResult {
  /** 200 to 299 with an empty or JSON body. */
  ok: boolean;
  /** 0 when no answer came. */
  status: number;
  /** The JSON body, whatever the status; null for an empty one. */
  data?: unknown;
  /** One sentence for the user. */
  error?: string;
  signedOut?: true;
  /**
   * The request never reached the server, so nothing was changed there. `not-connected` means that the user has not connected v4
   * production, which is no failure.
   */
  unsent?: true | 'not-connected';
}

const PREVIEW_MAX_MB = 20;
/** The largest attachment or repository file that the app shows. */
export const PREVIEW_MAX_BYTES = PREVIEW_MAX_MB * 1024 * 1024;
export const TOO_LARGE_MESSAGE = `The file is larger than ${PREVIEW_MAX_MB} MB, so it cannot be previewed. Download it instead.`;

/** Which files a server takes. */
export interface AttachmentLimits {
  /** Lower-case, without the dot. */
  blockedExtensions: string[];
  maxFileSizeMb: number;
}
export const BYTES_PER_MB = 1024 * 1024;

/** Reads the extension as the server does: ".htaccess" is all extension, "notes." has none. */
function attachmentExtension(name: string): string {
  const base = name.split(/[/\\]/).pop()!;
  return base.includes('.') ? base.split('.').pop()!.toLowerCase() : '';
}

export const tooLargeToAttach = (limits: AttachmentLimits) => `The file is larger than the ${limits.maxFileSizeMb} MB limit.`;

/** Why a file may not be attached, checked in the same order as on the server; null when it may. */
export function attachmentProblem(limits: AttachmentLimits, name: string, size: number): string | null {
  const extension = attachmentExtension(name);
  if (size <= 0) return 'The file is empty.';
  if (extension && limits.blockedExtensions.includes(extension)) return `Files of type .${extension} cannot be attached.`;
  return size > limits.maxFileSizeMb * BYTES_PER_MB ? tooLargeToAttach(limits) : null;
}

export interface FilePreview {
  /** Lower-case, without parameters; empty when the server named none. */
  mime: string;
  base64: string;
  size: number;
}

export interface TaskFileUpload {
  taskId: number;
  source: Source;
  name: string;
  mime?: string;
  base64: string;
}

/** The first page of the task's files after an upload, as the server lists them. */
export interface TaskFilesAfterUpload {
  items: unknown[];
  total: number;
}

const server: Argument<Source> = { page: 'text', main: source => sourceOf({ source }) };

export const data = {
  api: request('api:request', record).as<(request: ApiRequest) => ApiResult>(),
  /** Asks where to save the file. Resolves once it is there, or the user has cancelled. `name` is used if the server gives none. */
  downloadTaskFile: request('files:download', text, server, text).as<(filePath: string, source: Source, name?: string) => void>(),
  previewTaskFile: request('files:preview', text, server).as<(filePath: string, source: Source) => FilePreview>(),
  /** Loads a picture from another site. The browser would show it in the workbench only if its server expressly agreed, and few do. */
  loadOutsidePicture: request('files:outside-picture', text).as<(address: string) => FilePreview>(),
  taskFileLimits: request('files:limits', server).as<(source: Source) => AttachmentLimits>(),
  uploadTaskFile: request('files:upload', record).as<(input: TaskFileUpload) => TaskFilesAfterUpload>(),
};
