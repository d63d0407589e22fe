import { record, request, text } from './channel.js';

/** The desktop server; any text but "v4" means it too. */
export const SOURCE_DESKTOP = 'qd';
/** v4 production. */
export const SOURCE_V4 = 'v4';

/** One call of a project server. */
export interface ApiRequest {
  method?: string;
  /** Begins with one "/". */
  path: string;
  /** A list gives one parameter per item, named with "[]"; missing, null and empty values are left out. */
  query?: Record<string, unknown>;
  body?: unknown;
  source?: string;
}

/** The answer of a project server. Trouble is part of it, never an error. */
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
}

export const data = {
  api: request('api:request', record).as<(request: ApiRequest) => ApiResult>(),
  downloadTaskFile: request('files:download', text, text).as<(filePath: string, source?: string) => unknown>(),
  previewTaskFile: request('files:preview', text, text).as<(filePath: string, source?: string) => unknown>(),
  taskFileLimits: request('files:limits', text).as<(source?: string) => unknown>(),
  uploadTaskFile: request('files:upload', record).as<(input: object) => unknown>(),
  providerUsage: request('usage:providers').as<() => unknown>(),
};
