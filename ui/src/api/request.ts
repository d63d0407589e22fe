import type { ApiRequest } from '../../../src/contract/data.js';

/** A failed call of a project server, with its sentence for the user. */
export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

interface Envelope {
  success?: boolean;
  data?: unknown;
  error?: string | { message?: string };
}

/** Calls a project server and answers the "data" of its envelope. */
export async function requestApi<T>(request: ApiRequest): Promise<T> {
  const { ok, status, data, error } = await window.qv.api(request);
  const { success, data: inner, error: refusal } = Object(data) as Envelope;
  if (ok && success !== false) return (success === undefined ? data : inner) as T;
  const text = typeof refusal === 'object' ? refusal?.message : refusal;
  throw new ApiError(text || error || `Request failed${status === 200 ? '' : ` (${status})`}`, status);
}
