import { isAnswerLost, listProblem, MAY_BE_DONE, refusalOf } from '#contract/answers.js';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { isRecord, recordOf, textOf } from '#contract/values.js';
import { ageOf } from './age.js';
import { tellPage } from './page-events.js';
import { list, type Reader } from './readers.js';
import { sentenceOf } from './sentence.js';
import type { Source } from './source.js';

/** A failed request to a project server. */
export class ApiError extends Error {
  override name = 'ApiError';
  constructor(
    message: string,
    /** 0 if there was no answer. */
    readonly status: number,
    /** The request never reached the server. */
    readonly unsent?: ApiResult['unsent'],
  ) {
    super(message);
  }
}

/** Whether the server may have made the change, although the request has failed. For a handoff, the agents' tool says so in its error. */
export const mayHaveArrived = (error: unknown): boolean =>
  error instanceof ApiError ? isAnswerLost(error) : sentenceOf(error).endsWith(MAY_BE_DONE);

/** Whether a request failed only because the user has not connected v4 production. */
export const isNotConnected = (error: unknown): boolean => error instanceof ApiError && error.unsent === 'not-connected';

/** A request that takes longer may be stuck, for example after a change of network. Then the same question is sent again. */
const SAME_TIME_MS = 1000;
/** The read requests that are under way, by their content. */
const reads = new Map<string, { answer: Promise<ApiResult>; askedAt: number }>();

/** After a change, no earlier read request may be shared, since its answer could be out of date. */
export const forgetReads = (): void => reads.clear();

/** If the answer is lost, all views load again, so that the user can see whether the change was made. */
async function write(request: ApiRequest): Promise<ApiResult> {
  const result = await window.qv.api(request).finally(forgetReads);
  if (!result.ok && isAnswerLost(result)) tellPage('qv:answer-lost', request.source);
  return result;
}

/** Identical read requests at the same time share one answer. */
function send(request: ApiRequest): Promise<ApiResult> {
  const { method = 'GET' } = request;
  if (method !== 'GET') return write(request);
  const question = JSON.stringify(request);
  const known = reads.get(question);
  if (known && ageOf(known.askedAt) < SAME_TIME_MS) return known.answer;
  const answer = window.qv.api(request).finally(() => {
    if (reads.get(question) === read) reads.delete(question);
  });
  const read = { answer, askedAt: Date.now() };
  reads.set(question, read);
  return answer;
}

/** Returns the "data" of the answer, or the whole answer if it has no "success" field. The caller has to check its type. */
export async function requestApi(request: ApiRequest): Promise<unknown> {
  const { ok, status, data, error, unsent } = await send(request);
  const body = recordOf(data);
  if (!ok) throw new ApiError(refusalOf(body) || error || `Request failed (${status})`, status, unsent);
  if (!('success' in body)) return data;
  if (body['success'] === false) throw new ApiError(refusalOf(body) || 'Request failed', status);
  return body['data'];
}

/** For answers with their fields beside "success", as those of the wiki and the Test Lab. */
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

/** Fails if the answer is not a record, or is an empty one, which could be taken for an empty task or list. */
export function requireRecord(answer: unknown): Record<string, unknown> {
  if (!isRecord(answer)) throw new ApiError('The server sent an empty answer.', 200);
  return answer;
}

export const apiRecord = async (...question: Parameters<typeof apiGet>) => requireRecord(await apiGet(...question));

/** Reads a task or a project. Fails if the id is missing, since a change would then go to another record, or to none. */
export async function apiWithId(...question: Parameters<typeof apiGet>): Promise<Record<string, unknown>> {
  const answer = await apiRecord(...question);
  if (!answer['id']) throw new ApiError(`The server's answer to ${question[0]} has no "id".`, 200);
  return answer;
}
