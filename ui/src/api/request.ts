import { isAnswerLost, listProblem, MAY_BE_DONE } from '#contract/answers.js';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { isRecord, recordOf, textOf } from '#contract/values.js';
import { tellPage } from './page-events.js';
import { list, type Reader } from './readers.js';
import { sentenceOf } from './sentence.js';
import type { Source } from './source.js';

/** A failed call of a project server. */
export class ApiError extends Error {
  override name = 'ApiError';
  constructor(
    message: string,
    /** 0 when no answer came. */
    readonly status: number,
    /** The server was never reached. */
    readonly unsent?: ApiResult['unsent'],
  ) {
    super(message);
  }
}

/** Whether a failed write may have been carried out all the same. A handoff goes through an agents' tool, which says so itself. */
export const mayHaveArrived = (error: unknown): boolean =>
  error instanceof ApiError ? isAnswerLost(error) : sentenceOf(error).endsWith(MAY_BE_DONE);

/** Whether a call failed only because the user has not connected v4 production. */
export const isNotConnected = (error: unknown): boolean => error instanceof ApiError && error.unsent === 'not-connected';

const refusalOf = ({ error }: Record<string, unknown>) => textOf(error) || textOf(recordOf(error)['message']);

/** After that long a read may be stuck, as on a network that is gone, and another one is not. */
const SAME_TIME_MS = 1000;
/** The reads that are under way, by what they ask. */
const reads = new Map<string, { answer: Promise<ApiResult>; askedAt: number }>();

/** What is asked after a change needs an answer from after it. */
export const forgetReads = (): void => reads.clear();

/** When the answer is lost, the views ask again: before the user repeats a change, they have to see whether it was made. */
async function write(request: ApiRequest): Promise<ApiResult> {
  const result = await window.qv.api(request).finally(forgetReads);
  if (!result.ok && isAnswerLost(result)) tellPage('qv:answer-lost', request.source);
  return result;
}

/** Two who ask the same at the same time share the answer. */
function send(request: ApiRequest): Promise<ApiResult> {
  const { method = 'GET' } = request;
  if (method !== 'GET') return write(request);
  const question = JSON.stringify(request);
  const known = reads.get(question);
  if (known && Date.now() - known.askedAt < SAME_TIME_MS) return known.answer;
  const answer = window.qv.api(request).finally(() => {
    if (reads.get(question) === read) reads.delete(question);
  });
  const read = { answer, askedAt: Date.now() };
  reads.set(question, read);
  return answer;
}

/** Returns the "data" of the body, or the whole body when it has no "success" field. A reader has to make a record of it. */
export async function requestApi(request: ApiRequest): Promise<unknown> {
  const { ok, status, data, error, unsent } = await send(request);
  const body = recordOf(data);
  if (!ok) throw new ApiError(refusalOf(body) || error || `Request failed (${status})`, status, unsent);
  if (!('success' in body)) return data;
  if (body['success'] === false) throw new ApiError(refusalOf(body) || 'Request failed', status);
  return body['data'];
}

/** For calls whose answer lies beside "success": the wiki's and the Test Lab's. */
export async function requestApiEnvelope(request: ApiRequest): Promise<Record<string, unknown>> {
  const { ok, status, data, error, unsent } = await send(request);
  const body = recordOf(data);
  if (ok && data && body['success'] !== false) return body;
  throw new ApiError(textOf(body['error']) || error || `Request failed (${status})`, status, unsent);
}

export const apiGet = (path: string, source: Source, query?: Record<string, unknown>): Promise<unknown> =>
  requestApi({ method: 'GET', path, source, ...(query && { query }) });

/** Reads an answer that is a list. */
export async function apiList<T>(path: string, source: Source, read: Reader<T>, query?: Record<string, unknown>): Promise<T[]> {
  const answer = await apiGet(path, source, query);
  const problem = listProblem(answer, path);
  if (problem) throw new ApiError(problem, 200);
  return list(read)(answer);
}

/** For an answer that has to be a record. An empty one is a failure: read as it is, it would pass for a task or a list. */
export function requireRecord(answer: unknown): Record<string, unknown> {
  if (!isRecord(answer)) throw new ApiError('The server sent an empty answer.', 200);
  return answer;
}

export const apiRecord = async (...question: Parameters<typeof apiGet>) => requireRecord(await apiGet(...question));

/** For a task or a project. Without its id, what is changed in it would go to none or to another. */
export async function apiWithId(...question: Parameters<typeof apiGet>): Promise<Record<string, unknown>> {
  const answer = await apiRecord(...question);
  if (!answer['id']) throw new ApiError(`The server's answer to ${question[0]} has no "id".`, 200);
  return answer;
}
