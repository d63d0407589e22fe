// Checks the values that agents pass to the preview, whatever the tools' schemas have let through.
import { BROWSER_LIMITS } from '../../contract/browser.js';
import { isSource, type Source } from '../../contract/data.js';
import { textOf } from '../../contract/values.js';

/**
 * The type below is derived from this list, so a new action is added in one place.
 */
export const NAVIGATE_ACTIONS = ['back', 'forward', 'reload'] as const;
export type NavigateAction = (typeof NAVIGATE_ACTIONS)[number];

/**
 * Slashes and dots do not match, so '../x' is refused.
 */
const TASK_REF_PATTERN = /^[A-Za-z0-9_#-]{1,64}$/;
const PROJECT_REF_CHARS = 64;

/**
 * As an assertion it also narrows the checked value: after it, validText can return an unknown
 * value as a string without a cast.
 */
function must(holds: boolean, otherwise: string): asserts holds {
  if (!holds) throw new Error(otherwise);
}

/**
 * The length is measured after trimming, and before the URL is tested for being local.
 */
export function validUrl(value: unknown, isLocalUrl: (url: string) => boolean): string {
  const url = textOf(value).trim();
  must(url !== '' && url.length <= BROWSER_LIMITS.urlChars, `Pass a URL of at most ${BROWSER_LIMITS.urlChars} characters.`);
  must(isLocalUrl(url), 'The preview only opens local dev servers: http(s) on localhost, 127.0.0.1 or [::1].');
  return url;
}

/**
 * NaN is not an integer, so text that is no number fails here, too.
 */
const isWhole = (n: number, max: number) => Number.isInteger(n) && n >= 1 && n <= max;

export function validRef(value: unknown): number {
  // '300' becomes 300. Null becomes 0, which is below the range.
  const ref = Number(value);
  const max = BROWSER_LIMITS.maxRefs;
  must(isWhole(ref, max), `ref must be an element number from browser_snapshot (1 to ${max}).`);
  return ref;
}

/**
 * Spaces are kept and empty text is accepted, since both can be typed on purpose.
 */
export function validText(value: unknown): string {
  const max = BROWSER_LIMITS.typeChars;
  must(typeof value === 'string' && value.length <= max, `text must be a string of at most ${max} characters.`);
  return value;
}

export function validCount(value: unknown): number {
  // Only null and undefined get the default; 0 stays 0 and is refused.
  const count = Number(value ?? BROWSER_LIMITS.consoleDefault);
  must(isWhole(count, BROWSER_LIMITS.consoleMax), `last must be from 1 to ${BROWSER_LIMITS.consoleMax}.`);
  return count;
}

export function validNavigate(value: unknown): NavigateAction {
  const action = NAVIGATE_ACTIONS.find(known => known === value);
  must(action !== undefined, `action must be one of ${NAVIGATE_ACTIONS.join(', ')}.`);
  return action;
}

export function validExpression(value: unknown): string {
  const expression = textOf(value);
  const max = BROWSER_LIMITS.evalChars;
  // Blank text is refused, but the expression is returned untrimmed: ' 1 ' stays ' 1 '.
  must(expression.trim() !== '' && expression.length <= max, `expression must be 1 to ${max} characters.`);
  return expression;
}

export interface BugInput {
  title: string;
  description: string;
  taskKey?: string;
  projectId?: string;
  source?: Source;
}

export function validBugInput(input: Record<string, unknown>): BugInput {
  const { bugTitleChars, bugDescriptionChars } = BROWSER_LIMITS;
  // Line breaks and runs of spaces become one space before the limit is checked.
  const title = textOf(input['title']).replace(/\s+/g, ' ').trim();
  must(title !== '' && title.length <= bugTitleChars, `title must be 1 to ${bugTitleChars} characters.`);
  const description = textOf(input['description']).trim();
  must(description.length <= bugDescriptionChars, `description must be at most ${bugDescriptionChars} characters.`);
  // An empty key counts as not given. One of spaces only is trimmed to nothing and then fails the
  // pattern.
  const taskKey = input['task_key'] ? String(input['task_key']).trim() : undefined;
  must(taskKey === undefined || TASK_REF_PATTERN.test(taskKey), 'task_key must be a task key, number or uniq id.');
  const projectId = String(input['project_id'] ?? '')
    .trim()
    .slice(0, PROJECT_REF_CHARS);
  // One of the two is enough: reportBug finds the project through the task.
  must(Boolean(taskKey || projectId), "Pass task_key (the bug goes into that task's project) or project_id.");
  const { source } = input;
  must(source === undefined || isSource(source), 'source must be "qd" or "v4".');
  // Fields without a value are left out, not set to undefined.
  return { title, description, ...(taskKey && { taskKey }), ...(projectId && { projectId }), ...(source && { source }) };
}
