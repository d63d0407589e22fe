/*
 * Holds the wording and looks for pull requests, their checks and the merge methods, and names the
 * tasks that follow from failing checks. A check's readable name goes into such a task's title.
 * The key from `checkKey` is separate from it, because it has to tell apart checks that share a
 * name.
 */
import { CircleCheck, CircleDashed, CircleMinus, CircleSlash, CircleX, type LucideIcon } from 'lucide-react';
import type { CheckBucket, PullRequestCheck } from '#contract/taskgit.js';
import type { Tone } from '../../kit/tone.js';

/**
 * The `Record` type makes the compiler demand an entry for each bucket.
 */
export const CHECK_BUCKETS: Record<CheckBucket, { label: string; tone: Tone; icon: LucideIcon }> = {
  pass: { label: 'Passed', tone: 'ok', icon: CircleCheck },
  fail: { label: 'Failed', tone: 'danger', icon: CircleX },
  pending: { label: 'Pending', tone: 'warning', icon: CircleDashed },
  skipping: { label: 'Skipped', tone: 'muted', icon: CircleMinus },
  cancel: { label: 'Cancelled', tone: 'muted', icon: CircleSlash },
};
/** What needs somebody comes first. */
export const CHECK_BUCKET_ORDER: readonly CheckBucket[] = ['fail', 'pending', 'cancel', 'pass', 'skipping'];

export const MERGE_METHODS = [
  { value: 'squash', label: 'Squash and merge' },
  { value: 'merge', label: 'Create a merge commit' },
  { value: 'rebase', label: 'Rebase and merge' },
] as const;

const states: Record<string, { label: string; tone: Tone }> = {
  OPEN: { label: 'Open', tone: 'ok' },
  DRAFT: { label: 'Draft', tone: 'muted' },
  MERGED: { label: 'Merged', tone: 'accent' },
  CLOSED: { label: 'Closed', tone: 'danger' },
};
/**
 * `Object.hasOwn` keeps inherited names such as "constructor" from being taken for a known state.
 */
export const pullRequestState = (state: string): { label: string; tone: Tone } =>
  Object.hasOwn(states, state) ? states[state]! : { label: state, tone: 'muted' };

const TASK_TITLE_MAX_CHARS = 255;

/** "CI / build", or the name alone when the workflow has the same. */
const checkName = ({ workflow, name }: Pick<PullRequestCheck, 'workflow' | 'name'>): string =>
  workflow && workflow !== name ? `${workflow} / ${name}` : name;

/**
 * The title is spread into code points before the cut, so an emoji at the limit is kept or dropped
 * whole, not split into half a surrogate pair.
 */
export const followUpTaskTitle = (check: Pick<PullRequestCheck, 'workflow' | 'name'>): string =>
  [...`Fix failing check: ${checkName(check)}`].slice(0, TASK_TITLE_MAX_CHARS).join('');

/** Two workflows may have checks of one name. */
export const checkKey = ({ workflow, name }: Pick<PullRequestCheck, 'workflow' | 'name'>): string =>
  JSON.stringify([workflow ?? '', name]);
