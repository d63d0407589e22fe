// The names that the app shows for ids.
import type { SessionStatus } from '#contract/agents.js';
import type { Tone } from '../../kit/tone.js';

export const sessionStatusLabels: Record<SessionStatus, { label: string; tone: Tone }> = {
  needs_attention: { label: 'Needs attention', tone: 'warning' },
  error: { label: 'Error', tone: 'danger' },
  working: { label: 'Working', tone: 'info' },
  idle: { label: 'Idle', tone: 'muted' },
  done: { label: 'Done', tone: 'ok' },
};

/** A status that this version does not know is shown as idle. */
export const knownStatus = (status: string): SessionStatus =>
  Object.hasOwn(sessionStatusLabels, status) ? (status as SessionStatus) : 'idle';

const agentSources: Record<string, string> = {
  claude_code: 'Claude Code',
  antigravity: 'Antigravity',
  opencode: 'opencode',
  hermes: 'Hermes',
  copilot: 'GitHub Copilot',
  gemini_cli: 'Gemini CLI',
  qwen_code: 'Qwen Code',
};

const labelIn = (labels: Record<string, string>, id: string) => (Object.hasOwn(labels, id) ? labels[id] : undefined);

export function agentSourceName(id: string): string {
  const words = id.replace(/[_-]/g, ' ');
  return labelIn(agentSources, id) ?? words.charAt(0).toUpperCase() + words.slice(1);
}

const wikiStatuses = { draft: 'Draft', published: 'Published', obsolete: 'Obsolete' };
const reviewStatuses = {
  pending: 'Review pending',
  in_review: 'In review',
  approved: 'Approved',
  changes_requested: 'Changes requested',
};
export const wikiStatusLabel = (status: string): string => labelIn(wikiStatuses, status) ?? '';
export const reviewStatusLabel = (state: string): string => labelIn(reviewStatuses, state) ?? '';

/** Of the first and the last word, for avatars. */
export function initials(name: string): string {
  const words = name.split(/\s+/).filter(Boolean);
  const letters = [words[0], words.length > 1 ? words.at(-1) : ''].map(word => [...(word ?? '')][0] ?? '');
  return letters.join('').toUpperCase() || '?';
}
