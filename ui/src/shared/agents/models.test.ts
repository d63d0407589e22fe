import { expect, test } from 'vitest';
import { modelLabel } from './models.js';

test.each([
  ['sonnet', 'Sonnet 5.5'],
  ['claude-haiku-4-5-20251001', 'Haiku 4.5'],
  ['CLAUDE-OPUS-4', 'Opus 4'],
  ['claude-sonnet-4-20250514', 'Sonnet 4'],
  ['claude-opus-4-1-20250805', 'Opus 4.1'],
  ['openai/gpt-5', 'gpt-5'],
  [' ', ''],
])('model %s', (id, label) => expect(modelLabel(id)).toBe(label));
