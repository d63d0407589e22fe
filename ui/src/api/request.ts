import type { ApiRequest, ApiResult } from '#contract/data.js';
import { defaultSourceFor, type Source } from './source.js';

/** A failed call of a project server. */
export class ApiError extends Error {
  override name = 'ApiError';
  constructor(
    message: string,
    /** 0 when no answer came. */
    readonly status: number,
  ) {
    super(message);
  }
}

interface Body {
  success?: unknown;
  data?: unknown;
  error?: unknown;
}

const send = (request: ApiRequest): Promise<ApiResult> =>
  window.qv.api({ ...request, source: request.source ?? defaultSourceFor(request) });

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const refusalOf = ({ error }: Body) => textOf(error) || textOf((Object(error) as { message?: unknown }).message);

/** Answers the "data" of the body, or the whole body when it has no "success" field. */
export async function requestApi<T>(request: ApiRequest): Promise<T> {
  const { ok, status, data, error } = await send(request);
  const body = Object(data) as Body;
  if (!ok) throw new ApiError(refusalOf(body) || error || `Request failed (${status})`, status);
  if (Array.isArray(data) || !('success' in body)) return data as T;
  if (body.success === false) throw new ApiError(refusalOf(body) || 'Request failed', status);
  return body.data as T;
}

/** For calls whose answer lies beside "success": the wiki's and the Test Lab's. */
export async function requestApiEnvelope<T>(request: ApiRequest): Promise<T> {
  const { ok, status, data, error } = await send(request);
  const body = Object(data) as Body;
  if (ok && data && body.success !== false) return data as T;
  throw new ApiError(textOf(body.error) || error || `Request failed (${status})`, status);
}

export const apiGet = <T>(path: string, query?: Record<string, unknown>, source?: Source): Promise<T> =>
  requestApi<T>({ method: 'GET', path, ...(query && { query }), ...(source && { source }) });
