import type { Tone } from '../../../kit/tone.js';

const REVIEW_TONES = new Map<string, Tone>([
  ['in_review', 'info'],
  ['approved', 'ok'],
  ['changes_requested', 'danger'],
]);

export const reviewTone = (state: string): Tone => REVIEW_TONES.get(state) ?? 'muted';
