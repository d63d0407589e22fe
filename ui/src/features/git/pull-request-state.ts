import { GitMerge, GitPullRequest, GitPullRequestClosed, GitPullRequestDraft, type LucideIcon } from 'lucide-react';
import type { Tone } from '../../kit/tone.js';

const PR_STATE_BADGES = new Map<string, { label: string; tone: Tone; icon: LucideIcon }>([
  ['OPEN', { label: 'Open', tone: 'ok', icon: GitPullRequest }],
  ['DRAFT', { label: 'Draft', tone: 'muted', icon: GitPullRequestDraft }],
  ['MERGED', { label: 'Merged', tone: 'accent', icon: GitMerge }],
  ['CLOSED', { label: 'Closed', tone: 'danger', icon: GitPullRequestClosed }],
]);

/** The label and colour for the state of a pull request. An unknown state is shown as GitHub names it. */
export const pullRequestState = (state: string) =>
  PR_STATE_BADGES.get(state) ?? { label: state, tone: 'muted' as const, icon: GitPullRequest };
