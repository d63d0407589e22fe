// How both processes read a server's answer. An answer that makes no sense must not be taken for an empty list, and a lost answer
// must not be taken for a refusal.
import type { ApiRequest, ApiResult } from './data.js';
import { isRecord, listOf, recordOf, textOf } from './values.js';

/** The statuses with which a gateway reports that the server behind it has not answered. */
const GATEWAY_TIMEOUTS = [502, 504];

/** Whether a call failed because no answer came. The server may have carried it out all the same. */
export const isAnswerLost = ({ status, unsent }: { status: number; unsent?: ApiResult['unsent'] }): boolean =>
  status === 0 ? !unsent : GATEWAY_TIMEOUTS.includes(status);

const ERROR_CODES = new Map([
  ['NOT_SCRUM_PROJECT', 'This project does not use Scrum, so it has no sprints to start or complete.'],
  ['DEFECTS_DISABLED', 'Defects are turned off for this company.'],
]);

/** Why a server has refused a request, in a sentence if the server gives only a code; empty if it gives no reason. */
export function refusalOf(answer: unknown): string {
  const { error, action } = recordOf(answer);
  const reason = textOf(error) || textOf(recordOf(error)['message']);
  if (reason === 'FORBIDDEN') return `You do not have permission for this in Quorvel${action ? ` (${textOf(action)})` : ''}.`;
  return ERROR_CODES.get(reason) ?? reason;
}

/** How the error of an agent's tool ends when the tool has written something, or may have. */
export const MAY_BE_DONE = 'Some or all of this may be done already: see what is there before you try again.';

/** Says what is wrong with an answer that should be a list; null if it is one. */
export const listProblem = (answer: unknown, path: string): string | null =>
  answer === null || answer === undefined || Array.isArray(answer) ? null : `The server's answer to ${path} is no list.`;

const PROJECTS_PATH = '/projects/api/projects';
const PROJECT_PAGE_LIMIT = 500;
const PROJECT_MAX_PAGES = 20;

type Ask = (request: Omit<ApiRequest, 'source'>) => Promise<unknown>;

/** Loads all pages of a tab's projects. `complete` says whether these are certain to be all. `ask` returns the answer's "data". */
export async function listProjects(tab: 'active' | 'completed', ask: Ask) {
  const rows: unknown[] = [];
  for (let page = 1; page <= PROJECT_MAX_PAGES; page++) {
    const answer = await ask({ path: PROJECTS_PATH, query: { tab, page, pageLimit: PROJECT_PAGE_LIMIT } });
    const more = listOf(recordOf(answer)['projects']);
    rows.push(...more);
    if (more.length < PROJECT_PAGE_LIMIT) return { rows, complete: isRecord(answer) };
  }
  return { rows, complete: false };
}
